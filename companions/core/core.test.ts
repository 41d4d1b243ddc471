/*
 * Drives the core module through its public calls on a real database file and compares the answers
 * with fixed numbers and texts. Each test gets a new store in a temporary folder of its own and
 * the local person's scope, so no rows pass from one test to the next. Where the result depends on
 * time, creation times are given explicitly, and the expected values follow from them.
 */
import { mkdtempSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { DictationRange, Scope } from '@ravvel/contract/core-module'
import { beforeEach, describe, expect, test } from 'vitest'
import { type Handle, Store } from './index'

let folder: string
let core: Handle
let scope: Scope

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ravvel-core-'))
  core = Store.open(join(folder, 'a.db'))
  scope = core.localScope()
})

const page = { limit: 50 }
/**
 * With no duration, each word counts as 1,500 ms saved; `more` can replace any of the fields.
 */
const say = (text: string, more = {}) =>
  core.addDictation(scope, { rawText: text, formattedText: text, durationMs: 0, ...more })

describe('search', () => {
  // Each row holds a query and the texts it must find, newest first. Case and accents don't
  // matter, and ß counts as ss, which is why "se" finds "Straße". Every word of the query must
  // occur, in any order and also inside a word or in the application's name. Quotes and OR are no
  // operators, and "latesee" fails because the space between the words counts.
  test.each([
    ['CAFE', ['Ein Café in Köln']],
    ['koln café', ['Ein Café in Köln']],
    ['会议', ['下午的会议']],
    ['议', ['下午的会议']],
    ['议 会议', ['下午的会议']],
    ['se', ['Running late, see you', 'Straße']],
    ['strasse', ['Straße']],
    ['slack', ['Running late, see you']],
    ['late you slack', ['Running late, see you']],
    ['"late" OR', []],
    ['latesee', []],
    ['ning ate', ['Running late, see you']],
    ['zq', []],
  ])('%s', (query, found) => {
    for (const text of ['Straße', '下午的会议', 'Ein Café in Köln']) say(text)
    say('Running late, see you', { appName: 'Slack' })
    // Holds the terms of several queries above, so a search that forgot to leave out deleted
    // dictations would show it.
    core.deleteDictation(String(say('Gone: café, 会议, see').id))
    const texts = core.searchDictationsPage(scope, query, page).items.map(({ rawText }) => rawText)
    expect(texts).toEqual(found)
  })

  test('pages go on where the last one ended, also for single letters', () => {
    // One creation time for all 25, so the time alone can't tell where a page ended.
    for (let n = 0; n < 25; n++) say(`same ${n}`, { createdAt: 5000 })
    // The three queries take the three ways through a search: groups of three letters, fewer
    // letters, and no terms at all.
    for (const query of ['same', 'sa', '']) {
      const seen: unknown[] = []
      // `undefined` asks for the first page and `null` says there is no other; 25 rows come as 10,
      // 10 and 5.
      for (let cursor: string | null | undefined; cursor !== null; ) {
        const next = core.searchDictationsPage(scope, query, { limit: 10, cursor })
        seen.push(...next.items.map(({ id }) => id))
        cursor = next.nextCursor
      }
      // 25 rows with 25 different ids: nothing is left out and nothing comes twice.
      expect([seen.length, new Set(seen).size]).toEqual([25, 25])
    }
  })
})

test('only its owner reads the file, and nobody what was deleted', () => {
  // The mask drops the bits for the file's type. The loop also covers the files that SQLite keeps
  // beside the database.
  for (const name of readdirSync(folder)) expect(statSync(join(folder, name)).mode & 0o777).toBe(0o600)
  // SQLite keeps a text of this length apart from its row.
  const hint = 'It opens with sesame.'
  const secret = `${hint} `.repeat(1000)
  const input = { kind: 'voice' as const, title: secret, bodyText: secret, transcript: secret }
  // Latin-1 turns each byte into one character, so binary files can be searched as text. Case is
  // ignored because a copy made for searching may be in lower case.
  const written = () =>
    readdirSync(folder).filter((name) => /sesame/i.test(readFileSync(join(folder, name), 'latin1')))
  for (const remove of [
    () => core.deleteDictation(String(say(secret).id)),
    () => core.deleteDictations([String(say(secret).id)]),
    () => core.deleteNote(core.addNote(scope, input).id),
    () => core.deleteListenItem(String(core.addListenItem(scope, secret, secret, null).id)),
    () => core.deleteWord(String(core.addWord(scope, hint, 'private').id)),
    () => core.deleteSnippet(String(core.addSnippet(scope, hint, hint, 'private').id)),
    () => core.deleteFolder(String(core.addFolder(scope, hint, 'private').id)),
  ]) {
    remove()
    // Checked after each kind of removal, so that a later one can't tidy up what an earlier one
    // left behind.
    expect(written()).toEqual([])
  }
})

