import { type NoteVisibility, SyncEntity, type SyncRow } from '@ravvel/contract/sync'
import { withoutDeleted } from '@ravvel/database/tables'
import type { Area, Service } from '../service'

/**
 * Every synced row, in the order of its last change. Its space is the workspace that it belongs to, or for a
 * setting its owner.
 */
export const rows: Area = ({ migrate }) => {
  migrate('sync', [
    `CREATE TABLE sync_row (
      entity TEXT NOT NULL,
      id TEXT NOT NULL,
      owner_id TEXT NOT NULL,
      space TEXT NOT NULL,
      seq INTEGER NOT NULL,
      hlc TEXT NOT NULL,
      visibility TEXT NOT NULL,
      shared_with TEXT,
      -- When the service heard of the deletion.
      deleted_at INTEGER,
      row TEXT NOT NULL,
      PRIMARY KEY (entity, id)
    );
    CREATE INDEX sync_row_order ON sync_row (space, seq);
    CREATE INDEX sync_row_deleted ON sync_row (space, deleted_at, seq) WHERE deleted_at IS NOT NULL;
    -- Rows that somebody saw in a space and may no longer see.
    CREATE TABLE sync_gone (
      space TEXT NOT NULL,
      entity TEXT NOT NULL,
      id TEXT NOT NULL,
      owner_id TEXT NOT NULL,
      hlc TEXT NOT NULL,
      seq INTEGER NOT NULL,
      at INTEGER NOT NULL,
      PRIMARY KEY (space, entity, id)
    );
    CREATE TABLE sync_order (last_seq INTEGER NOT NULL);
    INSERT INTO sync_order VALUES (0);
    -- The latest deletion in each space that is forgotten by now.
    CREATE TABLE sync_forgotten (space TEXT PRIMARY KEY, seq INTEGER NOT NULL);`,
    `-- Who saw them: of a private row, its owner alone.
    ALTER TABLE sync_gone ADD COLUMN visibility TEXT NOT NULL DEFAULT 'shared';`,
    `-- What was deleted kept its text.
    UPDATE sync_row SET row = json_set(row, '$.text', '-') WHERE entity = 'word' AND deleted_at IS NOT NULL;
    UPDATE sync_row SET row = json_set(row, '$.phrase', '-', '$.expansion', '-')
      WHERE entity = 'snippet' AND deleted_at IS NOT NULL;
    UPDATE sync_row SET row = json_set(row, '$.name', '-') WHERE entity = 'folder' AND deleted_at IS NOT NULL;
    UPDATE sync_row SET row = json_remove(row, '$.original_title', '$.favicon_url', '$.email')
      WHERE entity = 'listen_item' AND deleted_at IS NOT NULL;`,
  ])
}

export interface Held {
  entity: SyncEntity
  id: string
  owner_id: string
  space: string
  seq: number
  hlc: string
  visibility: NoteVisibility
  /** The ids of the people, as JSON. */
  shared_with: string | null
  deleted_at: number | null
  row: string
}

export const held = ({ db }: Service, entity: SyncEntity, id: string): Held | undefined =>
  db.get<Held>('SELECT * FROM sync_row WHERE entity = ? AND id = ?', entity, id)

export const lastSeq = ({ db }: Service): number =>
  db.get<{ last_seq: number }>('SELECT last_seq FROM sync_order')!.last_seq

/** The columns as they travel; those that every row has are known to be there. */
export type Columns = Record<string, unknown> & {
  id: string
  owner_id: string
  hlc: string
  deleted_at: number | null
}

