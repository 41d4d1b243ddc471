/*
 * Stores dictations and reads them back as pages, search results or sums by application and style.
 * Listing and searching share `read`, which chooses one of three queries by the length of the
 * search terms. Order and paging rest on `place`, a number that grows with the creation time and
 * also serves as the cursor. New rows, imported ones too, get their counts and their saved time in
 * `dictationRow`, so queries only have to add them up.
 */
import type {
  CoreHistoryRequest,
  CorePage,
  DictationCalls,
  DictationDetails,
  DictationInput,
  DictationRow,
  Scope,
} from '@ravvel/contract/core-module'
import { search } from '@ravvel/contract/search'
import { StyleCategory } from '@ravvel/contract/styles'
import { countWords } from '@ravvel/contract/words'
import type { DataFile } from '@ravvel/database/file'
import { oneOf } from '@ravvel/database/refusal'
import { dropComing } from '@ravvel/database/replica'
import { PLACES_PER_MS } from '@ravvel/database/schema'
import type { Row } from '@ravvel/database/sqlite'
import { type DictationColumn, IS_IMPORTED } from '@ravvel/database/tables'
import { pageOf, record, wholeLimit } from './paging'

/**
 * 1,500 ms a word, which is typing at 40 words a minute.
 */
const MS_PER_TYPED_WORD = 60_000 / 40

/** A page of a search first looks through this many of the newest dictations, which is where common words are found. */
const RECENT = 2000

/** In shorter ones, the pauses at both ends count for too much. */
const SHORTEST_TIMED_MS = 500

/** Where each detail is kept; rows are read by their columns' names. */
const COLUMNS: Record<keyof DictationDetails, DictationColumn> = {
  language: 'language',
  appName: 'app_name',
  appBundleId: 'app_bundle_id',
  styleKind: 'style_kind',
  audioPath: 'audio_path',
}

/**
 * Takes two values, the workspace first and then the owner; each query has to pass them in this
 * order.
 */
const SHOWN = 'deleted_at IS NULL AND workspace_id = ? AND owner_id = ?'

export function dictationCalls(file: DataFile): Required<DictationCalls> {
  const { db } = file

  return {
    addDictation: (scope, input) =>
      record(file.add('dictation', scope, dictationRow(input, file.identity().deviceId, file.now()))),

    listDictations: (scope, page) => read(scope, page, []),

    searchDictationsPage: (scope, query, page) => read(scope, page, search.terms(query)),

    // The limit applies to the newest dictations before they are grouped, not to the groups.
    // `is_timed` is 0 or 1, so multiplying by it drops the short ones: 3 words in 600 ms count as
    // timed, 1 word in 499 ms adds 0.
    sumDictations: (scope, { limit, from = 0, before }) =>
      db
        .all(
          `SELECT app_name, app_bundle_id, style_kind, count(*) AS dictations, sum(is_imported) AS imported,
             sum(word_count) AS words, sum(duration_ms) AS duration_ms,
             sum(word_count * is_timed) AS timed_words, sum(duration_ms * is_timed) AS timed_ms
           FROM (
             SELECT app_name, app_bundle_id, style_kind, word_count, duration_ms,
               ${IS_IMPORTED} AS is_imported,
               word_count > 0 AND duration_ms >= ${SHORTEST_TIMED_MS} AS is_timed
             FROM dictation WHERE ${SHOWN} AND place >= ? AND place < ? ORDER BY place DESC LIMIT ?
           ) GROUP BY app_name, app_bundle_id, style_kind ORDER BY dictations DESC`,
          scope.workspaceId,
          scope.ownerId,
          from * PLACES_PER_MS,
          endOf(before),
          limit,
        )
        .map((row) => record(row)),

    getDictation: (id) => record(file.get('dictation', id)),

    deleteDictation: (id) => file.remove('dictation', id),

    /** All at once, which is many times as fast. Some may be gone already. */
    deleteDictations(ids) {
      db.write(() => {
        for (const id of ids) if (file.find('dictation', id)) file.remove('dictation', id)
      })
      // Copies of a deleted text could stay in the search index and in the log. Both are dealt
      // with once, after the transaction, however many dictations were removed.
      file.clearIndex()
      db.emptyLog()
    },

    dictationWorkspaces: (ownerId) =>
      db
        .all<{ workspace_id: string }>(
          'SELECT DISTINCT workspace_id FROM dictation WHERE deleted_at IS NULL AND owner_id = ?',
          ownerId,
        )
        .map(({ workspace_id }) => workspace_id),

    deleteComingDictations: ({ workspaceId }) => dropComing(file, workspaceId),

    // Includes the recordings of deleted dictations for as long as their path is stored.
    recordings: () =>
      db
        .all<{ audio_path: string }>("SELECT audio_path FROM dictation WHERE audio_path <> ''")
        .map(({ audio_path }) => audio_path),

    takeLeftRecordings() {
      const left = "deleted_at IS NOT NULL AND audio_path <> ''"
      // Reading and clearing share a transaction, so each path is handed out once; after that only
      // the caller knows it.
      return db.write(() => {
        const paths = db.all<{ audio_path: string }>(`SELECT audio_path FROM dictation WHERE ${left}`)
        if (paths.length > 0) db.run(`UPDATE dictation SET audio_path = '' WHERE ${left}`)
        return paths.map(({ audio_path }) => audio_path)
      })
    },
  }

  function read(scope: Scope, page: CoreHistoryRequest, terms: string[]): CorePage<DictationRow> {
    const limit = wholeLimit(page)
    // A cursor goes before `page.before`. A missing, null or empty one becomes NaN or 0 and so
    // falls through to the time limit, or to no limit at all.
    const before = Number(page.cursor) || endOf(page.before)
    // One term of three letters is enough to use the index. For "koln in" it is asked for "kol"
    // and "oln", and "in" is looked for in the texts found.
    const indexed = terms.filter((term) => letterGroups(term).length > 0)
    const rows =
      indexed.length > 0
        ? matching(scope, before, limit + 1, indexed.flatMap(letterGroups), terms)
        : terms.length > 0
          ? withLetters(scope, before, limit + 1, terms)
          : newest(scope, before, limit + 1)
    // The queries ask for one row more than the page holds, which shows whether another page
    // follows.
    return pageOf(rows, limit, (row) => String(row.place))
  }

  function newest(scope: Scope, before: number, count: number): Row[] {
    return db.all(
      `SELECT * FROM dictation WHERE ${SHOWN} AND place < ? ORDER BY place DESC LIMIT ?`,
      scope.workspaceId,
      scope.ownerId,
      before,
      count,
    )
  }

  /** The index finds the texts that hold all groups of letters; whether they stand together shows in the text. */
  function matching(scope: Scope, before: number, count: number, groups: string[], terms: string[]): Row[] {
    // Left to itself, SQLite may go through all dictations and ask the index about each.
    return db.all(
      `SELECT dictation.* FROM dictation_search CROSS JOIN dictation ON place = dictation_search.rowid
       WHERE dictation_search MATCH ? AND dictation_search.rowid < ? AND ${SHOWN} ${containing(terms)}
       ORDER BY dictation_search.rowid DESC LIMIT ?`,
      groups.join(' AND '),
      before,
      scope.workspaceId,
      scope.ownerId,
      ...terms,
      count,
    )
  }

  /** The index knows groups of three letters; one or two letters are found as the beginnings of such groups. */
  function withLetters(scope: Scope, before: number, count: number, terms: string[]): Row[] {
    // The inner query is named `dictation` because `containing` refers to that name. Its limit
    // comes before the test for the letters, so at most 2000 rows are looked at.
    const recent = db.all(
      `SELECT * FROM (SELECT * FROM dictation WHERE ${SHOWN} AND place < ? ORDER BY place DESC LIMIT ${RECENT}) AS dictation
       WHERE true ${containing(terms)} LIMIT ?`,
      scope.workspaceId,
      scope.ownerId,
      before,
      ...terms,
      count,
    )
    // Only a full count ends the search here; with fewer, older dictations may match as well.
    if (recent.length === count) return recent
    // The range takes in each group that begins with the term: for "se" that is "see" or "sen",
    // but not "sf".
    const groups = terms.map((start) =>
      db
        .all<{ term: string }>(
          'SELECT term FROM dictation_letters WHERE term >= ? AND term < ?',
          start,
          `${start}\u{10ffff}`,
        )
        .map(({ term }) => quoted(term)),
    )
    // A term without groups finds nothing in the index, and empty brackets would make the query
    // invalid.
    if (groups.some((group) => group.length === 0)) return []
    // Starts again from `before` and replaces the recent rows, so none of them appears twice.
    return matching(
      scope,
      before,
      count,
      groups.map((group) => `(${group.join(' OR ')})`),
      terms,
    )
  }
}

