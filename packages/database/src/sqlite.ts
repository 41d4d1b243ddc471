import { closeSync, openSync } from 'node:fs'
import Libsql from 'libsql'

export type Value = string | number | boolean | null | undefined
export type Row = Record<string, unknown>

/** One SQLite file. Statements are compiled once; a write is a transaction that holds or leaves no trace. */
export class Database {
  /** Moves what is left of a damaged file into a new one, and answers its path; the work then goes on there. */
  onDamage?: () => string
  private connection!: Libsql.Database
  private readonly statements = new Map<string, Libsql.Statement>()
  private writing = false
  private closed = false

  constructor(path: string) {
    this.connect(path)
  }

  all<T = Row>(sql: string, ...values: Value[]): T[] {
    return this.using(sql, (statement) => statement.all(values.map(bound)).map(withTexts) as T[])
  }

  get<T = Row>(sql: string, ...values: Value[]): T | undefined {
    return this.all<T>(sql, ...values)[0]
  }

  /** Answers how many rows changed. */
  run(sql: string, ...values: Value[]): number {
    return this.using(sql, (statement) =>
      statement.reader ? statement.all(values.map(bound)).length : statement.run(values.map(bound)).changes,
    )
  }

  /** Runs several statements, of which none takes values. */
  script(sql: string): void {
    this.refuseWhenClosed()
    try {
      this.connection.exec(sql)
    } catch (error) {
      throw explained(error)
    }
  }

  /** A write inside another joins it. */
  write<T>(work: () => T): T {
    return this.writing ? work() : this.mending(() => this.transaction(work))
  }

  /**
   * What was deleted still stands in the log beside the file, which is emptied here. That needs room: on a full disk it
   * waits for the next time, for the deletion itself has been done.
   */
  emptyLog(): void {
    if (this.writing) return
    try {
      this.run('PRAGMA wal_checkpoint(TRUNCATE)')
    } catch {}
  }

  close(): void {
    if (this.closed) return
    this.closed = true
    this.disconnect()
  }

  private connect(path: string): void {
    // SQLite gives the files beside the database the same permissions.
    closeSync(openSync(path, 'a', 0o600))
    this.connection = new Libsql(path)
    try {
      this.run('PRAGMA busy_timeout = 2000')
      this.run('PRAGMA journal_mode = WAL')
      // A committed row also survives a power cut.
      this.run('PRAGMA synchronous = FULL')
      this.run('PRAGMA cache_size = -16000')
      // What is deleted is overwritten.
      this.run('PRAGMA secure_delete = ON')
    } catch (error) {
      this.close()
      throw error
    }
  }

  private disconnect(): void {
    // The driver lets go of the file only when nothing refers to it any more; this leaves it complete until then.
    try {
      this.connection.pragma('wal_checkpoint(TRUNCATE)')
    } catch {}
    this.statements.clear()
    this.connection.close()
  }

  private transaction<T>(work: () => T): T {
    this.run('BEGIN IMMEDIATE')
    this.writing = true
    try {
      const answer = work()
      this.run('COMMIT')
      return answer
    } catch (error) {
      // A full disk has already ended the transaction.
      if (this.connection.inTransaction) this.run('ROLLBACK')
      throw error
    } finally {
      this.writing = false
    }
  }

  /** Does the work; when the file is damaged, once more in the new one. */
  private mending<T>(work: () => T): T {
    try {
      return work()
    } catch (error) {
      const { onDamage } = this
      if (this.writing || !onDamage || !isDamage(error)) throw error
      this.onDamage = undefined
      try {
        const path = onDamage()
        this.disconnect()
        this.connect(path)
      } catch {
        throw error
      } finally {
        this.onDamage = onDamage
      }
      return work()
    }
  }

  private using<T>(sql: string, work: (statement: Libsql.Statement) => T): T {
    this.refuseWhenClosed()
    return this.mending(() => {
      try {
        let statement = this.statements.get(sql)
        if (!statement) {
          statement = this.prepare(sql)
          this.statements.set(sql, statement)
        }
        return work(statement)
      } catch (error) {
        throw explained(error)
      }
    })
  }

  /** The driver ends the process on a text that isn't UTF-8, as damage leaves it: so texts come out as bytes. */
  private prepare(sql: string): Libsql.Statement {
    const statement = this.connection.prepare(sql)
    if (!/^\s*(SELECT|WITH)\b/i.test(sql)) return statement
    const columns = statement.columns().map(({ name }) => {
      const column = `"${name.replaceAll('"', '""')}"`
      return `CASE typeof(${column}) WHEN 'text' THEN CAST(${column} AS BLOB) ELSE ${column} END AS ${column}`
    })
    return this.connection.prepare(`SELECT ${columns.join(', ')} FROM (${sql})`)
  }

  private refuseWhenClosed(): void {
    if (this.closed) throw new Error('the database is closed')
  }
}

const DISK_FULL = 'the disk is full, nothing was saved'
const EXPLANATIONS: Record<string, string> = {
  SQLITE_FULL: DISK_FULL,
  // The index of the log is made whenever a file is opened, and found no room beside it.
  SQLITE_IOERR_SHMSIZE: DISK_FULL,
  SQLITE_CORRUPT: 'damaged: the database can’t be read',
  SQLITE_NOTADB: 'damaged: the file is no database',
}

export const isDamage = (error: unknown): boolean => /^damaged/.test((error as Error).message)

function explained(error: unknown): unknown {
  const { code = '' } = error as { code?: string }
  // "SQLITE_CORRUPT_VTAB" is damage to the index of a search.
  const explanation = EXPLANATIONS[code] ?? EXPLANATIONS[code.replace(/^(SQLITE_[A-Z]+)_.*/, '$1')]
  return explanation ? new Error(explanation, { cause: error }) : error
}

function withTexts(row: unknown): unknown {
  const columns = row as Row
  for (const name in columns) {
    const value = columns[name]
    if (value instanceof ArrayBuffer) columns[name] = Buffer.from(value).toString()
  }
  return columns
}

/** The driver binds every number as a fraction, cuts a text at its first NUL, and ends the process on a boolean. */
function bound(value: Value): string | number | bigint | null {
  if (typeof value === 'boolean') return value ? 1n : 0n
  if (typeof value === 'number') return Number.isSafeInteger(value) ? BigInt(value) : value
  if (typeof value === 'string') return value.replaceAll('\0', '')
  return value ?? null
}
