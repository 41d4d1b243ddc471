/*
 * Breaks the database in the ways a machine can break it (a killed process, a cut or zeroed log, a
 * ruined file, a disk without room) and checks what can still be read or saved afterwards. The
 * writer is bundled once for all tests, while each test gets a path in a fresh directory. Two
 * tests run that bundle as a child process; one of them judges the file by the answers the child
 * printed before it was killed. The others work on the file in this process, through a handle or
 * directly on a `DataFile`.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, mkdtempSync, readFileSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { DataFile } from '@ravvel/database/file'
import { Replica } from '@ravvel/database/replica'
import { build } from 'esbuild'
import Libsql from 'libsql'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { dictationCalls } from './dictations'
import { type Handle, Store } from './index'

const here = fileURLToPath(new URL('.', import.meta.url))
let writer: string
let path: string

beforeAll(async () => {
  writer = join(mkdtempSync(join(tmpdir(), 'ravvel-writer-')), 'writer.cjs')
  // One CommonJS file that plain Node can run without a TypeScript loader. `libsql` stays outside
  // because it loads a native binary, which cannot be bundled.
  await build({
    entryPoints: [join(here, 'testing/writer.ts')],
    outfile: writer,
    bundle: true,
    platform: 'node',
    external: ['libsql'],
  })
})

beforeEach(() => {
  path = join(mkdtempSync(join(tmpdir(), 'ravvel-faults-')), 'a.db')
})

const say = (handle: Pick<Handle, 'addDictation'>, scope: ReturnType<Handle['localScope']>, text: string) =>
  handle.addDictation(scope, { rawText: text, formattedText: text, durationMs: 0 })

function startWriter() {
  // The bundle lies in the temporary directory, where no `node_modules` is found on the way up, so
  // its `require('libsql')` needs this path.
  const NODE_PATH = join(here, '../../node_modules')
  return spawn(process.execPath, [writer, path], {
    env: { ...process.env, NODE_PATH },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
}

test('a process killed while it writes loses nothing that was answered', async () => {
  const shown = new Set<string>()
  const gone = new Set<string>()
  const notes = new Map<string, string>()
  for (let round = 1; round <= 12; round++) {
    const process = startWriter()
    // Listened for before the output is read: the exit may come while the loop still drains the
    // pipe, and a listener added after it would wait forever.
    const ended = once(process, 'exit')
    let lines = 0
    for await (const line of createInterface({ input: process.stdout })) {
      const { added, deleting, deleted, note, text } = JSON.parse(line)
      // An id leaves `shown` when its deletion is announced and enters `gone` only when that is
      // answered. If the kill falls in between, it is in neither set, and both outcomes pass.
      if (added) shown.add(added)
      // From here on it may be gone, whether or not the answer still gets out.
      if (deleting) shown.delete(deleting)
      if (deleted) gone.add(deleted)
      if (note) notes.set(note, text)
      lines += 1
      // The kill comes after 9 lines in the first round and 108 in the twelfth, each time on the
      // file the round before left behind. Lines already in the pipe are still read and count as
      // answered.
      if (lines === round * 9) process.kill('SIGKILL')
    }
    await ended
  }

  const handle = Store.open(path)
  const scope = handle.localScope()
  // Has to hold everything in one page, or dictations beyond it would look lost.
  const { items } = handle.listDictations(scope, { limit: 100_000 })
  const kept = new Set(items.map(({ id }) => id))
  expect([...shown].filter((id) => !kept.has(id))).toEqual([])
  expect([...gone].filter((id) => kept.has(id))).toEqual([])
  for (const [id, text] of notes) {
    // The last write may have been finished without its answer getting out.
    const written = Number(String(handle.getNote(id).bodyText).split(' ')[1])
    // If the last answered text had 7 as its second word, 7 or 8 may stand in the file, but not 6.
    expect(written).toBeGreaterThanOrEqual(Number(text.split(' ')[1]))
  }
  // What is kept beside the rows agrees with them.
  const summary = handle.homeSummary(scope, { nowMs: Date.now(), utcOffsetMinutes: 0, gridDays: 0 })
  expect(summary.dictationCount).toBe(items.length)
  expect(handle.searchDictationsPage(scope, 'text', { limit: 100_000 }).items).toHaveLength(items.length)
  handle.close()
})

test('a process killed while it makes the file leaves one that opens', async () => {
  // Nine delays, from 40 to 160 ms, spread the kill over the start of the process. Where it comes
  // before there is a file, opening makes one.
  for (let delay = 40; delay <= 160; delay += 15) {
    path = join(mkdtempSync(join(tmpdir(), 'ravvel-faults-')), 'a.db')
    const process = startWriter()
    setTimeout(() => process.kill('SIGKILL'), delay)
    await once(process, 'exit')
    const handle = Store.open(path)
    expect(handle.localScope().ownerId).toHaveLength(36)
    handle.close()
  }
})

test('a change log that was cut off or damaged costs no more than its end', () => {
  // Stays open until the copies are checked: closing the last connection would move the log into
  // the database and remove it.
  const handle = Store.open(path)
  const scope = handle.localScope()
  for (let n = 0; n < 30; n++) say(handle, scope, `${n}`)
  for (const damage of ['cut', 'zeros']) {
    const copy = `${path}.${damage}`
    copyFileSync(path, copy)
    // SQLite finds the log by its name, so the copy needs the same suffix behind its own path.
    copyFileSync(`${path}-wal`, `${copy}-wal`)
    const { size } = statSync(`${copy}-wal`)
    // Both kinds of damage hit the last 5000 bytes; zeroing keeps the length. SQLite reads the log
    // up to the last commit whose checksums fit and ignores the rest.
    if (damage === 'cut') truncateSync(`${copy}-wal`, size - 5000)
    else writeFileSync(`${copy}-wal`, readFileSync(`${copy}-wal`).fill(0, size - 5000))
    const opened = Store.open(copy)
    const texts = opened.listDictations(scope, { limit: 100 }).items.map(({ rawText }) => rawText)
    expect(texts.length).toBeGreaterThan(20)
    // Newest first and without a gap: if 27 are left, they must run from "26" down to "0". A
    // missing one in the middle would fail here even though the count is high enough.
    expect(texts).toEqual(Array.from({ length: texts.length }, (_, n) => `${texts.length - 1 - n}`))
    opened.close()
  }
  handle.close()
})

test.each([
  ['no database', (file: string) => writeFileSync(file, 'something else '.repeat(1000))],
  ['a database with little more than a header', (file: string) => truncateSync(file, 5000)],
])('%s is refused as damaged and left as it is', (_, damage) => {
  const handle = Store.open(path)
  handle.close()
  damage(path)
  // Read after the damage, so the comparison below shows that the refused opening wrote nothing.
  const before = readFileSync(path)
  expect(() => Store.open(path)).toThrow(/^damaged/)
  expect(readFileSync(path)).toEqual(before)
})

test('a disk without room to open a file is full, too', () => {
  Store.open(path).close()
  const failure = Object.assign(new Error('disk I/O error'), { code: 'SQLITE_IOERR_SHMSIZE' })
  // Replaced on the prototype because `Store.open` makes its own connection. For the same reason
  // it has to be restored, or later tests would fail at their first statement.
  const prepare = vi.spyOn(Libsql.prototype, 'prepare').mockImplementation(() => {
    throw failure
  })
  expect(() => Store.open(path)).toThrow('the disk is full')
  prepare.mockRestore()
})

test('a full disk answers a clear error, keeps what was there, and is over when there is room', () => {
  const file = new DataFile(path)
  const { personId: ownerId, workspaceId } = file.identity()
  const scope = { ownerId, workspaceId }
  const calls = dictationCalls(file)
  say(calls, scope, 'before')
  // No room is left in the page of the changes that wait.
  file.db.run("UPDATE outbox SET sent = printf('%.*c', 3900, ' ')")
  const pages = file.db.get<{ page_count: number }>('PRAGMA page_count')!.page_count
  // Capped at its present size, the file cannot grow, so a write succeeds only if it fits into
  // pages that are already there.
  file.db.run(`PRAGMA max_page_count = ${pages}`)
  expect(() => say(calls, scope, 'x'.repeat(100_000))).toThrow('the disk is full, nothing was saved')
  expect(calls.listDictations(scope, { limit: 9 }).items).toMatchObject([{ rawText: 'before' }])
  // What waits can still be sent.
  expect(new Replica(file).waiting()).toHaveLength(1)
  file.db.run('PRAGMA max_page_count = 100000')
  say(calls, scope, 'after')
  expect(calls.searchDictationsPage(scope, 'after', { limit: 9 }).items).toHaveLength(1)

  // There is room for a deletion, and none to empty the log after it.
  const run = file.db.run.bind(file.db)
  // Only the checkpoint fails; everything else goes to the real method, which was bound before the
  // spy took its place.
  const full = vi.spyOn(file.db, 'run').mockImplementation((sql, ...values) => {
    if (sql.includes('wal_checkpoint')) throw new Error('the disk is full, nothing was saved')
    return run(sql, ...values)
  })
  const { items } = calls.listDictations(scope, { limit: 9 })
  calls.deleteDictations(items.map(({ id }) => id))
  expect(calls.listDictations(scope, { limit: 9 }).items).toEqual([])
  // Without this the test would also pass if the deletion had not tried to empty the log.
  expect(full).toHaveBeenCalledWith(expect.stringContaining('wal_checkpoint'))
  file.close()
})
