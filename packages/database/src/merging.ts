import { isDeepStrictEqual } from 'node:util'
import { mergeLists, mergeTexts } from '@ravvel/contract/merging'
import { noteText, typedLines } from '@ravvel/contract/note-text'
import type { SyncEntity } from '@ravvel/contract/sync'
import type { Row } from './sqlite'

/**
 * Merges two changes of one row, as it travels; `before` is the version that both were made from, as far as anybody
 * knows. Where both changed a column the later change counts, but of a note's text everything that is new stays.
 */
export function mergeRows(entity: SyncEntity, before: Row, ours: Row, theirs: Row): Row {
  const later = String(ours.hlc) > String(theirs.hlc) ? 'ours' : 'theirs'
  const versions: Versions<Row> = { before, ours, theirs, later }
  const merged = mergeFields(versions)
  merged.updated_at = Math.max(Number(ours.updated_at), Number(theirs.updated_at))
  if (entity === 'listen_item') Object.assign(merged, mergeTogether(versions, PLACE))
  return entity === 'note' ? mergeNotes(versions, merged) : merged
}

/** Where the person is in an item: the place, and whether it was heard to its end. */
const PLACE = ['position_chars', 'finished_at']

/** Whether two rows say the same, whenever they were changed. */
export const saysTheSame = (one: Row, other: Row): boolean =>
  Object.keys({ ...one, ...other }).every(
    (name) => name === 'hlc' || name === 'updated_at' || isSame(one[name], other[name]),
  )

interface Versions<T> {
  before: T
  ours: T
  theirs: T
  later: 'ours' | 'theirs'
}

const mergeFields = ({ before, ours, theirs, later }: Versions<Row>): Row =>
  Object.fromEntries(
    Object.keys({ ...theirs, ...ours }).map((name) => {
      const values = { before: before[name], ours: ours[name], theirs: theirs[name], later }
      return [name, values[countingSide(values)]]
    }),
  )

/** The side that changed it; the later one of two. */
function countingSide({ before, ours, theirs, later }: Versions<unknown>): 'ours' | 'theirs' {
  if (isSame(ours, before)) return 'theirs'
  return isSame(theirs, before) ? 'ours' : later
}

/** Columns that say one thing only together come from one side. */
function mergeTogether(versions: Versions<Row>, names: string[]): Row {
  const of = (row: Row) => Object.fromEntries(names.map((name) => [name, row[name]]))
  return of(versions[countingSide({ ...eachOf(versions, of), later: versions.later })])
}

const isSame = (one: unknown, other: unknown): boolean => isDeepStrictEqual(one ?? null, other ?? null)

/** What a note has beyond its columns. It stands in the place of the transcript, where others have plain text. */
interface NoteRecord extends Row {
  typed: string
  ticked: number[]
}

/** They belong together, and the ticks count the tasks of the write-up. */
const WRITE_UP = ['writeup', 'enhancedLines', 'template']

/** Lists that name voices: each entry counts by itself. */
const VOICES = ['lines', 'speakers']

function mergeNotes(rows: Versions<Row>, merged: Row): Row {
  const notes = eachOf(rows, recordOf)
  const { before, ours, theirs, later } = notes
  const typed = mergeTexts(before.typed, ours.typed, theirs.typed)
  if (!ours.v && !theirs.v) return { ...merged, body_text: typed }

  const writer = countingSide({ ...eachOf(notes, (note) => WRITE_UP.map((name) => note[name])), later })
  const isSameWriteUp = isSame(ours.writeup, theirs.writeup)
  const record: NoteRecord = {
    ...mergeFields(eachOf(notes, ({ lines, ...others }) => others)),
    ...Object.fromEntries(WRITE_UP.map((name) => [name, notes[writer][name]])),
    ...Object.fromEntries(VOICES.map((name) => [name, mergeEntries(eachOf(notes, (note) => note[name]))])),
    typed,
    ticked: isSameWriteUp
      ? [...new Set(mergeLists(before.ticked, ours.ticked, theirs.ticked))]
      : notes[writer].ticked,
  }
  const body_text = bodyOf(record, rows[writer], String(merged.title))
  return { ...merged, transcript: JSON.stringify(record), body_text }
}

const eachOf = <From, To>({ before, ours, theirs, later }: Versions<From>, use: (version: From) => To) => ({
  before: use(before),
  ours: use(ours),
  theirs: use(theirs),
  later,
})

function recordOf({ transcript, body_text }: Row): NoteRecord {
  const record = parsed(transcript)
  const isWrittenUp = record.writeup || record.enhancedLines
  const typed = record.typed ?? (isWrittenUp ? '' : (body_text ?? ''))
  return { ...record, typed: String(typed), ticked: Array.isArray(record.ticked) ? record.ticked : [] }
}

function parsed(transcript: unknown): Row {
  if (typeof transcript !== 'string' || !transcript.startsWith('{')) return {}
  try {
    const record = JSON.parse(transcript)
    return record?.v === 1 ? record : {}
  } catch {
    return {}
  }
}

function mergeEntries(lists: Versions<unknown>): unknown {
  const { before, ours, theirs, later } = lists
  const side = countingSide(lists)
  const all = [before, ours, theirs].filter(Array.isArray)
  if (all.length < 3 || all.some(({ length }) => length !== all[0]!.length)) return lists[side]
  const entry = (index: number) => eachOf(lists, (list) => (list as unknown[])[index])
  return all[0]!.map((_, index) => entry(index)[countingSide({ ...entry(index), later })])
}

/** The text under the title follows from the write-up, which is put into words where it is made. */
function bodyOf(record: NoteRecord, { title, body_text }: Row, newTitle: string): string {
  const isWrittenUp = record.writeup || (record.enhancedLines as unknown[] | undefined)?.length
  if (!isWrittenUp) return noteText(newTitle, typedLines(record.typed))
  const [before, body] = [String(title), String(body_text)]
  return body.startsWith(before) ? newTitle + body.slice(before.length) : body
}