/** Keeps a row as its latest change left it, and remembers whoever loses sight of it. */
export function keep(service: Service, entity: SyncEntity, space: string, columns: Columns): Held {
  const { db, now } = service
  const { id, owner_id, hlc, deleted_at, shared_with } = columns
  const before = held(service, entity, id)
  const next: Held = {
    entity,
    id,
    owner_id,
    space,
    seq: lastSeq(service) + 1,
    hlc,
    visibility: (columns.visibility as Held['visibility']) ?? 'private',
    shared_with: shared_with ? JSON.stringify(shared_with) : null,
    deleted_at: deleted_at === null ? null : now(),
    row: JSON.stringify(
      withoutDeleted(entity, entity === 'setting' ? columns : { ...columns, workspace_id: space }),
    ),
  }
  db.write(() => {
    db.run('UPDATE sync_order SET last_seq = ?', next.seq)
    if (before && audience(before) !== audience(next)) {
      const { space, owner_id, hlc, visibility } = before
      db.run(
        // Whoever saw it before it was private may not have heard yet.
        `INSERT INTO sync_gone VALUES (?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET
         hlc = excluded.hlc, seq = excluded.seq, at = excluded.at,
         visibility = iif(visibility = 'private', excluded.visibility, visibility)`,
        space,
        entity,
        id,
        owner_id,
        hlc,
        next.seq,
        now(),
        visibility,
      )
    }
    const values = HELD.map((name) => next[name])
    db.run(`INSERT OR REPLACE INTO sync_row (${HELD}) VALUES (${HELD.map(() => '?')})`, ...values)
  })
  return next
}

const HELD = [
  'entity',
  'id',
  'owner_id',
  'space',
  'seq',
  'hlc',
  'visibility',
  'shared_with',
  'deleted_at',
  'row',
] as const satisfies (keyof Held)[]

const audience = ({ space, visibility, shared_with }: Pick<Held, 'space' | 'visibility' | 'shared_with'>) =>
  `${space} ${visibility} ${shared_with}`

/** The people whose devices want to hear that a row changed. */
export function whoSees(
  { db }: Service,
  { owner_id, space, visibility }: Omit<Held, 'seq' | 'deleted_at'>,
): string[] {
  if (visibility === 'private') return [owner_id]
  const members = db.all<{ id: string }>('SELECT person_id AS id FROM member WHERE workspace_id = ?', space)
  return members.map(({ id }) => id)
}

/** Whether the person ?1 may see a row. */
const VISIBLE = `(owner_id = ?1 OR visibility = 'shared' OR visibility = 'people' AND instr(shared_with, ?1))
  AND (space = ?1 OR space IN (SELECT workspace_id FROM member WHERE person_id = ?1))`

export function mayRead(
  { db }: Service,
  personId: string,
  { entity, id }: Pick<Held, 'entity' | 'id'>,
): boolean {
  const sql = `SELECT 1 FROM sync_row WHERE entity = ?2 AND id = ?3 AND ${VISIBLE}`
  return db.get(sql, personId, entity, id) !== undefined
}

/** Everything of one kind that a person may see in a space. */
export const seenIn = ({ db }: Service, space: string, personId: string, entity: SyncEntity): Held[] =>
  db.all<Held>(
    `SELECT * FROM sync_row WHERE space = ?2 AND entity = ?3 AND deleted_at IS NULL AND ${VISIBLE}`,
    personId,
    space,
    entity,
  )

interface Slice {
  space: string
  personId: string
  limit: number
}

/** What one answer brings of a space: a note may have many megabytes, and everybody in a team fetches it. */
const BYTES_AT_ONCE = 4_000_000

interface Portion {
  changes: SyncRow[]
  more: boolean
}

/** The rows of a space that a person may see, changed after a point, oldest change first. */
export const changesAfter = (service: Service, slice: Slice, seq: number): Portion =>
  portion(
    service,
    slice,
    seq,
    `SELECT ${HEAD}, octet_length(row) AS size FROM sync_row WHERE space = ?2 AND seq > ?3 AND ${VISIBLE}
     UNION ALL
     SELECT ${HEAD}, NULL FROM sync_gone WHERE space = ?2 AND seq > ?3 AND (visibility <> 'private' OR owner_id = ?1) AND NOT EXISTS (
       SELECT 1 FROM sync_row WHERE entity = sync_gone.entity AND id = sync_gone.id AND ${VISIBLE}
     ) ORDER BY seq LIMIT ?4`,
  )

