import { MADE_FROM, SYNC_ROWS, type SyncEntity } from '@ravvel/contract/sync'
import { time } from '@ravvel/contract/values'
import type { Row } from './sqlite'
import { type ColumnType, ENTITIES, OTHER_COLUMNS, ROW_COLUMNS, TABLES } from './tables'

const WIRE_COLUMNS = Object.fromEntries(
  ENTITIES.map((entity) => [entity, Object.entries({ ...ROW_COLUMNS, ...TABLES[entity].synced })]),
) as Record<SyncEntity, [name: string, type: ColumnType][]>

/** A row of this file as it travels. */
export function outgoing(entity: SyncEntity, row: Row): Row {
  const columns = WIRE_COLUMNS[entity].map(([name, type]) => [
    name,
    type === 'json' && row[name] ? JSON.parse(String(row[name])) : row[name],
  ])
  return { ...JSON.parse(String(row[OTHER_COLUMNS] ?? '{}')), ...Object.fromEntries(columns) }
}

/** What a column may hold, besides nothing at all: older applications leave some out. */
const HOLDS: Record<ColumnType, (value: unknown) => boolean> = {
  text: (value) => typeof value === 'string',
  integer: (value) => time.safeParse(value).success,
  json: (value) => typeof value === 'object',
}

/** Records within records, so many that not every computer could write them down again, are no column. */
const DEEPEST = 100

const isShallow = (value: unknown, levels = DEEPEST): boolean =>
  typeof value !== 'object' ||
  value === null ||
  (levels > 0 && Object.values(value).every((inner) => isShallow(inner, levels - 1)))

/** Notes that earlier versions imported may have begun at a time that no calendar has: it counts as none. */
const impossibleTimes = (row: Row): Row =>
  Object.fromEntries(
    ['started_at', 'ended_at']
      .filter((name) => typeof row[name] === 'number' && !HOLDS.integer(row[name]))
      .map((name) => [name, null]),
  )

/** A row that came from another computer; undefined when it breaks the rules of its table. */
export function checkedRow(entity: SyncEntity, travelled: Row) {
  const row = { ...travelled, ...impossibleTimes(travelled) }
  const { data } = SYNC_ROWS[entity].safeParse(row)
  const isSound = WIRE_COLUMNS[entity].every(([name, type]) => row[name] == null || HOLDS[type](row[name]))
  return isSound && isShallow(row) ? data : undefined
}

/** A row that has travelled as this file keeps it; undefined when it breaks the rules of its table. */
export function accepted(entity: SyncEntity, row: Row): Row | undefined {
  const checked = checkedRow(entity, row)
  if (!checked) return undefined
  const { audio_path, [MADE_FROM]: _, ...others } = checked as Row
  const known = WIRE_COLUMNS[entity].map(([name, type]) => {
    const value = others[name]
    delete others[name]
    return [name, type === 'json' && value ? JSON.stringify(value) : value]
  })
  return { ...Object.fromEntries(known), [OTHER_COLUMNS]: JSON.stringify(others) }
}