test('Home counts dictations, meetings and listening to the millisecond, in any time zone', () => {
  // Half past eleven at night in UTC is already 05:15 on the next day at the offset of 345 minutes
  // used below.
  const now = Date.UTC(2026, 2, 10, 23, 30)
  const ago = (days: number) => now - days * 86_400_000
  const words = (count: number) => Array(count).fill('word').join(' ')
  // Typing 100 words at 40 a minute takes 150,000 ms; less 20,000 ms of speaking, 130,000 are
  // saved.
  say(words(100), { durationMs: 20_000, createdAt: now })
  // Speaking took longer than typing would have, which counts as 0 and not as a loss.
  say(words(100), { durationMs: 200_000, createdAt: ago(1) })
  // Deleted, yet its 10 words still add 15,000 ms to the time saved in the month. The counts of
  // dictations leave it out.
  core.deleteDictation(String(say(words(10), { createdAt: ago(29) }).id))
  // A month is today and the 29 days before it, so this one adds its 15,000 ms only to the whole
  // time.
  say(words(10), { createdAt: ago(30) })
  const meeting = { kind: 'meeting' as const, title: 'm', bodyText: words(400), transcript: '' }
  core.addNote(scope, { ...meeting, startedAt: ago(40) - 60_000, endedAt: ago(40) })
  // Counts as a quick note, but its 400 words add nothing to the written words or the time saved.
  core.addNote(scope, { ...meeting, kind: 'voice', startedAt: now })
  core.setSetting(scope.ownerId, 'listen_rate', '1.5', false)
  // Settings are stored as JSON, hence the quotes inside the string.
  core.setSetting(scope.ownerId, 'home_time_range', '"week"', false)
  // Finished at position 0: the mark alone makes all 1000 words count as listened to.
  core.setListenPosition(String(core.addListenItem(scope, 'l', words(1000), null).id), 0, true)

  const summary = core.homeSummary(scope, { nowMs: now, utcOffsetMinutes: 0, gridDays: 0 })
  // The total is 160,000 + 600,000 + 16,806. The 600,000 are the meeting's 400 words at 1,500 ms
  // each, and 200 words in 220 seconds round to 55 a minute.
  expect(summary).toMatchObject({
    week: { dictationMs: 130_000, notesMs: 0 },
    month: { dictationMs: 145_000, notesMs: 0 },
    allTime: { dictationMs: 160_000, notesMs: 600_000, listenMs: 16_806, totalMs: 776_806 },
    sinceMs: ago(40) - 60_000,
    typingWpm: 40,
    listenRatePct: 150,
    notes: { meetingCount: 1, meetingDurationMs: 60_000, writtenWords: 400, quickNoteCount: 1 },
    listen: { listenedMs: 235_294, wordsListened: 1000, articleCount: 1, savedCount: 1 },
    stats: {
      week: { dictationCount: 2, words: 200, durationMs: 220_000, wpm: 55, activeDays: 2 },
      month: { dictationCount: 2 },
      allTime: { dictationCount: 3, activeDays: 3 },
      currentStreakDays: 2,
      longestStreakDays: 2,
    },
    preferredRange: 'week',
    dictationCount: 3,
  })

  const east = { nowMs: now, utcOffsetMinutes: 345, gridDays: 3 }
  // Going to another offset and back shows that no answer is left over from the offset before.
  for (const request of [east, { ...east, utcOffsetMinutes: 0 }, east]) {
    const { days, ...saved } = core.timeSaved(scope, request)
    expect(saved).toEqual({ totalMs: 160_000, sinceMs: ago(30), last7DaysMs: 130_000, streakDays: 2 })
    expect(days.map(({ words, level }) => [words, level])).toEqual([
      [0, 0],
      [100, 2],
      [100, 2],
    ])
    // A day's start moved by the offset must fall on a whole day, and the last day must have begun
    // already.
    const midnight = days[2]!.dayStartMs + request.utcOffsetMinutes * 60_000
    expect([midnight % 86_400_000, days[2]!.dayStartMs <= now]).toEqual([0, true])
  }
})

test('Listen items move between their groups and remember their first title', () => {
  const ids = ['a', 'b', 'c'].map((title) => String(core.addListenItem(scope, title, 'one two', null).id))
  core.setListenPosition(ids[0]!, 3, false)
  core.setListenPosition(ids[1]!, 7, true)
  const titles = (group: 'in_progress' | 'up_next' | 'finished' | null) =>
    core.listListenItems(scope, group, page).items.map(({ title }) => title)
  expect([titles('in_progress'), titles('finished'), titles('up_next')]).toEqual([['a'], ['b'], ['c']])
  core.restartListenItem(ids[1]!)
  // Sorted, since the order within the group isn't what is tested here.
  expect(titles('up_next').sort()).toEqual(['b', 'c'])

  const [row] = core.listListenRows(scope, 'a', 'in_progress', page).items
  // The body "one two" is 7 characters long; the row tells its length without carrying the text.
  expect(row).toMatchObject({ title: 'a', wordCount: 2, positionChars: 3, bodyLength: 7 })
  expect(row).not.toHaveProperty('bodyText')

  core.renameListenItem(ids[0]!, 'Other')
  // After two renamings the original is still the first title, not "Other".
  expect(core.renameListenItem(ids[0]!, 'Another')).toMatchObject({ title: 'Another', originalTitle: 'a' })
  expect(core.searchListenItems(scope, 'ANOTHER', 'in_progress', page).items).toHaveLength(1)
  // An empty title brings the first one back and forgets that there was another.
  expect(core.renameListenItem(ids[0]!, '')).toMatchObject({ title: 'a', originalTitle: null })
})

