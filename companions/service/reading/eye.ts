import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Refusal, refuse } from '../refusal'
import { work } from '../worker'
import { found, type Unread } from './formats'
import type { Found } from './manuscript'
import { run } from './programs'

/** The life of a reading process. */
export const read = (): void =>
  work<Unread, Read>(async (unread) => {
    try {
      const { cover, ...text } = await found(unread)
      return { ...text, ...(cover && (await picturesOf(cover, unread.folder))) }
    } catch (error) {
      if (error instanceof Refusal) throw error
      return refuse('unsupported_format', 'This file is damaged, or not what its name says.', {
        reason: 'not_readable',
      })
    }
  })

/** The text, and its cover in two sizes as JPEG. */
export interface Read extends Omit<Found, 'cover'> {
  cover?: Uint8Array
  thumb?: Uint8Array
}

const HEIGHTS = { cover: 900, thumb: 240 }

async function picturesOf(picture: Uint8Array, folder: string): Promise<Partial<Read>> {
  const from = join(folder, 'picture')
  await writeFile(from, picture)
  const made = await Promise.all(
    Object.entries(HEIGHTS).map(async ([name, height]) => {
      const scale = ['-frames:v', '1', '-vf', `scale=-2:'min(${height},ih)'`, '-f', 'mjpeg', 'pipe:1']
      const { out, code } = await run('ffmpeg', ['-v', 'error', '-nostdin', '-i', from, ...scale], 'ffmpeg')
      return code === 0 && out.length > 0 ? [[name, out]] : []
    }),
  )
  return Object.fromEntries(made.flat())
}
