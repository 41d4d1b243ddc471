import type { Database, Row, Value } from '@ravvel/database/sqlite'

export interface PageRequest {
  limit: number
  cursor?: string | null
}

export interface Page<T> {
  items: T[]
  nextCursor: string | null
}

/** Rows as callers know them: names in camel case, and nothing that serves only this module. */
export function record(row: Row): Row {
  const entries = Object.entries(row).filter(([column]) => !INTERNAL.has(column))
  return Object.fromEntries(entries.map(([column, value]) => [camelCase(column), value]))
}

const INTERNAL = new Set([
  'place',
  'hlc',
  'search_text',
  'folded',
  'written_words',
  'body_length',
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

/**
 * Reads one page, newest first by `order` and, among equals, by id. The cursor names the last row read, so that rows
 * that come or go in between neither repeat nor hide another.
 */
export function newestFirst(
  db: Database,
  table: string,
  condition: string,
  values: Value[],
  order: string,
  page: PageRequest,
): Page<Row> {
  const limit = wholeLimit(page)
  const last = page.cursor ? cursorParts(page.cursor) : undefined
  const below = last ? `AND (${order}, id) < (?, ?)` : ''
  const rows = db.all(
    `SELECT * FROM ${table} WHERE deleted_at IS NULL AND ${condition} ${below} ORDER BY ${order} DESC, id DESC LIMIT ?`,
    ...values,
    ...(last ?? []),
    limit + 1,
  )
  return pageOf(rows, limit, (row) => `${row[order]}_${row.id}`)
}

export function pageOf(rows: Row[], limit: number, cursor: (last: Row) => string): Page<Row> {
  const shown = rows.slice(0, limit)
  const last = shown.at(-1)
  return { items: shown.map(record), nextCursor: last && rows.length > limit ? cursor(last) : null }
}

export function wholeLimit(page: PageRequest): number {
  return Math.max(1, Math.floor(page.limit) || 1)
}

function cursorParts(cursor: string): [number, string] {
  const end = cursor.indexOf('_')
  return [Number(cursor.slice(0, end)) || 0, cursor.slice(end + 1)]
}
