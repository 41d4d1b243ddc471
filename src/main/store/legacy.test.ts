/*
 * Runs the migration on a fresh temporary folder and looks at the names and contents left there.
 * Plain text can fill the database files, since the migration only checks that they exist and
 * renames them.
 */
import { mkdtempSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { migrateLegacyStore } from './legacy'

let dir: string
const lines: string[] = []
const put = (files: Record<string, string>) => {
  for (const [name, content] of Object.entries(files)) writeFileSync(join(dir, name), content)
}
const migrate = () => migrateLegacyStore(dir, (line) => lines.push(line))
const map = () => JSON.parse(readFileSync(join(dir, 'stores.json'), 'utf8'))

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'ravvel-legacy-'))
  lines.length = 0
})

test('the former database moves with its side files, also when the move broke off before', () => {
  // The -wal file already has its new name, as after a move that broke off: it is skipped, and
  // -shm and then the database follow. The second run finds no tovik.db, so there is one log line.
  put({ 'tovik.db': 'db', 'ravvel.db-wal': 'wal', 'tovik.db-shm': 'shm' })
  migrate()
  migrate()
  expect(readdirSync(dir).sort()).toEqual(['ravvel.db', 'ravvel.db-shm', 'ravvel.db-wal'])
  expect(lines).toEqual(['moved tovik.db to ravvel.db'])
})

test('beside a present database nothing moves, but the map names the present one', () => {
  put({
    'tovik.db': '1',
    'ravvel.db': '2',
    'stores.json': '{"device":"d.db","people":{"a":"tovik.db","b":"b.db"}}',
  })
  migrate()
  expect(readFileSync(join(dir, 'ravvel.db'), 'utf8')).toBe('2')
  expect(map()).toEqual({ device: 'd.db', people: { a: 'ravvel.db', b: 'b.db' } })
  expect(statSync(join(dir, 'stores.json')).mode & 0o777).toBe(0o600)

  // A time of 1 second reads back as 1000 ms. It stays because the map no longer names tovik.db
  // and so isn't written again.
  utimesSync(join(dir, 'stores.json'), 1, 1)
  migrate()
  expect(statSync(join(dir, 'stores.json')).mtimeMs).toBe(1000)
})
