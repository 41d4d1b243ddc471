import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Handle, Store, SyncClient } from '../../core/index'
import { type Someone, TestService } from '../accounts/testing'

let service: TestService
let open: { handle: Handle; client: ReturnType<typeof SyncClient.create> }[]

beforeEach(async () => {
  service = await TestService.start()
  open = []
})
afterEach(async () => {
  for (const { handle, client } of open) {
    client.stop()
    handle.close()
  }
  await service.close()
})

function computer({ session }: Someone, live = false) {
  const handle = Store.open(join(mkdtempSync(join(tmpdir(), 'ravvel-sync-')), 'a.db'))
  const client = SyncClient.create(handle, {
    baseUrl: service.address,
    accessToken: session.accessToken,
    personId: session.person.id,
    workspaceId: session.workspaceId,
    live,
  })
  open.push({ handle, client })
  return { handle, client, scope: handle.localScope() }
}

const dictate = (handle: Handle, text: string, createdAt?: number) =>
  handle.addDictation(handle.localScope(), { rawText: text, formattedText: text, durationMs: 500, createdAt })
const history = (handle: Handle) =>
  handle.listDictations(handle.localScope(), { limit: 1000 }).items.map(({ formattedText }) => formattedText)
const words = (handle: Handle, scope = handle.localScope()) =>
  handle.listWords(scope, { limit: 9 }).items.map(({ text }) => text)

test('two computers of one person keep the same rows, and nobody else sees them', async () => {
  const mac = computer(await service.signIn('anna@example.com'))
  const pc = computer(await service.signIn('anna@example.com'))
  const bob = computer(await service.signIn('bob@example.com'))
  for (let n = 0; n < 250; n++) dictate(mac.handle, `Text ${n}`, 1000 + n)
  mac.handle.addWord(mac.scope, 'Ravvel', 'private')
  mac.handle.setSetting(mac.scope.ownerId, 'k', '"v"', false)
  for (const { client } of [mac, pc, bob]) await client.syncNow()
  expect(history(pc.handle)).toEqual(history(mac.handle))
  expect(words(pc.handle)).toEqual(['Ravvel'])
  expect(pc.handle.listSettings(pc.scope.ownerId)).toMatchObject([{ key: 'k', value: '"v"' }])

  pc.handle.deleteDictation(String(pc.handle.listDictations(pc.scope, { limit: 1 }).items[0]!.id))
  await pc.client.syncNow()
  await mac.client.syncNow()
  expect(history(mac.handle)).toHaveLength(249)
  expect([history(bob.handle), words(bob.handle)]).toEqual([[], []])
  expect(mac.client.status()).toMatchObject({ state: 'idle', pending: 0 })
})

test('a change is heard of at once on the other computer', async () => {
  const mac = computer(await service.signIn('anna@example.com'))
  const pc = computer(await service.signIn('anna@example.com'), true)
  await pc.client.syncNow()
  pc.client.start()
  await vi.waitFor(
    async () => {
      mac.handle.addWord(mac.scope, `Word ${Math.random()}`, 'private')
      await mac.client.syncNow()
      expect(words(pc.handle).length).toBeGreaterThan(0)
    },
    { timeout: 15_000, interval: 500 },
  )
})