test('a book counts for Home with its whole length, and learning it is no change of the day', async () => {
  const { id, updatedAt } = core.addListenItem(scope, 'Book', 'The first four words', 'ravvel:book/epub/1')
  // Lets the clock move on, so that a changed `updatedAt` would differ.
  await pause(5)
  core.setListenBookLength(String(id), 1000, 5000)
  const [row] = core.listListenRows(scope, '', null, page).items
  expect(row).toMatchObject({ wordCount: 1000, bodyLength: 5000, updatedAt })
  // Half of the 5000 characters stands for half of the 1000 words, though the stored text has only
  // four.
  core.setListenPosition(String(id), 2500, false)
  const { listen } = core.homeSummary(scope, { nowMs: Date.now(), utcOffsetMinutes: 0, gridDays: 0 })
  expect(listen).toMatchObject({ wordsListened: 500, articleCount: 1 })
})

test('dictations add up by application and style, within a range', () => {
  say('one two', { appName: 'Mail', createdAt: 1000 })
  say('one two three', { appName: 'Mail', durationMs: 600, createdAt: 2000 })
  // One millisecond short of the 500 from which a dictation is timed, so its last two sums are 0.
  say('one', { appName: 'Mail', styleKind: 'email', durationMs: 499, createdAt: 3000 })
  core.deleteDictation(say('gone', { createdAt: 3000 }).id)
  const sums = (range: Partial<DictationRange>) =>
    core
      .sumDictations(scope, { limit: 9, ...range })
      .map((it) => [it.styleKind, it.dictations, it.words, it.durationMs, it.timedWords, it.timedMs])
  expect(sums({})).toEqual([
    [null, 2, 5, 600, 3, 600],
    ['email', 1, 1, 499, 0, 0],
  ])
  // The limit counts dictations, not groups: only the newest one is added up.
  expect(sums({ limit: 1 })).toEqual([['email', 1, 1, 499, 0, 0]])
  // `from` is included and `before` is not, which leaves the dictation at 2000.
  expect(sums({ from: 1001, before: 3000 })).toEqual([[null, 1, 3, 600, 3, 600]])
})

test('notes stand in the order in which they began, page by page', () => {
  const add = (startedAt?: number) =>
    core.addNote(scope, { kind: 'voice', title: String(startedAt), bodyText: '', transcript: '', startedAt })
  // A note without a start begins now and therefore comes first. The two that began at 2000 fall
  // on either side of the page break.
  for (const startedAt of [2000, undefined, 3000, 1000, 2000]) add(startedAt)
  const first = core.listNotes(scope, { limit: 3 })
  const rest = core.listNotes(scope, { limit: 3, cursor: first.nextCursor })
  const titles = [...first.items, ...rest.items].map(({ title }) => title)
  expect([titles, rest.nextCursor]).toEqual([['undefined', '3000', '2000', '2000', '1000'], null])
})

test('notes are listed and counted by kind, folder and text', () => {
  const folder = String(core.addFolder(scope, 'Work', 'private').id)
  const add = (kind: 'meeting' | 'voice', title: string, folderId?: string) =>
    core.addNote(scope, { kind, title, bodyText: `About ${title}`, transcript: '', folderId })
  const { id } = add('meeting', 'Plan', folder)
  add('voice', 'Shopping')
  const titles = (...filter: [string | null, string | null, string | null]) =>
    core.listNotesFiltered(scope, ...filter, page).items.map(({ title }) => title)
  // `null` doesn't filter, while an empty folder means the notes that are in none.
  expect([titles('meeting', null, null), titles(null, '', null), titles(null, folder, 'about')]).toEqual([
    ['Plan'],
    ['Shopping'],
    ['Plan'],
  ])
  // An empty id takes the note out of its folder, so both notes are counted there next.
  core.updateNote(String(id), { folderId: '' })
  expect([core.countNotes(scope, null, ''), core.countNotes(scope, 'voice', null)]).toEqual([2, 1])
  core.deleteNote(String(id))
  expect(() => core.getNote(String(id))).toThrow(/^not found/)
})
