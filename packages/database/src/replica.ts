import {
  MADE_FROM,
  madeFrom,
  PERSON_SPACE,
  type PullSpace,
  type PushResult,
  type SyncChange,
  type SyncEntity,
  type SyncRow,
} from '@ravvel/contract/sync'
import type { DataFile } from './file'
import { mergeRows, saysTheSame } from './merging'
import { refuse } from './refusal'
import type { Row, Value } from './sqlite'
import { ENTITIES, IS_IMPORTED, TABLES } from './tables'
import { accepted, outgoing } from './wire'

/** The service takes at most this many changes at once, and bodies of a few megabytes. */
const CHANGES_AT_ONCE = 500
const CHARACTERS_AT_ONCE = 2_000_000

const EARLIEST_STAMP = '000000000000-0000-'

interface Account {
  personId: string
  workspaceId: string
}

interface Waiting {
  entity: SyncEntity
  id: string
  hlc: string
}

interface SpaceRow {
  id: string
  cursor: number
  backfill_before: number | null
  /** The space is read anew; rows that don't come again go. */
  renewing: number
}

const droppedKey = (space: string) => `drops dictations of ${space}`

/** The dictations that a first sync of the space has yet to bring are deleted as they come. */
export function dropComing(file: DataFile, space: string): void {
  const known = file.db.get<SpaceRow>('SELECT * FROM space WHERE id = ?', space)
  if (file.about('account') && (!known || known.backfill_before)) file.setAbout(droppedKey(space), '1')
}

/** One database file as a copy of what the service holds: what waits to be sent, and what arrives. */
export class Replica {
  /** Moves whenever the service changed rows here. */
  changes = 0

  /** Whether something went from here that still stands in the log beside the file. */
  private isInLog = false

  constructor(private readonly file: DataFile) {}

  /** Makes what was deleted elsewhere unreadable here, too. */
  emptyLog(): void {
    if (!this.isInLog) return
    this.isInLog = false
    this.file.clearIndex()
    this.db.emptyLog()
  }

  /** Changes that the service won't read wait for the next run, or for a further change of their row. */
  private readonly aside = new Set<string>()

  /** Rows that came home under another id: a third one would help them no more. */
  private readonly renamed = new Set<string>()

  private get db() {
    return this.file.db
  }

  /** Gives the rows of a file that nobody signed in to the account's ids. */
  claim({ personId, workspaceId }: Account): void {
    const owner = this.file.about('account')
    if (owner && owner !== personId) refuse('conflict', 'this database belongs to another person')
    const before = this.file.identity()
    this.db.write(() => {
      for (const table of [...ENTITIES, 'dictation_sums']) {
        if (before.personId !== personId) {
          this.db.run(`UPDATE ${table} SET owner_id = ? WHERE owner_id = ?`, personId, before.personId)
        }
        if (before.workspaceId !== workspaceId) {
          this.db.run(
            `UPDATE ${table} SET workspace_id = ? WHERE workspace_id = ?`,
            workspaceId,
            before.workspaceId,
          )
        }
      }
      if (before.personId !== personId) this.putLast(['style', 'setting'])
      this.file.setAbout('personId', personId)
      this.file.setAbout('workspaceId', workspaceId)
      this.file.setAbout('account', personId)
    })
  }

  /** What was chosen before sign-in counts only where the account has no choice of its own. */
  private putLast(entities: SyncEntity[]): void {
    const earliest = EARLIEST_STAMP + this.file.identity().deviceId
    for (const entity of entities) {
      this.db.run(`UPDATE ${entity} SET hlc = ?`, earliest)
      this.db.run('UPDATE outbox SET hlc = ? WHERE entity = ?', earliest, entity)
    }
  }

  get pending(): number {
    return this.db.get<{ changes: number }>('SELECT count(*) AS changes FROM outbox')?.changes ?? 0
  }

