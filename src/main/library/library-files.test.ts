/*
 * Covers the pruning of old dictations, the export to one file and the import of word lists.
 * Pruning and export work on a real `StoreHub` in a temporary folder, so that rows, file content
 * and file mode can be checked. The word imports get a small fake store instead, which can fail at
 * a chosen word. The dependencies hold just what a test needs and are cast to the full type.
 */
import { mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import * as core from '../../../companions/core'
import { StoreHub } from '../store/hub'
import { exportAll, importWords, type LibraryFilesDeps, pruneHistory } from './library-files'

/**
 * Wraps the fake calls in the shape of `longJob()`, through which the word import gets its store.
 */
const storeOf = (store: object) => ({ longJob: () => ({ store }) })

test('old dictations go from every workspace, and all others are exported', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'ravvel-export-'))
  // The store asks for the workspace through the callback, so assigning this variable moves the
  // later calls to another one.
  let workspace: string | null = 'team'
  const store = new StoreHub({ dataDir, mod: core, workspace: () => workspace })
  store.signIn('anna')
  const said = { formatted: 'Hi,\n"you"', raw: 'hi', durationMs: 1, audioPath: '/r/a.wav' }
  const days = (count: number) => Date.now() - count * 86_400_000
  await store.add({ ...said, createdAt: days(31) })
  workspace = null
  for (const age of [0, 29, 31, 400]) await store.add({ ...said, createdAt: days(age) })
  store.addSnippet('sig', 'Best,\nMira', 'private')
  const path = join(dataDir, 'export.json')
  const historyChanged = vi.fn()
  const deps = {
    store,
    keepHistory: () => '30days',
    workspaceName: () => null,
    notes: async () => [],
    chooseExportFile: async () => path,
    historyChanged,
    log: () => {},
  } satisfies Partial<LibraryFilesDeps> as unknown as LibraryFilesDeps

  // Three are past 30 days: the one in `team`, though that workspace is no longer the current one,
  // and those of 31 and 400 days outside it. The second run finds nothing and so must not announce
  // a change.
  expect(await pruneHistory(deps, Date.now())).toBe(3)
  expect(await pruneHistory(deps, Date.now())).toBe(0)
  expect(historyChanged).toHaveBeenCalledOnce()

  // The count is that of the dictations left, 0 and 29 days old; the snippet isn't in it.
  expect(await exportAll(deps)).toEqual({ ok: true, path, count: 2 })
  const text = readFileSync(path, 'utf8')
  const exported = JSON.parse(text)
  expect(text).toBe(JSON.stringify(exported, null, 2))
  expect(Object.keys(exported).join()).toBe('exportedAt,workspace,notes,history,words,snippets,styles')
  expect(exported.history).toHaveLength(2)
  expect(exported.history[0]).not.toHaveProperty('audioPath')
  // The mask drops the bits for the type of file; what remains says that only the owner may read
  // and write the export.
  expect(statSync(path).mode & 0o777).toBe(0o600)
})

test.each([
  ['30days', 30],
  ['90days', 90],
  ['year', 365],
])('History that is kept for “%s” loses nothing a day too early', async (choice, days) => {
  const dataDir = mkdtempSync(join(tmpdir(), 'ravvel-kept-'))
  const store = new StoreHub({ dataDir, mod: core, workspace: () => null })
  const now = Date.now()
  // One day on either side of the limit: for `year`, 364 days stay and 366 go. Pruning gets the
  // same `now` as these ages, so the limit can't shift between the two.
  for (const age of [days - 1, days + 1]) {
    const createdAt = now - age * 86_400_000
    await store.add({ formatted: `${age} days`, raw: '', durationMs: 1, createdAt })
  }
  const deps = { store, keepHistory: () => choice, historyChanged() {}, log() {} }
  await pruneHistory(deps as unknown as LibraryFilesDeps, now)
  expect(await store.list()).toMatchObject([{ formatted: `${days - 1} days` }])
})

test('an import that breaks off says so, and announces the words that it added', async () => {
  const path = join(mkdtempSync(join(tmpdir(), 'ravvel-import-')), 'words.txt')
  // `mira` is already there as `Mira` and is skipped without a call. `Ravvel` and `North Studio`
  // are added, then `Priya` is the third call and fails.
  writeFileSync(path, 'Ravvel\nmira\nNorth Studio\nPriya')
  const added: string[] = []
  const libraryChanged = vi.fn()
  const deps = {
    store: storeOf({
      listWords: () => [{ text: 'Mira' }],
      addWord(text: string) {
        if (added.length === 2) throw new Error('database or disk is full')
        added.push(text)
      },
    }),
    parseWords: (text: string) => text.split('\n'),
    chooseImportFile: async () => path,
    libraryChanged,
    log: () => {},
  } as unknown as LibraryFilesDeps

  expect(await importWords(deps)).toEqual({ ok: false, message: 'That couldn’t be saved. Try again.' })
  expect(added).toEqual(['Ravvel', 'North Studio'])
  expect(libraryChanged).toHaveBeenCalledOnce()
})

test('a list is read however it was saved, and a picture brings no words', async () => {
  const path = join(mkdtempSync(join(tmpdir(), 'ravvel-import-')), 'words.txt')
  const added: string[] = []
  const deps = {
    store: storeOf({ listWords: () => [], addWord: (text: string) => added.push(text) }),
    parseWords: (text: string) => text.split('\n'),
    chooseImportFile: async () => path,
    libraryChanged: () => {},
  } as unknown as LibraryFilesDeps
  const words = 'Zoë\nGrüße'
  // UTF-8 without a mark, latin1, and UTF-16 with a byte order mark must all give the same two
  // words.
  for (const saved of [
    Buffer.from(words),
    Buffer.from(words, 'latin1'),
    Buffer.from(`\ufeff${words}`, 'utf16le'),
  ]) {
    writeFileSync(path, saved)
    await importWords(deps)
    expect(added.splice(0)).toEqual(['Zoë', 'Grüße'])
  }
  // Latin1 has a character for each byte, so a picture could pass for text in it; the import must
  // reject it before a word is added.
  writeFileSync(path, Buffer.from('\x89PNG\r\n\x1a\n\0\0\0\rIHDR', 'latin1'))
  await expect(importWords(deps)).rejects.toThrow('no text')
  expect(added).toEqual([])
})
