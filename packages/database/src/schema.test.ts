/*
 * Writes old database files from SQL scripts into a temporary folder, opens them through
 * `DataFile`, and checks what the upgrade leaves in them. `fileOf` uses the bare `Database`, which
 * knows nothing of the schema's steps, so a script's state stays as written until `DataFile` opens
 * it.
 */
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { DataFile } from './file'
import { homeCalls } from './home'
import { Database } from './sqlite'
import { ENTITIES } from './tables'

const FIRST = readFileSync(join(import.meta.dirname, 'testing/version-1.sql'), 'utf8')
const scope = { ownerId: 'p1', workspaceId: 'w1' }

let folder: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ravvel-schema-'))
})

/**
 * Each call works on the same `old.db`, so a second one in a test changes the file that the first
 * one made.
 */
function fileOf(...scripts: string[]): string {
  const path = join(folder, 'old.db')
  const db = new Database(path)
  for (const script of scripts) db.script(script)
  db.close()
  return path
}

test('a file of the first version gives and takes a row of every kind', () => {
  const file = new DataFile(fileOf(FIRST))
  for (const entity of ENTITIES) {
    // The copy can't share `id` or a dictation's `place`, which are keys.
    const { id, hlc, updated_at, place, search_text, ...row } = file.get(entity, entity)
    file.add(entity, scope, row, 'new')
    expect(file.get(entity, 'new')).toMatchObject(row)
    file.remove(entity, entity)
    expect(file.find(entity, entity)).toBeUndefined()
  }
  expect(homeCalls(file).homeSummary(scope, { nowMs: 2000, utcOffsetMinutes: 0 })).toMatchObject({
    dictationWords: 2,
    notes: { writtenWords: 2 },
    listen: { wordsListened: 1, savedCount: 1 },
    preferredRange: 'week',
  })
  expect(shapeOf(file)).toEqual(shapeOf(new DataFile(join(folder, 'new.db'))))
})

/** Everything but the order of the columns. */
function shapeOf({ db }: DataFile) {
  // Tables are left out because their SQL keeps the order in which columns were added, which
  // differs between an upgraded file and a new one.
  const others = db.all("SELECT name, sql FROM sqlite_schema WHERE type <> 'table' ORDER BY name")
  const columns = ENTITIES.map((entity) =>
    db
      .all<{ name: string; type: string }>(`PRAGMA table_info(${entity})`)
      .map((it) => `${it.name} ${it.type}`),
  )
  return [others, columns.map((names) => names.toSorted())]
}

test('notes of older files are found by what is read of them, and begin at a time that there is', () => {
  const body = 'See https\\://shop.example.org\n**numbers**'
  // A `Date` ends at 8640000000000000 milliseconds, so the step that clears impossible times
  // applies.
  const times = 'started_at = 13350000000000000, ended_at = 13350000000000000'
  const file = new DataFile(
    fileOf(FIRST, `UPDATE note SET body_text = '${body}', search_text = 'old', ${times}`),
  )
  const { search_text, started_at } = file.get('note', 'note')
  expect(search_text).toContain('see https://shop.example.org numbers')
  expect(started_at).toBeNull()
})

test('a missing column comes with what other devices already sent for it', () => {
  const sent = JSON.stringify({ shared_with: ['p2'], ended_at: 900, title: 'Sent', color: 'red' })
  const missing = ['shared_with', 'ended_at', 'title'].map((name) => `ALTER TABLE note DROP COLUMN ${name};`)
  const file = new DataFile(fileOf(FIRST, ...missing, `UPDATE note SET other_columns = '${sent}'`))
  // `color` is no column of a note, so it alone stays behind in `other_columns`; `shared_with` is
  // a JSON column and keeps its JSON text.
  const given = { shared_with: '["p2"]', ended_at: 900, title: 'Sent', other_columns: '{"color":"red"}' }
  expect(file.get('note', 'note')).toMatchObject(given)
  expect(file.add('note', scope, { title: 'Next' }, 'new')).toMatchObject({ title: 'Next', ended_at: null })
})

test.each([
  ['a later step', 'PRAGMA user_version = 1000'],
  ['a further column', 'ALTER TABLE note ADD COLUMN color TEXT'],
])('a file that has %s belongs to a newer version, and stays as it is', (_, change) => {
  const path = fileOf(FIRST)
  // This first opening matters: a further column counts as newer only in a file that already has
  // the present form.
  new DataFile(path).close()
  fileOf(change)
  const before = readFileSync(path)
  expect(() => new DataFile(path)).toThrow(/^newer/)
  expect(readFileSync(path).equals(before)).toBe(true)
})