  /** The oldest changes that wait, as many as one request takes. They count as sent from here on. */
  waiting(): SyncChange[] {
    const changes: SyncChange[] = []
    let characters = 0
    for (const { entity, id, hlc, version } of this.db.all<Waiting & { version: string | null }>(
      `SELECT entity, id, hlc, CASE WHEN origin IS NOT NULL THEN coalesce(origin ->> 'hlc', '') END AS version
       FROM outbox ORDER BY rowid LIMIT ?`,
      CHANGES_AT_ONCE + this.aside.size,
    )) {
      if (this.aside.has(hlc)) continue
      const row = this.file.stored(entity, id)
      if (!row) continue
      characters += Object.values(row).reduce((sum: number, value) => sum + String(value).length, 0)
      const isFull = characters > CHARACTERS_AT_ONCE || changes.length === CHANGES_AT_ONCE
      if (isFull && changes.length > 0) break
      changes.push({
        entity,
        id,
        workspaceId: row.workspace_id as string | null,
        op: row.deleted_at === null ? 'upsert' : 'delete',
        hlc,
        row: { ...outgoing(entity, row), ...(version !== null && madeFrom(hlc, version)) },
      })
    }
    this.noteSent(changes)
    return changes
  }

  private noteSent(changes: SyncChange[]): void {
    const sql = `UPDATE outbox SET sent = sent || ' ' || hlc
      WHERE entity = ? AND id = ? AND hlc = ? AND instr(sent, hlc) = 0`
    try {
      this.db.write(() => {
        for (const { entity, id, hlc } of changes) this.db.run(sql, entity, id, hlc)
      })
    } catch {
      // On a full disk, it matters more that the words get out. At worst, a paragraph comes back beside its later form.
    }
  }

  setAside({ hlc }: SyncChange): 1 {
    this.aside.add(hlc)
    return 1
  }

  /** Takes note of what became of the changes; answers how many no longer wait. */
  settle(sent: SyncChange[], results: PushResult[], serviceTime: number): number {
    const changes = new Map(sent.map((change) => [`${change.entity} ${change.id}`, change]))
    return this.db.write(() => {
      let settled = 0
      for (const result of results) {
        const change = changes.get(`${result.entity} ${result.id}`)
        if (!change) continue
        if (result.reason === 'clock_ahead') {
          this.file.clock.correct(serviceTime)
          this.stampAgain(change, result.current?.hlc)
          continue
        }
        const { status, current } = result
        if (status === 'stale' && current && this.originOf(change)) {
          // What is merged is sent again, and counts as a step forward: the other side's can't come a second time.
          if (this.receive(current)) settled += 1
          continue
        }
        settled += 1
        // A change made in the meantime has a later stamp and keeps waiting.
        this.db.run(
          'DELETE FROM outbox WHERE entity = ? AND id = ? AND hlc = ?',
          change.entity,
          change.id,
          change.hlc,
        )
        if (status === 'rejected') this.giveWay(change, result)
        else if (current) this.receive(current)
        else this.setOrigin(change, change.row)
      }
      return settled
    })
  }

  cursors(): { cursors: Record<string, number>; backfill?: Record<string, number> } {
    const spaces = this.db.all<SpaceRow>('SELECT * FROM space')
    const unfinished = spaces.filter((space) => space.backfill_before)
    return {
      cursors: Object.fromEntries(spaces.map(({ id, cursor }) => [id, cursor])),
      ...(unfinished.length > 0 && {
        backfill: Object.fromEntries(unfinished.map(({ id, backfill_before }) => [id, backfill_before!])),
      }),
    }
  }

  /** Takes rows over; a row that was changed here later stays as it is. */
  receiveAll(rows: SyncRow[]): void {
    this.db.write(() => {
      for (const row of rows) this.receive(row)
    })
  }

