/*
 * Takes the sandbox check through one temporary folder whose files change from step to step, so
 * the order of the steps matters.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { sandboxArguments } from './sandbox.mjs'

it('does without Chromium’s sandbox only where Electron would end at once', () => {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-sandbox-'))
  const [electron, program, restriction] = ['electron', 'chrome-sandbox', 'restriction'].map((name) =>
    join(folder, name),
  ) as [string, string, string]
  const isOn = (uid: number) =>
    sandboxArguments(electron, { uid, restrictions: { [restriction]: '1' } }).length === 0

  // The restriction file doesn't exist yet, which counts as no restriction; uid 0 goes without the
  // sandbox all the same.
  expect([isOn(0), isOn(1000)]).toEqual([false, true])
  writeFileSync(restriction, '0\n')
  expect(isOn(1000)).toBe(true)
  writeFileSync(restriction, '1\n')
  writeFileSync(program, '', { mode: 0o755 })
  // Mode 755 lacks the setuid bit, so this helper doesn't count, whoever owns it.
  expect(isOn(1000)).toBe(false)
  chmodSync(program, 0o4755)
  // Only root can make it root's.
  expect(isOn(1000)).toBe(process.getuid?.() === 0)
  rmSync(folder, { recursive: true })
})
