/*
 * Exercises the plain-file store on real files in a temporary folder, comparing what a store
 * answers with the bytes on disk. Since a store reads its file only when constructed, a second
 * `JsonlStore` on the same path plays the part of a restart.
 */
import {
  existsSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { JsonlStore } from './jsonl'

let path: string
beforeEach(() => {
  path = join(mkdtempSync(join(tmpdir(), 'ravvel-jsonl-')), 'data', 'history.jsonl')
})

const said = (formatted: string) => ({ formatted, raw: formatted, durationMs: 1 })
/**
 * Sorted by text, since two dictations of the same millisecond come back in the order of their
 * random ids.
 */
const texts = async (store: JsonlStore) => (await store.list()).map(({ formatted }) => formatted).sort()

test('half a line, left by a crash, costs neither the lines before it nor the next one', async () => {
  await new JsonlStore(path).add(said('first'))
  expect(statSync(path).mode & 0o777).toBe(0o600)
  // `ü` takes two bytes in UTF-8; dropping the last one ends the file within a letter.
  const half = Buffer.from('{"op":"add","item":{"id":"x","formatted":"ü')
  writeFileSync(path, Buffer.concat([readFileSync(path), half.subarray(0, -1)]))
  await new JsonlStore(path).add(said('second'))
  expect(await texts(new JsonlStore(path))).toEqual(['first', 'second'])
})

test('deleted dictations leave the file at the next start, and every other line stays as it was', async () => {
  const store = new JsonlStore(path)
  const { id } = await store.add(said('secret'))
  await store.add(said('kept'))
  const odd = '{"op":"later","x": 1}\n\nno json\n{"op":"delete","id":"unknown"}\n'
  writeFileSync(path, readFileSync(path, 'utf8') + odd)
  await store.delete(id)
  // Finds the id gone from memory, so it appends nothing.
  await store.delete(id)
  const before = readFileSync(path, 'utf8')
  const reopened = new JsonlStore(path)
  const after = readFileSync(path, 'utf8')
  expect(after).toBe(
    before
      .split('\n')
      .filter((line) => !line.includes(id))
      .join('\n'),
  )
  expect(after).toContain(odd)
  expect(await texts(reopened)).toEqual(['kept'])
})

test.runIf(existsSync('/dev/full'))(
  'what a full disk refused isn’t kept, and the next line stands alone',
  async () => {
    const store = new JsonlStore(path)
    await store.add(said('before'))
    renameSync(path, `${path}.aside`)
    // Each append opens the path anew, so the link makes just this write fail.
    symlinkSync('/dev/full', path)
    await expect(store.add(said('refused'))).rejects.toThrow(/ENOSPC/)
    expect(await texts(store)).toEqual(['before'])
    renameSync(`${path}.aside`, path)
    // Starts with a line feed because the last write failed; replay skips the blank line.
    await store.add(said('after'))
    expect(await texts(new JsonlStore(path))).toEqual(['after', 'before'])
  },
)