  /** Notes how far a space has been read, once its rows are here. Answers whether more of it waits. */
  advance({ space, cursor, more, reset, backfillBefore }: PullSpace): boolean {
    return this.db.write(() => {
      const known = this.db.get<SpaceRow>('SELECT * FROM space WHERE id = ?', space)
      if (reset) {
        this.forgetStamps(space)
        this.db.run('INSERT OR REPLACE INTO space VALUES (?, 0, NULL, 1)', space)
        return true
      }
      const before = backfillBefore === undefined ? (known?.backfill_before ?? null) : backfillBefore
      const waits = more || Boolean(before)
      if (known?.renewing && !waits) this.dropUnstamped(space)
      if (!before) this.db.run('DELETE FROM about WHERE key = ?', droppedKey(space))
      this.db.run(
        'INSERT OR REPLACE INTO space VALUES (?, ?, ?, ?)',
        space,
        cursor,
        before,
        Boolean(known?.renewing && waits),
      )
      return waits
    })
  }

  /** The person no longer belongs to this workspace. */
  leave(workspaceId: string): void {
    this.db.write(() => {
      // Only this file has what was imported. Home's figures follow a row whose time is set, even to the same.
      this.db.run(
        `UPDATE dictation SET workspace_id = ?, created_at = created_at WHERE workspace_id = ? AND ${IS_IMPORTED}`,
        this.file.identity().workspaceId,
        workspaceId,
      )
      for (const entity of ENTITIES) {
        const unsent = this.db.all<Row>(
          `SELECT ${entity}.* FROM ${entity} JOIN outbox ON outbox.entity = ? AND outbox.id = ${entity}.id
           WHERE workspace_id = ?`,
          entity,
          workspaceId,
        )
        for (const row of unsent) {
          const id = String(row.id)
          const origin = this.originOf({ entity, id })
          this.drop(entity, id)
          this.bringHome(entity, row, origin !== undefined && !origin.hlc)
        }
        this.erase(entity, 'workspace_id = ?', workspaceId)
      }
      this.db.run('DELETE FROM space WHERE id = ?', workspaceId)
    })
  }

  /** Takes a row over, or merges it with what was changed here; answers whether it was news. */
  private receive(incoming: SyncRow): boolean {
    const { entity, id, hlc } = incoming
    const present = this.file.stored(entity, id)
    if (incoming.gone) {
      const isUnsent = this.db.get('SELECT 1 FROM outbox WHERE entity = ? AND id = ?', entity, id)
      this.drop(entity, id)
      if (present && isUnsent) this.bringHome(entity, present, false)
      return true
    }
    const origin = present && this.originOf(incoming)
    if (origin) return this.receiveBesideChange(incoming, present, origin)
    if (present && String(present.hlc) >= hlc) return false
    const row = incoming.row ? accepted(entity, incoming.row) : present && { deleted_at: this.file.now() }
    if (row) this.takeOver(incoming, { ...present, ...row })
    return Boolean(row)
  }

  private takeOver(incoming: SyncRow, row: Row): void {
    const { entity, id, hlc } = incoming
    this.file.clock.observe(hlc)
    this.db.run('DELETE FROM outbox WHERE entity = ? AND id = ?', entity, id)
    const next = this.file.put(entity, { ...row, id, hlc, owner_id: incoming.ownerId })
    this.changes += 1
    this.mergeTwins(entity, next)
    if (next.deleted_at !== null) this.isInLog = true
    else if (entity === 'dictation' && this.isDropped(incoming)) this.remove(entity, id)
  }

