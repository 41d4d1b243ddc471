/*
 * Runs the learning, repolish and raw audio calls against a test service that gives scripted
 * replies in order, the last one repeating when more requests come. Each test starts its own
 * through `serve`, which also leaves the stop function for `afterEach`. The recorded requests show
 * what was sent and how often, which results alone would not tell, since several of these calls
 * turn failures into plain values.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, describe, expect, it } from 'vitest'
import { autoAddedWordIds, learnFromEdit } from './learning'
import { uploadRawDictationAudio } from './raw-audio'
import { repolishDictation } from './repolish'
import { type Reply, refusal, startService, testAccess, testAuth } from './test-service'

const dir = mkdtempSync(join(tmpdir(), 'ravvel-raw-'))
const audioPath = join(dir, 'a.m4a')
writeFileSync(audioPath, 'x'.repeat(100_000))
/**
 * Has no headers to sign a call with, as when nobody is signed in.
 */
const stranger = testAuth({ headers: async () => ({}) })
/**
 * Does nothing until `serve` replaces it, so the cleanup also works when no service was started.
 */
let stop: () => unknown = () => {}
afterEach(() => stop())
afterAll(() => rmSync(dir, { recursive: true }))

async function serve(...replies: Reply[]) {
  const service = await startService(...replies)
  stop = service.stop
  return { ...service, access: testAccess(service.url) }
}

it('learns the words that the service took from an edit', async () => {
  // Only the first entry survives, with its term trimmed; the others have a blank term, a numeric
  // id or no object at all.
  const added = [{ id: '1', term: ' Ravvel ' }, { id: '2', term: ' ' }, { id: 3, term: 'no' }, null]
  const { access, requests } = await serve([401], [200, { added }], [200, { ids: ['1', 2] }], [500])
  const edit = { pasted: 'revel', edited: 'Ravvel', existingWords: [] }
  expect(await learnFromEdit(access, edit)).toEqual([{ id: '1', term: 'Ravvel' }])
  // The second request is read because the first got the 401 and was sent again.
  expect(JSON.parse(String(requests[1]!.body))).toMatchObject({ signal: 'post_paste_edit', edited: 'Ravvel' })
  expect(await autoAddedWordIds(access)).toEqual(['1'])
  // Null means that the service could not be asked, which differs from an empty list.
  expect(await autoAddedWordIds(access)).toBeNull()
  expect(await learnFromEdit({ ...access, auth: stranger }, edit)).toEqual([])
})

it('polishes a text again, or says why not', async () => {
  // The text 'true' is not the boolean, so `fallback` is expected to come back false.
  const answer = { formatted: 'Hi.', fallback: 'true', ownStyle: true }
  const { access } = await serve([200, answer], [500], (it) => it.destroy())
  const request = { raw: 'hi', language: 'en' }
  expect(await repolishDictation(access, request)).toEqual({ ...answer, fallback: false })
  await expect(repolishDictation(access, request)).rejects.toThrow(
    'Ravvel could not polish this one. Try again.',
  )
  await expect(repolishDictation(access, request)).rejects.toThrow(
    'No connection. Try again when you are online.',
  )
  await expect(repolishDictation({ ...access, auth: stranger }, request)).rejects.toThrow(
    'Sign in to polish again.',
  )
})

describe('uploadRawDictationAudio', () => {
  const isShared = async () => true
  // The slash in the id shows that it is encoded in the path, and the tiny delay keeps the retries
  // at 1 and 2 ms.
  const upload = { dictationId: 'a/b', audioPath, isShared, startedAt: 1000, retryDelayMs: 1 }

  it('streams the recording', async () => {
    const { access, requests } = await serve([200, { logged: true }])
    expect(await uploadRawDictationAudio(access, upload)).toBe(true)
    expect(requests[0]).toMatchObject({ method: 'PUT', path: '/v1/dictations/a%2Fb/raw-audio' })
    expect(requests[0]!.body.byteLength).toBe(100_000)
    expect(requests[0]!.headers).toMatchObject({
      'content-type': 'audio/mp4',
      'content-length': '100000',
      'x-ravvel-started-at': '1970-01-01T00:00:01.000Z',
    })
  })

  // The last column counts requests. A 401 is sent again once within an attempt, and an outage
  // allows two further attempts: 401, 503, 503, 503 makes four. A 413 or a second 401 ends it at
  // once. The empty answer counts as kept, because only `logged: false` says no.
  it.each<[string, Reply[], boolean, number]>([
    ['not logged', [[200, { logged: false }]], false, 1],
    ['an empty answer', [(it) => it.writeHead(204).end()], true, 1],
    ['an outage after new credentials', [[401, refusal('unauthorized')], [503]], false, 4],
    ['a short outage', [[503], (it) => it.destroy(), [200]], true, 3],
    ['credentials refused twice', [[401]], false, 2],
    ['a refusal', [[413]], false, 1],
  ])('%s', async (_, replies, kept, count) => {
    const { access, requests } = await serve(...replies)
    expect(await uploadRawDictationAudio(access, upload)).toBe(kept)
    expect(requests).toHaveLength(count)
  })

  it.each([
    ['the person does not share', testAuth({ noLog: () => true }), {}],
    ['they said so on another computer', testAuth(), { isShared: async () => false }],
    ['nobody knows whether they share', testAuth(), { isShared: () => Promise.reject(new Error()) }],
    ['only the device is known', testAuth({ headers: async () => ({ Authorization: 'Device x' }) }), {}],
    ['there is no recording', testAuth(), { audioPath: join(dir, 'none.wav') }],
  ])('sends nothing when %s', async (_, auth, over) => {
    // The service would accept an upload, so an empty request list proves that the call stopped
    // before sending.
    const { access, requests } = await serve([200])
    expect(await uploadRawDictationAudio({ ...access, auth }, { ...upload, ...over })).toBe(false)
    expect(requests).toHaveLength(0)
  })
})
