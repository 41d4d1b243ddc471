import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, expect, it, vi } from 'vitest'
import * as core from '../../../companions/core'
import { deleteRecording } from '../dictation/recordings'
import { ListenDownloads, type ListenDownloadsDeps } from '../listen/downloads'
import { StoreHub } from '../store/hub'
import { eraseAccounts } from './deleted-accounts'
import type { Parts } from './parts'

vi.mock('electron', () => ({}))
vi.mock('../log', () => ({ log() {} }))

const NOTE = '0a1b2c3d-0000-4000-8000-00000000000a'
const ITEMS = ['3f1c0a52-7f0e-4a0b-9d51-0c2f6a7f8e11', '3f1c0a52-7f0e-4a0b-9d51-0c2f6a7f8e12']

let dataDir: string
const path = (name: string) => join(dataDir, name)
const write = (name: string, content: unknown = '') => {
  mkdirSync(dirname(path(name)), { recursive: true })
  writeFileSync(path(name), typeof content === 'string' ? content : JSON.stringify(content))
}
const partsNow = (): Parts => {
  const recordingsDir = path('recordings')
  const store = new StoreHub({ dataDir, mod: core, workspace: () => null, recordingsDir, deleteRecording })
  const deps = { root: path('listen-downloads'), owner: () => null, found() {}, changed() {}, log() {} }
  const downloads = new ListenDownloads(deps as unknown as ListenDownloadsDeps)
  return { launch: { dataDir }, store, listen: { downloads } } as unknown as Parts
}

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'ravvel-deleted-'))
})

it('leaves nothing of a deleted account, and all that is somebody else’s or nobody’s', async () => {
  const parts = partsNow()
  const { store } = parts
  const dictate = async (name: string) => {
    const audioPath = path(`recordings/${name}.wav`)
    write(`recordings/${name}.wav`)
    await store.add({ formatted: name, raw: name, durationMs: 1, audioPath })
  }
  for (const person of ['anna', 'bob']) {
    const { handle } = store.signIn(person)!
    await dictate(`said by ${person}`)
    const scope = { ownerId: person, workspaceId: 'w' }
    handle.addNote(scope, { kind: 'voice', title: person, bodyText: '', transcript: '' }, `${person}-refused`)
    for (const note of [`${person}-refused`, `${person}-pending`]) write(`meetings/${note}/0.wav`)
    write(`notes/${person}.json`, { version: 2, pending: [{ id: `${person}-pending` }] })
    write(`notes/${person}.typed.json`, {})
    write(`recordings/left-${person}.wav`)
    write(`recordings/left-${person}.recording.json`, {
      id: `left-${person}`,
      personId: person,
      startedAt: 1,
    })
    const itemId = ITEMS[person === 'anna' ? 0 : 1]!
    write(`listen-downloads/${itemId}/manifest.json`, {
      v: 1,
      itemId,
      owner: person,
      voice: 'v',
      chunks: [],
      device: [],
    })
    store.signOut()
  }
  await dictate('said by nobody')
  write(`meetings/${NOTE}/0.wav`)
  const line = (person?: string) =>
    JSON.stringify({ op: 'add', item: { id: `of ${person}`, formatted: '', raw: '', createdAt: 1 }, person })
  write('history.jsonl', `${['anna', 'bob', undefined].map(line).join('\n')}\n`)
  store.close()

  const next = partsNow()
  await eraseAccounts(next, 'anna')
  const left = readdirSync(dataDir, { recursive: true, withFileTypes: true })
    .filter((it) => it.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
  expect(left.filter((file) => /anna/.test(file) || readFileSync(file, 'latin1').includes('anna'))).toEqual(
    [],
  )
  const others = ['recordings/said by bob.wav', 'recordings/left-bob.wav', 'recordings/said by nobody.wav']
  for (const file of [
    ...others,
    'meetings/bob-refused/0.wav',
    'meetings/bob-pending/0.wav',
    `meetings/${NOTE}/0.wav`,
  ])
    expect(left).toContain(path(file))
  expect(readFileSync(path('history.jsonl'), 'utf8')).toContain(line('bob'))
  next.store.signIn('bob')
  expect(await next.store.list()).toMatchObject([{ formatted: 'said by bob' }])
})

it('goes on at the next start with what was still in use', async () => {
  const parts = partsNow()
  parts.store.signIn('anna')
  parts.store.signOut()
  const forget = vi.spyOn(parts.store, 'forgetPerson').mockRejectedValueOnce(new Error('EBUSY'))
  await eraseAccounts(parts, 'anna')
  expect(existsSync(path('ravvel.db'))).toBe(true)
  parts.store.close()
  await eraseAccounts(partsNow())
  expect([existsSync(path('ravvel.db')), existsSync(path('deleted-accounts.json'))]).toEqual([false, false])
  expect(forget).toHaveBeenCalledOnce()
})
