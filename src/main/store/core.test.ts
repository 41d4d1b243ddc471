/*
 * Runs CoreStore against the real core module, with a new database file for each test. The store
 * asks for its workspace through a callback, so a test moves it by assigning `workspace`. Calls on
 * `handle` go past the store: they play a colleague or an older device row, and don't raise
 * `writes`.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { CoreHandle, Scope } from '@ravvel/contract/core-module'
import { beforeEach, expect, test } from 'vitest'
import * as core from '../../../companions/core'
import { CoreStore } from './core'

const TEAM = '0a1b2c3d-0000-4000-8000-0000000000ee'
const COLLEAGUE: Scope = { workspaceId: TEAM, ownerId: '0a1b2c3d-0000-4000-8000-00000000000c' }

let handle: CoreHandle
let workspace: string | null
let writes: number
let store: CoreStore

beforeEach(() => {
  const { Store } = core
  handle = Store.open(join(mkdtempSync(join(tmpdir(), 'ravvel-core-')), 'a.db'))
  workspace = null
  writes = 0
  store = new CoreStore({
    handle,
    workspace: () => workspace,
    onWrite: () => {
      writes += 1
    },
  })
})

test('in a team workspace the person’s own words and snippets come before shared ones', async () => {
  store.addWord('Kubernetes', 'private')
  store.addSnippet('My Sig', 'Best, Anna', 'private')
  // The two entries above stay in the person's own workspace; what follows lands in the team.
  workspace = TEAM
  store.addWord('zebra', 'private')
  handle.addWord(COLLEAGUE, 'KUBERNETES', 'shared')
  handle.addWord(COLLEAGUE, 'secret', 'private')
  handle.addSnippet(COLLEAGUE, 'my sig', 'Best, the team', 'shared')
  handle.addSnippet(COLLEAGUE, 'address', 'Street 1', 'shared')
  // Both spellings of Kubernetes share one lower-case key, and the person's own comes first. The
  // colleague's private word stays out.
  expect(await store.words()).toEqual(['Kubernetes', 'zebra'])
  // The plain list covers the open workspace alone, so here the colleague's spelling shows.
  expect(
    store
      .listWords()
      .map(({ text }) => text)
      .sort(),
  ).toEqual(['KUBERNETES', 'zebra'])
  expect(store.snippetsForDictation().map(({ expansion }) => expansion)).toEqual(['Best, Anna', 'Street 1'])
})

test('of more words than a dictation takes, the newest stay', async () => {
  store.addWord('Aa0', 'private')
  // Of two that came in the same millisecond, either one is the older.
  for (const then = Date.now(); Date.now() === then; );
  // With Aa0 and Zulu this makes 2,001 words, one more than fit, so exactly the oldest has to go.
  for (let n = 1; n < 2000; n++) store.addWord(`Aa${n}`, 'private')
  store.addWord('Zulu', 'private')
  const words = await store.words()
  expect(words).toHaveLength(2000)
  expect(words).toContain('Zulu')
  expect(words).not.toContain('Aa0')
})

test('an account setting replaces what was stored for single devices', async () => {
  const me = store.me()
  // The last argument binds the row to this device.
  handle.setSetting(me, 'accent', '"old"', true)
  expect(await store.getSetting('accent')).toBe('"old"')
  store.setAccountSetting('accent', '"new"')
  // Storing the new value and deleting the device row count as one write.
  expect(writes).toBe(1)
  expect(store.inspectAccountSetting('accent')).toEqual({
    accountValue: '"new"',
    legacyDeviceValue: null,
    deviceRowIds: [],
  })
})

test('the device tells its kind once', () => {
  store.publishDeviceProfile()
  store.publishDeviceProfile()
  // The second call finds the same profile stored and writes nothing.
  expect(writes).toBe(1)
  const { thisDeviceId, thisKind, kinds } = store.sources()
  expect(kinds).toEqual({ [thisDeviceId]: thisKind })
})

test('styles follow the person into every workspace, and the phones’ tone survives', () => {
  store.setStyle('email', 'formal', { emoji: 'leftOut' })
  workspace = TEAM
  expect(store.listStyles()).toEqual([
    { kind: 'email', tone: 'formal', picked: { emoji: 'leftOut' }, set: true },
  ])

  // This text has no finalPeriodExplicit, so its finalPeriod of false doesn't count and reads as
  // true.
  store.setAccountSetting('phone_style', '{"tone":"formal","finalPeriod":false,"lists":"numbers"}')
  expect(store.getStyleFormatting()).toEqual({ finalPeriod: true, lists: 'numbers' })
  expect(store.setStyleFormatting({ finalPeriod: false, lists: 'bullets' })).toEqual({
    finalPeriod: false,
    lists: 'bullets',
  })
  // The tone comes from the stored text, which the store hands to the serializer together with the
  // new formatting.
  expect(store.inspectAccountSetting('phone_style').accountValue).toBe(
    '{"tone":"formal","finalPeriod":false,"finalPeriodExplicit":true,"lists":"bullets"}',
  )
})
