import type { Meeting } from '@ravvel/contract/notes'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { Someone } from '../accounts/testing'
import { Meetings } from './testing'

let meetings: Meetings
let anna: Someone
let stranger: Someone

beforeAll(async () => {
  meetings = await Meetings.start()
  anna = await meetings.service.signIn('anna@example.com')
  stranger = await meetings.service.signIn('stranger@example.com')
})
afterAll(() => meetings.service.close())

const TALK = [
  'Good morning. Can you book the room for Friday?',
  '> We decided to launch on the fourth of March. I will send the budget to Anna.',
  'The customers want a lower price than last year.',
]

describe('a recording', () => {
  it('becomes lines with their speaker and time', async () => {
    const id = await meetings.record(anna, TALK)
    const { transcript, chunks, status, recordedMs } = await anna.call<Meeting>(`GET /v1/notes/${id}`)
    expect(transcript.map(({ speaker, text, startMs }) => [speaker, text, startMs])).toEqual([
      ['You', 'Good morning.', 0],
      ['You', 'Can you book the room for Friday?', 2000],
      ['Them', 'We decided to launch on the fourth of march.', 5000],
      ['Them', 'I will send the budget to Anna.', 7000],
      ['You', 'The customers want a lower price than last year.', 10_000],
    ])
    expect({ chunks, status, recordedMs }).toEqual({
      chunks: [0, 1, 2],
      status: 'recording',
      recordedMs: 13_000,
    })
    const again = await meetings.say(anna, id, 1, 5000, '> Something else.')
    expect(again).toMatchObject({ duplicate: true, silent: { you: true, them: false } })
    expect(again.lines).toHaveLength(2)
  })

  it('is written up only when all of it has arrived', async () => {
    const id = await meetings.record(anna, TALK)
    const finish = { chunkCount: 5, typedNotes: '', endedAt: meetings.service.now() }
    await expect(anna.call(`POST /v1/notes/${id}/finish`, finish)).rejects.toMatchObject({
      status: 409,
      reason: 'missing_chunks',
      message: expect.stringMatching(/: 3,4$/),
    })
  })

  it.each([
    ['POST /finish', { chunkCount: 0, typedNotes: '', endedAt: 0 }],
    ['POST /enhance', {}],
    ['GET ', undefined],
    ['DELETE ', undefined],
  ])('is nobody else’s: %s', async (call, body) => {
    const id = await meetings.record(anna, [])
    const [method, path = ''] = call.split(' ')
    expect(await stranger.refusal(`${method} /v1/notes/${id}${path}`, body)).toBe('404 not_found')
  })

  it('refuses sound that is none', async () => {
    const id = await meetings.record(anna, [])
    const put = (path: string, body: Uint8Array, startMs = '0') =>
      anna.refusal(`PUT /v1/notes/${id}/chunks/${path}`, body, { 'X-Chunk-Start-Ms': startMs })
    expect(await put('0', Buffer.from('no sound'))).toBe('415 unsupported_format')
    expect(await put('0', Buffer.from('RIFF and nothing else'))).toBe('415 unsupported_format')
    expect(await put('0', Buffer.alloc(0), 'soon')).toBe('400 bad_request')
    expect(await put('1000', Buffer.alloc(0))).toBe('400 bad_request')
  })
})
