import { copyFileSync, existsSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import type { SyncEntity } from '@ravvel/contract/sync'
import type { DataFile } from './file'
import { Database, type Row } from './sqlite'
import { ENTITIES, isImported } from './tables'

/*
 * What can still be read of a damaged database moves into a new file beside it. The damaged one stays as it is, and an
 * empty file ending in ".damaged" says that the new one is complete and counts from now on.
 */

const mendedPath = (path: string) => `${path}.mended`
const markPath = (path: string) => `${path}.damaged`

/** Where the data of a database is by now. */
export function presentPath(path: string): string {
  return existsSync(markPath(path)) ? presentPath(mendedPath(path)) : path
}

/** Answers the path of the new file; fails when too little can be read. */
export function mend(path: string, damaged: Database, open: (path: string) => DataFile): string {
  const next = mendedPath(path)
  remove(next)
  const file = open(next)
  try {
    file.db.write(() => copyReadable(damaged, file))
    file.close()
  } catch (error) {
    file.close()
    remove(next)
    throw error
  }
  writeFileSync(markPath(path), '', { flush: true })
  return next
}

/** SQLite refuses a file that has lost its end, but reads the rest once a copy has its former length. */
export function withFormerLength<T>(path: string, read: (copy: Database) => T): T {
  const content = readFileSync(path)
  if (!content.toString('latin1', 0, 15).startsWith('SQLite format 3')) throw new Error('there is no header')
  const copy = `${path}.copy`
  remove(copy)
  writeFileSync(copy, content)
  if (existsSync(`${path}-wal`)) copyFileSync(`${path}-wal`, `${copy}-wal`)
  truncateSync(copy, Math.max(content.length, content.readUInt16BE(16) * content.readUInt32BE(28)))
  let db: Database | undefined
  try {
    db = new Database(copy)
    return read(db)
  } finally {
    db?.close()
    remove(copy)
  }
}

/**
 * Changes that wait for the service keep their stamps. All other rows lose them, and so does the place in each space of
 * the service: it then sends every row again, also those that are missing or garbled now.
 */
function copyReadable(from: Database, to: DataFile): void {
  const about = from.all<{ key: string; value: string }>('SELECT * FROM about')
  if (!about.some(({ key }) => key === 'personId')) throw new Error('nobody knows whose it is')
  for (const { key, value } of about) if (key !== 'lastSyncedAt') to.setAbout(key, value)

  const outbox = attempt(() => from.all<{ entity: string; id: string }>('SELECT entity, id FROM outbox'))
  const waiting = outbox && new Set(outbox.map(({ entity, id }) => `${entity} ${id}`))
  for (const entity of ENTITIES) {
    for (const row of readableRows(from, entity)) {
      const id = String(row.id)
      if (!isWhole(row) || to.stored(entity, id)) continue
      const waits = !waiting || waiting.has(`${entity} ${id}`)
      // Of an import, the stamp tells whether the service has it.
      to.put(entity, waits || isImported(row) ? row : { ...row, hlc: '' })
      if (!waits || !row.hlc || (isImported(row) && row.deleted_at === null)) continue
      to.db.run('INSERT INTO outbox (entity, id, hlc) VALUES (?, ?, ?)', entity, id, String(row.hlc))
    }
  }
}

/** What stands in damaged places may look like a row. */
function isWhole(row: Row): boolean {
  const texts = [row.id, row.owner_id, row.workspace_id ?? 'none']
  const numbers = [row.created_at, row.duration_ms ?? 0, row.word_count ?? 0, row.saved_ms ?? 0]
  const areTexts = texts.every((value) => value && typeof value === 'string') && typeof row.hlc === 'string'
  return areTexts && numbers.every(Number.isSafeInteger)
}

/**
 * From both ends to the damage, then by the ids, which have an index of their own. Some rows come more than once. In a
 * damaged place, SQLite may answer anything, also what stands before the place that it was asked for.
 */
function* readableRows(db: Database, entity: SyncEntity): Generator<Row> {
  const isComplete = yield* rowsFrom(db, entity, 'ASC')
  if (isComplete) return
  yield* rowsFrom(db, entity, 'DESC')

  const next = (columns: string, after: string) => {
    const row = db.get(`SELECT ${columns} FROM ${entity} WHERE id > ? ORDER BY id LIMIT 1`, after)
    if (row && !(String(row.id) > after)) throw new Error('damaged')
    return row
  }
  for (let after: string | undefined = ''; after !== undefined; ) {
    const last: string = after
    const row = attempt(() => next('*', last) ?? null)
    if (row) yield row
    const found = row === undefined ? attempt(() => next('id', last)) : row
    after = found ? String(found.id) : row === null ? undefined : furtherOn(last)
  }
}

/** Answers whether it came to the other end. */
function* rowsFrom(db: Database, entity: SyncEntity, order: 'ASC' | 'DESC'): Generator<Row, boolean> {
  const [beyond, sign] = order === 'ASC' ? ['>', 1] : ['<', -1]
  const sql = `SELECT rowid AS at, * FROM ${entity} WHERE rowid ${beyond} ? ORDER BY rowid ${order} LIMIT 1`
  for (let at = -sign * Number.MAX_SAFE_INTEGER; ; ) {
    const row = attempt(() => db.get<Row & { at: number }>(sql, at) ?? null)
    if (!row) return row === null
    if (!(sign * row.at > sign * at)) return false
    yield row
    at = row.at
  }
}

/** Ids are spread evenly, so that a small step leaves few neighbours of a damaged place out. */
function furtherOn(id: string): string | undefined {
  const step = id === '' ? 0 : Number.parseInt(id.slice(0, 3), 16) + 1
  return step < 0x1000 ? step.toString(16).padStart(3, '0') : undefined
}

function attempt<T>(work: () => T): T | undefined {
  try {
    return work()
  } catch {
    return undefined
  }
}

function remove(path: string): void {
  for (const ending of ['', '-wal', '-shm']) rmSync(path + ending, { force: true })
}