  /** The row was changed here, too, and the service doesn't know of it. */
  private receiveBesideChange(incoming: SyncRow, present: Row, origin: Row): boolean {
    const { entity, id, hlc, deleted } = incoming
    if (hlc === origin.hlc) return false
    const theirs = incoming.row ? accepted(entity, incoming.row) : { deleted_at: this.file.now() }
    if (!theirs || hlc === present.hlc) {
      // Nobody here can read the service's row; or it is this very change, and the answer to it was lost.
      this.db.run('DELETE FROM outbox WHERE entity = ? AND id = ?', entity, id)
      return true
    }
    const isLater = hlc > String(present.hlc)
    if (deleted && isLater) {
      this.takeOver(incoming, { ...present, ...theirs })
      return true
    }
    // The service has an earlier form of this change, or a deletion that this change takes back.
    if (this.wasSent(incoming) || deleted) {
      this.setOrigin(incoming, incoming.row ?? { hlc })
      return true
    }
    const merged = mergeRows(entity, origin, outgoing(entity, present), outgoing(entity, theirs))
    if (saysTheSame(merged, outgoing(entity, theirs))) {
      this.takeOver(incoming, { ...present, ...theirs })
      return true
    }
    // Whatever somebody did since the later of the two changes is newer than both.
    const stamp = this.file.clock.after(isLater ? hlc : String(present.hlc))
    const next = this.file.put(entity, { ...present, ...accepted(entity, merged), hlc: stamp })
    this.db.run('UPDATE outbox SET hlc = ? WHERE entity = ? AND id = ?', stamp, entity, id)
    this.setOrigin(incoming, incoming.row!)
    this.changes += 1
    this.mergeTwins(entity, next)
    this.file.onLocalChange()
    return true
  }

  /** What the service had before the row was changed here; undefined when nobody knows. */
  private originOf({ entity, id }: Pick<SyncRow, 'entity' | 'id'>): Row | undefined {
    const waiting = this.db.get<{ origin: string | null }>(
      'SELECT origin FROM outbox WHERE entity = ? AND id = ?',
      entity,
      id,
    )
    return waiting?.origin ? JSON.parse(waiting.origin) : undefined
  }

  private wasSent({ entity, id, hlc }: SyncRow): boolean {
    const sql = 'SELECT 1 FROM outbox WHERE entity = ? AND id = ? AND instr(sent, ?)'
    return this.db.get(sql, entity, id, hlc) !== undefined
  }

  /** Of a change that still waits. */
  private setOrigin({ entity, id }: Pick<SyncRow, 'entity' | 'id'>, row: Row): void {
    const origin = JSON.stringify(row)
    this.db.run(
      "UPDATE outbox SET origin = ?, sent = '' WHERE entity = ? AND id = ? AND origin IS NOT NULL",
      origin,
      entity,
      id,
    )
  }

  /** Only the rows that were there when the first sync began are older than what the person has deleted. */
  private isDropped({ workspaceId, seq }: SyncRow): boolean {
    if (!workspaceId || !this.file.about(droppedKey(workspaceId))) return false
    const known = this.db.get<SpaceRow>('SELECT * FROM space WHERE id = ?', workspaceId)
    return seq < (known?.backfill_before ?? Number.POSITIVE_INFINITY)
  }

  /** The service didn't take a change: what it holds counts, but the person's own words are kept. */
  private giveWay(change: SyncChange, { reason, current }: PushResult): void {
    const { entity, id } = change
    const row = this.file.stored(entity, id)
    if (!row) return
    const { personId, workspaceId } = this.file.identity()
    const isOwn = row.owner_id === personId
    // A row of the person's own that breaks a rule of the service stays on this device alone.
    if (isOwn && !current && (reason === 'invalid' || this.renamed.has(id))) return
    this.drop(entity, id)
    if (current) this.receive(current)
    // In their own workspace, only the id can be the reason: a row that they left behind in a team has it.
    else if (row.workspace_id !== workspaceId) this.bringHome(entity, row, isNewRow(change))
    else if (reason === 'not_member') this.bringHome(entity, row, false)
  }

