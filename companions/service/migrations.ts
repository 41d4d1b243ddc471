import type { Database } from '@ravvel/database/sqlite'

/** Brings an area's tables up to date: each of its steps runs once, in order, and is never changed afterwards. */
export type Migrate = (area: string, steps: string[]) => void

export function migrations(db: Database): Migrate {
  db.script('CREATE TABLE IF NOT EXISTS migration (area TEXT PRIMARY KEY, steps INTEGER NOT NULL)')
  return (area, steps) =>
    db.write(() => {
      const done = db.get<{ steps: number }>('SELECT steps FROM migration WHERE area = ?', area)?.steps ?? 0
      for (const step of steps.slice(done)) db.script(step)
      db.run('INSERT OR REPLACE INTO migration VALUES (?, ?)', area, Math.max(done, steps.length))
    })
}
