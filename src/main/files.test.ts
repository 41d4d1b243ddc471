/*
 * Makes `replaceFile` run out of space through a link from its `.tmp` path to `/dev/full`, where
 * writes fail with ENOSPC.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { replaceFile } from './files'

test.runIf(existsSync('/dev/full'))('a full disk leaves the former file, and nothing beside it', () => {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-files-'))
  const path = join(folder, 'inner', 'a.json')
  replaceFile(path, 'former')
  symlinkSync('/dev/full', `${path}.tmp`)
  expect(() => replaceFile(path, 'next')).toThrow(/ENOSPC/)
  // The listing proves that the link is gone too: `rmSync` removes the link itself, not the
  // device.
  expect([readFileSync(path, 'utf8'), readdirSync(join(folder, 'inner'))]).toEqual(['former', ['a.json']])
  expect(statSync(path).mode & 0o777).toBe(0o600)
})
