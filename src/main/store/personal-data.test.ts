/*
 * Runs sign-ins against a real store, settings file and sync manager, with only the sync client
 * replaced by `create`. `start` builds them on `dataDir`, and calling it again on the same folder
 * acts as a restart: what is on disk stays, what was in memory is gone. The shared variables must
 * be reset before `start`, as `beforeEach` does. Tests steer sync through `status` and read the
 * outcome from the settings, `log` and `dataChanged`.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { SyncStatus } from '@ravvel/contract/core-module'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import * as core from '../../../companions/core'
import { wrapNotesCoreForSync } from '../notes/notes-core'
import { SettingsFile } from '../settings'
import { StoreHub } from './hub'
import { PersonalData } from './personal-data'
import { SyncManager } from './sync'

const ANNA = { personId: 'anna', workspaceId: 'annas', accessToken: 't' }
const BEN = { personId: 'ben', workspaceId: 'bens', accessToken: 't' }

let dataDir: string
let store: StoreHub
let settings: SettingsFile
let personal: PersonalData
let status: SyncStatus
let log: string[]
const create = vi.fn()
const dataChanged = vi.fn()

/** The application starts, perhaps not for the first time. */
function start() {
  store = new StoreHub({ dataDir, mod: core, workspace: () => null })
  settings = new SettingsFile(join(dataDir, 'settings.json'), 'linux')
  const nothing = () => {}
  const sync = new SyncManager({
    create,
    baseUrl: () => '',
    log: nothing,
    onChanges: nothing,
    onFailing: nothing,
    refreshToken: async () => null,
  })
  personal = new PersonalData({
    store,
    sync,
    settings,
    canSync: () => true,
    followSettings: nothing,
    onSettled: nothing,
    dataChanged,
    log: (line) => log.push(line),
    now: () => 1_800_000_000_000,
  })
}

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'ravvel-personal-'))
  status = { changes: 0, pending: 0, state: 'idle' }
  log = []
  dataChanged.mockReset()
  // The client answers `status` as the variable stands at the time of the call, so a test can
  // replace it after sync has started.
  create.mockReset().mockImplementation(() => ({ start() {}, stop() {}, status: () => status }))
  start()
  // Vitest runs a returned function after the test. It reads `store` only then, so after a restart
  // it closes the newer one.
  return () => store.close()
})

describe('old dictations go', () => {
  const NOW = 1_800_000_000_000
  // The service's clock is one second ahead: well within the five minutes allowed, yet enough to
  // tell from a result which clock was used.
  const synced = { lastSyncedAt: NOW, serviceTime: NOW + 1000 }

  test('by this computer’s clock where nothing syncs', () => {
    expect(personal.pruneTime()).toBe(NOW)
  })

  test.each([
    ['before a sync of this run', { lastSyncedAt: NOW }, null, NOW],
    ['once one is complete', synced, NOW + 1000, NOW + 1000],
    ['while the service is out of reach', { ...synced, state: 'offline' }, null, NOW + 1000],
    ['with a wrong date', { ...synced, serviceTime: NOW - 3_600_000 }, null, null],
  ])('%s', (_, news, byItself, byChoice) => {
    settings.set({ keepHistory: '30days' })
    personal.startSync(ANNA)
    store.setAccountSetting('keep_history', '"forever"')
    // At the start no `serviceTime` was known, so the person isn't settled yet. Where the new
    // status brings one, applying the profile settles them, and `pruneTime` answers by itself
    // while sync is idle. Offline it takes the person's choice, and a service time one hour off
    // gives null either way.
    status = { ...status, ...news }
    personal.applyCloudPersonalProfile({})
    expect([personal.pruneTime(), personal.pruneTime(true)]).toEqual([byItself, byChoice])
    expect(settings.get().keepHistory).toBe('forever')
  })
})

test('a person who comes after another inherits no choice, also after a restart', () => {
  settings.set({ accent: 'sky', microphone: 'usb' })
  personal.startSync(ANNA)
  expect(settings.get().accent).toBe('sky')
  store.close()
  start()
  personal.startSync(ANNA)
  expect(settings.get().accent).toBe('sky')
  // The settings still name anna as their owner, so the accent, which ben never chose, goes back
  // to its default. The microphone isn't among the synced fields and stays with the computer.
  personal.startSync(BEN)
  expect(settings.get()).toMatchObject({ accent: 'mono', microphone: 'usb' })
})

test.each([
  ['no network stack', ['sync did not start: no network stack']],
  [
    'Conflict: the file holds another person',
    [
      'sync did not start: Conflict: the file holds another person',
      'sync did not start on a new database: Conflict: the file holds another person',
    ],
  ],
])('without sync (%s) the person’s file is open all the same', (reason, lines) => {
  // Only a message with "conflict" leads to a second attempt, on a new database. That fails here
  // too, hence the two log lines.
  create.mockImplementation(() => {
    throw new Error(reason)
  })
  personal.startSync(ANNA)
  expect(log).toEqual(lines)
  expect(store.personId).toBe('anna')
  expect(dataChanged).toHaveBeenCalled()
})

test('notes are synced after each write', () => {
  const { handle } = store.signIn('anna')!
  const scope = handle.localScope()
  const onWrite = vi.fn()
  // `countNotes` is left out to show that the wrapper adds no method that the core it was given
  // lacks.
  const { countNotes: _, ...calls } = handle
  const notes = wrapNotesCoreForSync({ ...calls, personId: 'anna', scope }, onWrite)
  const { id } = notes.addNote(scope, { kind: 'voice', title: 'Plan', bodyText: '', transcript: '' })
  expect(onWrite).toHaveBeenCalledOnce()
  expect(notes.getNote(id).title).toBe('Plan')
  // Deleting an unknown note throws, and `onWrite` must not hear of a write that failed: its count
  // stays at one.
  expect(() => notes.deleteNote('none')).toThrow()
  expect(onWrite).toHaveBeenCalledOnce()
  expect(notes).not.toHaveProperty('countNotes')
})
