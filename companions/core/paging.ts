import type { CorePage, CorePageRequest } from '@ravvel/contract/core-module'
import type { SyncEntity } from '@ravvel/contract/sync'
import type { Database, Row, Value } from '@ravvel/database/sqlite'

/** Rows as callers know them: names in camel case, and nothing that serves only this module. */
export function record<T>(row: Row): T {
  const entries = Object.entries(row).filter(([column]) => !INTERNAL.has(column))
  return Object.fromEntries(entries.map(([column, value]) => [camelCase(column), value])) as T
}

const INTERNAL = new Set([
  'place',
  'hlc',
  'search_text',
  'folded',
  'written_words',
  'body_length',
  'book_words',
  'book_chars',
  'other_columns',
])

const names = new Map<string, string>()

function camelCase(column: string): string {
  let name = names.get(column)
  if (!name) {
    name = column.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase())
    names.set(column, name)
  }
  return name
}

interface List {
  table: SyncEntity
  condition: string
  values: Value[]
  /** A column, or an expression that an index holds. */
  order: string
  /** What is read of each row, if not everything; `figures` come out of the index that finds the rows. */
  columns?: string
  figures?: string
}

/**
 * Reads one page, newest first by `order` and, among equals, by id. The cursor names the last row read, so that rows
 * that come or go in between neither repeat nor hide another. Only the rows of the page itself are read in full: their
 * texts can be long.
 */
export function newestFirst<T>(db: Database, list: List, page: CorePageRequest): CorePage<T> {
  const { table, condition, values, order, columns = `${table}.*`, figures = 'NULL' } = list
  const limit = wholeLimit(page)
  const last = page.cursor ? cursorParts(page.cursor) : undefined
  const below = last ? `AND (${order}, id) < (?, ?)` : ''
  const rows = db.all(
    `SELECT ${columns}, place FROM (
       SELECT rowid AS at, ${order} AS place, id AS found_id, ${figures} FROM ${table}
       WHERE deleted_at IS NULL AND ${condition} ${below} ORDER BY place DESC, id DESC LIMIT ?
     ) JOIN ${table} ON ${table}.rowid = at ORDER BY place DESC, found_id DESC`,
    ...values,
    ...(last ?? []),
    limit + 1,
  )
  return pageOf(rows, limit, (row) => `${row.place}_${row.id}`)
}

export function pageOf<T>(rows: Row[], limit: number, cursor: (last: Row) => string): CorePage<T> {
  const shown = rows.slice(0, limit)
  const last = shown.at(-1)
  return {
    items: shown.map((row) => record<T>(row)),
    nextCursor: last && rows.length > limit ? cursor(last) : null,
  }
}

export function wholeLimit(page: CorePageRequest): number {
  return Math.max(1, Math.floor(page.limit) || 1)
}

function cursorParts(cursor: string): [number, string] {
  const end = cursor.indexOf('_')
  return [Number(cursor.slice(0, end)) || 0, cursor.slice(end + 1)]
}
