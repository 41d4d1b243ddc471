import { MADE_FROM, SYNC_ROWS, type SyncEntity } from '@ravvel/contract/sync'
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

/** A row that has travelled as this file keeps it; undefined when it breaks the rules of its table. */
export function accepted(entity: SyncEntity, row: Row): Row | undefined {
  const checked = SYNC_ROWS[entity].safeParse(row)
  if (!checked.success) return undefined
  const { audio_path, [MADE_FROM]: _, ...others } = checked.data as Row
  const known = WIRE_COLUMNS[entity].map(([name, type]) => {
    const value = others[name]
    delete others[name]
    return [name, type === 'json' && value ? JSON.stringify(value) : value]
  })
  return { ...Object.fromEntries(known), [OTHER_COLUMNS]: JSON.stringify(others) }
}
