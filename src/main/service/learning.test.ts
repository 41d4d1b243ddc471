import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, describe, expect, it } from 'vitest'
import { autoAddedWordIds, learnFromEdit } from './learning'
import { uploadRawDictationAudio } from './raw-audio'
import { repolishDictation } from './repolish'
import { type Reply, refusal, startService, testAuth } from './test-service'

const dir = mkdtempSync(join(tmpdir(), 'ravvel-raw-'))
const audioPath = join(dir, 'a.m4a')
writeFileSync(audioPath, 'x'.repeat(100_000))
let stop: () => unknown = () => {}
afterEach(() => stop())
afterAll(() => rmSync(dir, { recursive: true }))

async function serve(...replies: Reply[]) {
  const service = await startService(...replies)
  stop = service.stop
  return { ...service, access: { baseUrl: service.url, auth: testAuth() } }
}

it('learns the words that the service took from an edit', async () => {
  const added = [{ id: '1', term: ' Ravvel ' }, { id: '2', term: ' ' }, { id: 3, term: 'no' }, null]
  const { access, requests } = await serve([401], [200, { added }], [200, { ids: ['1', 2] }], [500])
  const edit = { ...access, pasted: 'revel', edited: 'Ravvel', existingWords: [] }
  expect(await learnFromEdit(edit)).toEqual([{ id: '1', term: 'Ravvel' }])
  expect(JSON.parse(String(requests[1]!.body))).toMatchObject({ signal: 'post_paste_edit', edited: 'Ravvel' })
  expect(await autoAddedWordIds(access)).toEqual(['1'])
  expect(await autoAddedWordIds(access)).toBeNull()
  expect(await learnFromEdit({ ...edit, auth: testAuth({ headers: async () => ({}) }) })).toEqual([])
})

it('polishes a text again, or says why not', async () => {
  const { access } = await serve([200, { formatted: 'Hi.', fallback: 'true' }], [500], (it) => it.destroy())
  const request = { ...access, payload: { raw: 'hi', language: 'en' } }
  expect(await repolishDictation(request)).toEqual({ formatted: 'Hi.', fallback: false })
  await expect(repolishDictation(request)).rejects.toThrow('Ravvel could not polish this one. Try again.')
  await expect(repolishDictation(request)).rejects.toThrow('No connection. Try again when you are online.')
  const stranger = testAuth({ headers: async () => ({}) })
  await expect(repolishDictation({ ...request, auth: stranger })).rejects.toThrow('Sign in to polish again.')
})

describe('uploadRawDictationAudio', () => {
  const upload = { dictationId: 'a/b', audioPath, startedAt: 1000, retryDelayMs: 1 }

  it('streams the recording', async () => {
    const { url: serviceUrl, requests } = await serve([200, { logged: true }])
    expect(await uploadRawDictationAudio({ ...upload, serviceUrl, auth: testAuth() })).toBe(true)
    expect(requests[0]).toMatchObject({ method: 'PUT', path: '/v1/dictations/a%2Fb/raw-audio' })
    expect(requests[0]!.body.byteLength).toBe(100_000)
    expect(requests[0]!.headers).toMatchObject({
      'content-type': 'audio/mp4',
      'content-length': '100000',
      'x-ravvel-started-at': '1970-01-01T00:00:01.000Z',
    })
  })

  it.each<[string, Reply[], boolean, number]>([
    ['not logged', [[200, { logged: false }]], false, 1],
    ['an empty answer', [(it) => it.writeHead(204).end()], true, 1],
    ['an outage after new credentials', [[401, refusal('unauthorized')], [503]], false, 4],
    ['a short outage', [[503], (it) => it.destroy(), [200]], true, 3],
    ['credentials refused twice', [[401]], false, 2],
    ['a refusal', [[413]], false, 1],
  ])('%s', async (_, replies, kept, count) => {
    const { url: serviceUrl, requests } = await serve(...replies)
    expect(await uploadRawDictationAudio({ ...upload, serviceUrl, auth: testAuth() })).toBe(kept)
    expect(requests).toHaveLength(count)
  })

  it.each([
    ['the person does not share', { auth: testAuth({ noLog: () => true }) }],
    [
      'only the device is known',
      { auth: testAuth({ headers: async () => ({ Authorization: 'Device x' }) }) },
    ],
    ['there is no recording', { audioPath: join(dir, 'none.wav') }],
  ])('sends nothing when %s', async (_, over) => {
    const { url: serviceUrl, requests } = await serve([200])
    expect(await uploadRawDictationAudio({ ...upload, serviceUrl, auth: testAuth(), ...over })).toBe(false)
    expect(requests).toHaveLength(0)
  })
})
