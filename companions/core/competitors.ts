import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import type {
  CompetitorReport,
  CompetitorSource,
  DetectedSource,
  ImportCalls,
  Scope,
} from '@ravvel/contract/core-module'
import { parseCsvRecords } from '@ravvel/contract/csv'
import type { DataFile } from '@ravvel/database/file'
import { refuse } from '@ravvel/database/refusal'
import type { Row } from '@ravvel/database/sqlite'
import { dictationRow } from './dictations'
import { libraryCalls } from './library'
import { noteCalls } from './notes'

const SOURCES: readonly CompetitorSource[] = ['wispr_flow', 'typeless']

/** The columns of each exported file, as the README describes them; a list of plain texts fills the first one. */
const COLUMNS = {
  dictionary: ['word'],
  snippets: ['phrase', 'expansion'],
  notes: ['text', 'title', 'created_at'],
  history: ['text', 'raw_text', 'app', 'language', 'duration_ms', 'created_at'],
} as const
type ExportFile = keyof typeof COLUMNS
type Count = Exclude<keyof CompetitorReport, 'source'>

/** Rows that one step takes over; the rest of the application waits that long. */
const ROWS_AT_ONCE = 20

/** How those applications store their data isn't known here, so only exported files in a folder are found. */
export function detectCompetitors(): DetectedSource[] {
  return []
}

/** The exports in a folder: in its sub-folders named after their source, or in the folder if it bears that name. */
export function inspectCompetitorPath(folder: string): DetectedSource[] {
  return SOURCES.flatMap((source) => {
    const detectedPath = folderOf(source, folder)
    return detectedPath
      ? {
          source,
          detectedPath,
          dictionaryCount: countOf(detectedPath, 'dictionary'),
          snippetsCount: countOf(detectedPath, 'snippets'),
          notesCount: countOf(detectedPath, 'notes'),
          historyCount: countOf(detectedPath, 'history'),
        }
      : []
  })
}

export function importCalls(file: DataFile): Required<ImportCalls> {
  const library = libraryCalls(file)
  const notes = noteCalls(file)

  return {
    *importCompetitor(request) {
      const { source, customDir, personId, workspaceId } = request
      const folder =
        (customDir && folderOf(source, customDir)) || refuse('not found', 'no exported files in this folder')
      const scope: Scope = { ownerId: personId, workspaceId }
      const report = { source, wordsImported: 0, snippetsImported: 0, notesImported: 0, historyImported: 0 }

      if (request.includeDictionary) {
        yield* take('dictionary', 'wordsImported', ({ word }) =>
          library.addWord(scope, text(word), 'private'),
        )
      }
      if (request.includeSnippets) {
        yield* take('snippets', 'snippetsImported', ({ phrase, expansion }) =>
          library.addSnippet(scope, text(phrase), text(expansion), 'private'),
        )
      }
      if (request.includeNotes) yield* take('notes', 'notesImported', addNote)
      if (request.includeHistory) yield* take('history', 'historyImported', addDictation)
      yield { ...report }

      function* take(name: ExportFile, count: Count, add: (row: Row) => unknown) {
        const rows = exported(folder, name)
        for (let from = 0; from < rows.length; from += ROWS_AT_ONCE) {
          const some = rows.slice(from, from + ROWS_AT_ONCE)
          report[count] += file.db.write(() => some.filter((row) => isAdded(() => add(row))).length)
          yield { ...report }
        }
      }

      function addNote(row: Row) {
        const startedAt = time(row.created_at) ?? file.now()
        const note = {
          kind: 'voice' as const,
          title: text(row.title),
          bodyText: text(row.text),
          transcript: '',
        }
        return notes.addNote(scope, { ...note, startedAt, endedAt: startedAt }, newId('note', row))
      }

      function addDictation(row: Row) {
        const spoken = {
          formattedText: text(row.text),
          rawText: text(row.raw_text) || text(row.text),
          appName: text(row.app) || undefined,
          language: text(row.language) || undefined,
          durationMs: Number(row.duration_ms) || 0,
          createdAt: time(row.created_at),
        }
        const values = dictationRow(spoken, `imported:${source}`, file.now())
        return file.add('dictation', scope, values, newId('dictation', row))
      }

      /** The same export gives the same id; a row that was deleted since stays deleted. */
      function newId(entity: 'note' | 'dictation', row: Row): string {
        const digest = createHash('sha256')
          .update(JSON.stringify([source, personId, row]))
          .digest('hex')
        const id = digest.replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*/, '$1-$2-4$3-8$4-$5')
        if (file.stored(entity, id)) refuse('conflict', 'it was imported before')
        return id
      }
    },
  }
}

function folderOf(source: CompetitorSource, folder: string): string | undefined {
  const inside = join(folder, source)
  if (existsSync(inside)) return inside
  return basename(folder) === source && existsSync(folder) ? folder : undefined
}

/** A file that can't be read doesn't hide the others. */
function countOf(folder: string, name: ExportFile): number {
  try {
    return exported(folder, name).length
  } catch {
    return 0
  }
}

function exported(folder: string, name: ExportFile): Row[] {
  const json = join(folder, `${name}.json`)
  const csv = join(folder, `${name}.csv`)
  const [first] = COLUMNS[name]
  const rows: unknown = existsSync(json)
    ? JSON.parse(readFileSync(json, 'utf8').replace(/^\ufeff/, ''))
    : existsSync(csv)
      ? named(parseCsvRecords(readFileSync(csv, 'utf8')), COLUMNS[name])
      : []
  if (!Array.isArray(rows)) refuse('invalid', `${name}.json must hold a list`)
  return rows
    .map((row): Row => (typeof row === 'object' && row !== null ? row : { [first]: row }))
    .filter((row) => text(row[first]).trim() !== '')
}

/** The first line may name the columns, in any order; without names they stand in the order of the README. */
function named([head = [], ...rest]: string[][], columns: readonly string[]): Row[] {
  const names = head.map((name) => name.trim().toLowerCase())
  const isHeader = names.includes(columns[0]!)
  return (isHeader ? rest : [head, ...rest]).map((fields) =>
    Object.fromEntries(fields.map((field, index) => [(isHeader ? names : columns)[index] ?? '', field])),
  )
}

/** An entry that is there already, or that breaks a rule, doesn't keep the others out. */
function isAdded(add: () => unknown): boolean {
  try {
    add()
    return true
  } catch (error) {
    if (/^(conflict|invalid):/.test((error as Error).message)) return false
    throw error
  }
}

function text(value: unknown): string {
  return typeof value === 'string' ? value : typeof value === 'number' ? String(value) : ''
}

/** Milliseconds since 1970, or a date that JavaScript reads. */
function time(value: unknown): number | undefined {
  const milliseconds = /^\d+$/.test(text(value)) ? Number(value) : Date.parse(text(value))
  return Number.isFinite(milliseconds) ? milliseconds : undefined
}
