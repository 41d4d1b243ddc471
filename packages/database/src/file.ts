import { randomUUID } from 'node:crypto'
import type { CoreIdentity, Scope } from '@ravvel/contract/core-module'
import type { SyncEntity } from '@ravvel/contract/sync'
import { Clock } from './clock'
import { DERIVED } from './derived'
import { mend, presentPath, withFormerLength } from './mending'
import { refuse } from './refusal'
import { PLACES_PER_MS, prepareSchema } from './schema'
import { Database, isDamage, type Row, type Value } from './sqlite'
import { columnsOf, ENTITIES, isImported, withoutDeleted } from './tables'
import { outgoing } from './wire'

/** One database file: its owner, its rows, and the changes that wait for the service. */
export class DataFile {
  readonly db: Database
  readonly clock: Clock
  private path: string
  /** Called after every write that the service should hear of. */
  onLocalChange = () => {}

  constructor(
    path: string,
    readonly now: () => number = Date.now,
  ) {
    this.path = presentPath(path)
    this.db = this.open()
    this.db.onDamage = () => this.mend(this.db)
    // Not by the device's id: a copy of this file on another computer has the same, and might make the same stamps.
    this.clock = new Clock(randomUUID(), now)
  }

  identity(): CoreIdentity {
    return {
      personId: this.about('personId') ?? '',
      workspaceId: this.about('workspaceId') ?? '',
      deviceId: this.about('deviceId') ?? '',
    }
  }

  about(key: string): string | undefined {
    return this.db.get<{ value: string }>('SELECT value FROM about WHERE key = ?', key)?.value
  }

  setAbout(key: string, value: string): void {
    this.db.run('INSERT OR REPLACE INTO about VALUES (?, ?)', key, value)
  }

  /** The row, unless it is unknown or deleted. */
  find(entity: SyncEntity, id: string): Row | undefined {
    const row = this.stored(entity, id)
    return row?.deleted_at === null ? row : undefined
  }

  get(entity: SyncEntity, id: string): Row {
    return this.find(entity, id) ?? refuse('not found', `no ${entity.replace('_', ' ')} with this id`)
  }

  add(entity: SyncEntity, scope: Scope, values: Row, id: string = randomUUID()): Row {
    return this.change(() => {
      if (this.find(entity, id)) refuse('conflict', `this ${entity} exists`)
      const now = this.now()
      return this.save(entity, {
        id,
        owner_id: scope.ownerId,
        workspace_id: scope.workspaceId,
        created_at: now,
        updated_at: now,
        deleted_at: null,
        ...values,
      })
    })
  }

  /** `quiet`: the service hears of it when something else asks for a sync. */
  update(entity: SyncEntity, id: string, values: Row, { quiet = false } = {}): Row {
    const work = () => this.save(entity, { ...this.get(entity, id), updated_at: this.now(), ...values })
    return quiet ? this.db.write(work) : this.change(work)
  }

  remove(entity: SyncEntity, id: string): void {
    this.change(() => {
      const now = this.now()
      this.save(entity, { ...this.get(entity, id), audio_path: '', updated_at: now, deleted_at: now })
    })
    this.db.emptyLog()
  }

  /** Writes a row as it stands, whoever made it. */
  put(entity: SyncEntity, given: Row): Row {
    const row = withoutDeleted(entity, given)
    const full: Row = { ...row, ...DERIVED[entity]?.(row) }
    const id = String(row.id)
    const columns = [...COLUMNS[entity]]
    const values = columns.map((column) => full[column] as Value)
    if (this.stored(entity, id)) {
      this.db.run(
        `UPDATE ${entity} SET ${columns.map((name) => `${name} = ?`).join(', ')} WHERE id = ?`,
        ...values,
        id,
      )
      return this.stored(entity, id)!
    }
    if (entity === 'dictation') {
      columns.push('place')
      values.push(this.freePlace(Number(row.created_at)))
    }
    this.db.run(
      `INSERT INTO ${entity} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
      ...values,
    )
    return this.stored(entity, id)!
  }

  /**
   * The index of texts keeps the letters of deleted ones until it is made anew, which takes no time once no other is
   * left. Where that can't be written, the deletion itself has been done.
   */
  clearIndex(): void {
    try {
      if (this.db.get('SELECT 1 FROM dictation WHERE deleted_at IS NULL LIMIT 1')) return
      this.db.run("INSERT INTO dictation_search (dictation_search) VALUES ('rebuild')")
    } catch {}
  }

  close(): void {
    this.db.close()
  }

  /** The row as it stands, a deleted one too. */
  stored(entity: SyncEntity, id: string): Row | undefined {
    return this.db.get(`SELECT * FROM ${entity} WHERE id = ?`, id)
  }

  private change<T>(work: () => T): T {
    const answer = this.db.write(work)
    this.onLocalChange()
    return answer
  }

  private save(entity: SyncEntity, row: Row): Row {
    const id = String(row.id)
    const before = this.stored(entity, id)
    // Imports stay here and have no stamp. Earlier versions sent theirs: of one with a stamp, others hear that it goes.
    if (isImported(row) && (row.deleted_at === null || !before?.hlc))
      return this.put(entity, { ...row, hlc: before?.hlc ?? '' })
    const hlc = this.clock.next(String(before?.hlc ?? ''))
    const waiting = this.db.get<{ origin: string | null; sent: string }>(
      'SELECT origin, sent FROM outbox WHERE entity = ? AND id = ?',
      entity,
      id,
    )
    const origin = waiting ? waiting.origin : JSON.stringify(before ? outgoing(entity, before) : {})
    this.db.run(
      'INSERT OR REPLACE INTO outbox (entity, id, hlc, origin, sent) VALUES (?, ?, ?, ?, ?)',
      entity,
      id,
      hlc,
      // Nothing of a deleted row stays.
      row.deleted_at === null ? origin : null,
      waiting?.sent ?? '',
    )
    return this.put(entity, { ...row, hlc })
  }

  private freePlace(createdAt: number): number {
    const first = createdAt * PLACES_PER_MS
    const taken = this.db.get<{ place: number | null }>(
      'SELECT max(place) AS place FROM dictation WHERE place BETWEEN ? AND ?',
      first,
      first + PLACES_PER_MS - 1,
    )?.place
    if (taken === null || taken === undefined) return first
    return taken + 1 < first + PLACES_PER_MS ? taken + 1 : this.freePlace(createdAt + 1)
  }

  private open(): Database {
    try {
      return prepared(this.path)
    } catch (error) {
      if (!isDamage(error)) throw error
      try {
        withFormerLength(this.path, (copy) => this.mend(copy))
      } catch {
        throw error
      }
      return prepared(this.path)
    }
  }

  private mend(damaged: Database): string {
    this.path = mend(this.path, damaged, (path) => new DataFile(path, this.now))
    return this.path
  }
}

function prepared(path: string): Database {
  const db = new Database(path)
  try {
    prepareSchema(db)
    db.write(() => {
      for (const key of ['personId', 'workspaceId', 'deviceId']) {
        db.run('INSERT OR IGNORE INTO about VALUES (?, ?)', key, randomUUID())
      }
    })
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

const COLUMNS = Object.fromEntries(
  ENTITIES.map((entity) => [entity, Object.keys(columnsOf(entity))]),
) as Record<SyncEntity, string[]>