/** The same rows below a point, newest change first. */
export const changesBefore = (service: Service, slice: Slice, seq: number): Portion =>
  portion(
    service,
    slice,
    seq,
    `SELECT ${HEAD}, octet_length(row) AS size FROM sync_row WHERE space = ?2 AND seq < ?3 AND ${VISIBLE}
     ORDER BY seq DESC LIMIT ?4`,
  )

const HEAD = 'seq, entity, id, owner_id AS ownerId, hlc'

/** Rows that a person may no longer see have no size. */
type Head = Pick<SyncRow, 'seq' | 'entity' | 'id' | 'ownerId' | 'hlc'> & { size: number | null }

/** Reads the rows whose heads a query finds, as many as one answer takes, and at least one. */
function portion(service: Service, { space, personId, limit }: Slice, seq: number, sql: string): Portion {
  const heads = service.db.all<Head>(sql, personId, space, seq, limit + 1)
  let bytes = 0
  const fitting = heads.slice(0, limit).filter(({ size }, index) => {
    bytes += size ?? 0
    return index === 0 || bytes <= BYTES_AT_ONCE
  })
  const changes = fitting.map(({ size, ...head }) =>
    size === null
      ? { ...head, workspaceId: space, deleted: false, gone: true, row: null }
      : onWire(held(service, head.entity, head.id)!),
  )
  return { changes, more: changes.length < heads.length }
}

export function onWire({ seq, entity, id, space, owner_id, hlc, deleted_at, row }: Held): SyncRow {
  const workspaceId = entity === 'setting' ? null : space
  return {
    seq,
    entity,
    id,
    workspaceId,
    ownerId: owner_id,
    hlc,
    deleted: deleted_at !== null,
    row: JSON.parse(row),
  }
}

const TOMBSTONES_MS = 90 * 24 * 60 * 60_000

/** Forgets old deletions. A device that missed them reads the space anew. */
export function forgetDeletions({ db, now }: Service, space: string): void {
  const due = now() - TOMBSTONES_MS
  const old = db.get<{ seq: number | null }>(
    `SELECT max(seq) AS seq FROM (
       SELECT seq FROM sync_row WHERE space = ?1 AND deleted_at < ?2
       UNION ALL SELECT seq FROM sync_gone WHERE space = ?1 AND at < ?2)`,
    space,
    due,
  )?.seq
  if (!old) return
  db.write(() => {
    db.run('DELETE FROM sync_row WHERE space = ? AND deleted_at < ?', space, due)
    db.run('DELETE FROM sync_gone WHERE space = ? AND at < ?', space, due)
    db.run('INSERT OR REPLACE INTO sync_forgotten VALUES (?, ?)', space, old)
  })
}

export const forgottenSeq = ({ db }: Service, space: string): number =>
  db.get<{ seq: number }>('SELECT seq FROM sync_forgotten WHERE space = ?', space)?.seq ?? 0

export function forgetSpace({ db }: Service, space: string): void {
  for (const table of ['sync_row', 'sync_gone', 'sync_forgotten'])
    db.run(`DELETE FROM ${table} WHERE space = ?`, space)
}

/** A person's rows by table, without the deleted ones. */
export function rowsOwnedBy({ db }: Service, personId: string): Partial<Record<SyncEntity, unknown[]>> {
  const found = db.all<Held>(
    'SELECT * FROM sync_row WHERE owner_id = ? AND deleted_at IS NULL ORDER BY entity, seq',
    personId,
  )
  return Object.fromEntries(
    SyncEntity.options.map((entity) => [
      entity,
      found.filter((it) => it.entity === entity).map(({ row }) => JSON.parse(row)),
    ]),
  )
}