  /**
   * Keeps what the person wrote for a workspace that doesn't take it any more, in their own one. Whoever is still at
   * work on it looks for its id, which a row that the service may have in the other workspace can't keep.
   */
  private bringHome(entity: SyncEntity, row: Row, isNew: boolean): void {
    const { personId, workspaceId } = this.file.identity()
    if (row.owner_id !== personId || row.deleted_at !== null) return
    const { id, ...values } = row
    const keepsId = isNew && (row.visibility ?? 'private') === 'private'
    const visibility = 'visibility' in row ? { visibility: 'private' } : {}
    const isFiled = this.file.find('folder', String(row.folder_id))?.workspace_id === workspaceId
    const outOfFolder = row.folder_id && !isFiled ? { folder_id: null } : {}
    const { id: given } = this.file.add(
      entity,
      { ownerId: personId, workspaceId },
      { ...values, ...visibility, ...outOfFolder, workspace_id: workspaceId },
      keepsId ? String(id) : undefined,
    )
    if (!keepsId) this.renamed.add(String(given))
  }

  private drop(entity: SyncEntity, id: string): void {
    this.db.run('DELETE FROM outbox WHERE entity = ? AND id = ?', entity, id)
    this.erase(entity, 'id = ?', id)
  }

  /** The service's row may come from another clock that runs ahead, and the change is later than that all the same. */
  private stampAgain({ entity, id }: SyncChange, present?: string): void {
    const hlc = this.file.clock.next(present)
    this.db.run(`UPDATE ${entity} SET hlc = ? WHERE id = ?`, hlc, id)
    this.db.run('UPDATE outbox SET hlc = ? WHERE entity = ? AND id = ?', hlc, entity, id)
  }

  /** The same thing written on two devices is one: every device keeps the later row and deletes the other. */
  private mergeTwins(entity: SyncEntity, row: Row): void {
    const { twins } = TABLES[entity]
    if (!twins || row.deleted_at !== null || row.owner_id !== this.file.identity().personId) return
    const same = ['owner_id', 'workspace_id', ...twins]
    const rows = this.db.all<{ id: string; hlc: string }>(
      `SELECT id, hlc FROM ${entity} WHERE deleted_at IS NULL AND ${same.map((name) => `${name} IS ?`).join(' AND ')}
       ORDER BY hlc DESC`,
      ...same.map((name) => row[name] as Value),
    )
    for (const { id } of rows.slice(1)) this.remove(entity, id)
  }

  private remove(entity: SyncEntity, id: string): void {
    this.file.remove(entity, id)
    this.isInLog = true
  }

  private forgetStamps(space: string): void {
    for (const entity of ENTITIES) {
      this.db.run(
        `UPDATE ${entity} SET hlc = '' WHERE ${inSpace(space)} ${withoutImports(entity)}
         AND NOT EXISTS (SELECT 1 FROM outbox WHERE outbox.entity = ? AND outbox.id = ${entity}.id)`,
        ...spaceValue(space),
        entity,
      )
    }
  }

  /** Deleted dictations stay: the service has forgotten them, but not the time that they saved. */
  private dropUnstamped(space: string): void {
    for (const entity of ENTITIES) {
      const kept = entity === 'dictation' ? 'AND deleted_at IS NULL' : ''
      this.erase(
        entity,
        `hlc = '' AND ${inSpace(space)} ${kept} ${withoutImports(entity)}`,
        ...spaceValue(space),
      )
    }
  }

  private erase(entity: SyncEntity, which: string, ...values: string[]): void {
    const erased = this.db.run(`DELETE FROM ${entity} WHERE ${which}`, ...values)
    this.changes += erased
    if (erased > 0) this.isInLog = true
  }
}

/** Imports are only here, or have a stamp that tells that an earlier version has sent them. */
const withoutImports = (entity: SyncEntity): string =>
  entity === 'dictation' ? `AND NOT ifnull(${IS_IMPORTED}, false)` : ''

/** Whether the service has never confirmed a row. */
const isNewRow = ({ row }: SyncChange): boolean =>
  (row[MADE_FROM] as { version?: unknown } | undefined)?.version === ''

function inSpace(space: string): string {
  return space === PERSON_SPACE ? 'workspace_id IS NULL' : 'workspace_id = ?'
}

function spaceValue(space: string): string[] {
  return space === PERSON_SPACE ? [] : [space]
}
