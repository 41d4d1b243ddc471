/*
 * Finds recorded chunks by their file names, including those that the note's records don't know.
 */
import { existsSync, readdirSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { NoteChunk } from '../../shared/records/notes'
import { salvage } from '../dictation/wav'
import { chunkIndex } from './machine'

export const hasChunkFiles = (dir: string): boolean =>
  existsSync(dir) && readdirSync(dir).some((name) => chunkIndex(name) !== null)

type FoundChunk = Pick<NoteChunk, 'index' | 'path' | 'seconds'>

/** What the helper recorded but never reported, because it or the application ended first. */
export async function unreportedChunks(dir: string, known: readonly NoteChunk[]): Promise<FoundChunk[]> {
  const paths = new Set(known.map(({ path }) => path))
  const found: FoundChunk[] = []
  // A directory that can't be read counts as empty.
  for (const name of await readdir(dir).catch(() => [])) {
    const path = join(dir, name)
    const index = chunkIndex(path)
    if (index === null || paths.has(path)) continue
    // A file that can't be salvaged, or holds no sound, is passed over; 1500 ms become 1.5
    // seconds.
    const ms = await salvage(path).catch(() => null)
    if (ms) found.push({ index, path, seconds: ms / 1000 })
  }
  // Sorted by number, since by name a 10 may come before a 2.
  return found.sort((a, b) => a.index - b.index)
}