/**
 * The bound itself is excluded: `before` 5000 still lets in a dictation of millisecond 4999, but
 * none of 5000.
 */
const endOf = (before: number | undefined): number =>
  before === undefined ? Number.MAX_SAFE_INTEGER : before * PLACES_PER_MS

/**
 * The import passes a mark with its source as `deviceId`, by which its rows can be told apart.
 */
export function dictationRow(input: DictationInput, deviceId: string, now: number): Row {
  const words = countWords(input.formattedText)
  // NaN and negative durations become 0.
  const duration = Math.max(0, Math.round(input.durationMs) || 0)
  const details = Object.entries(COLUMNS).map(([name, column]) => [
    column,
    input[name as keyof DictationDetails],
  ])
  // The details are spread first so that the checked style replaces the unchecked one. Saved time
  // never falls below 0: 100 words spoken in 20 seconds save 130,000 ms, in 200 seconds none. A
  // creation time before 1970 becomes 0, and a missing one is now.
  return {
    ...Object.fromEntries(details),
    device_id: deviceId,
    raw_text: input.rawText,
    formatted_text: input.formattedText,
    style_kind: input.styleKind ? oneOf('the style', input.styleKind, StyleCategory.options) : null,
    duration_ms: duration,
    word_count: words,
    saved_ms: Math.max(0, words * MS_PER_TYPED_WORD - duration),
    created_at: Math.max(0, Math.floor(input.createdAt ?? now)),
  }
}

/** Every three letters that follow each other; none for a shorter term. */
function letterGroups(term: string): string[] {
  // Spreading splits by code points, so a character outside the basic plane stays whole. "late"
  // gives "lat" and "ate"; "se" gives nothing.
  const letters = [...term]
  return letters.slice(2).map((_, start) => quoted(letters.slice(start, start + 3).join('')))
}

/**
 * Adds one placeholder for each term, so the terms themselves must be passed at that point of the
 * query. `instr` compares exactly, so they must already be written the way `search_text` is.
 */
function containing(letters: string[]): string {
  return letters.map(() => 'AND instr(dictation.search_text, ?) > 0').join(' ')
}

/**
 * Within quotes, the index reads words such as OR as text and not as operators; a quote inside is
 * doubled.
 */
function quoted(term: string): string {
  return `"${term.replaceAll('"', '""')}"`
}
