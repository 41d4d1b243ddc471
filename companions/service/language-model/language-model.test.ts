/*
 * Runs `LanguageModel` against a played server that records what it is asked. The tests cover the
 * request itself, the faults that have to end in null, the time limit, the size limit, the order
 * of turns and the choice of a model. Each `played` server leaves its `close` behind for
 * `afterEach`. Several tests rest on real pauses, so their times have to keep their proportions.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { afterEach, expect, it, vi } from 'vitest'
import * as z from 'zod'
import { type Job, LanguageModel } from './language-model'
import { type Asked, playModel, refused } from './testing'
import type { Urgency } from './turns'

const jobOf = (urgency: Urgency): Job<{ word: string }> => ({
  name: 'word',
  urgency,
  prompt: 'Answer with a word, as {"word": "…"}.',
  answer: z.object({ word: z.string() }),
})
const JOB = jobOf('question')

// Has to come before the next line: the flag gives `gc` to contexts that are made afterwards, and
// not to the one that runs already.
setFlagsFromString('--expose-gc')
const collectGarbage: () => void = runInNewContext('gc')

let close = () => {}
afterEach(() => close())

async function played(...play: Parameters<typeof playModel>) {
  const server = await playModel(...play)
  close = server.close
  return server
}

// "text-embed" can't talk and "big:120b-cloud" would run elsewhere, so the third model is chosen,
// although it stands last.
it('asks the named address for a record, and tells thinking models not to think', async () => {
  const { model, asked } = await played(() => ({ word: 'yes' }), ['text-embed', 'big:120b-cloud', 'small'])
  expect(await model.ask(JOB, 'Well?', { withinMs: 5000 })).toEqual({ word: 'yes' })
  expect(asked).toMatchObject([
    {
      model: 'small',
      messages: [{ content: JOB.prompt }, { content: 'Well?' }],
      reasoning_effort: 'none',
      response_format: { type: 'json_schema', json_schema: { schema: { required: ['word'] } } },
    },
  ])
})

// Two questions make three requests: the first is sent twice, and the second goes without the
// field at once.
it('asks again without a field that the server refuses, and never with it afterwards', async () => {
  const play = ({ reasoning_effort }: Asked) => (reasoning_effort ? refused(400) : { word: 'yes' })
  const { model, asked } = await played(play)
  for (const _ of [1, 2]) expect(await model.ask(JOB, 'Well?', { withinMs: 5000 })).toEqual({ word: 'yes' })
  expect(asked.map((it) => it.reasoning_effort)).toEqual(['none', undefined, undefined])
})

it.each([
  ['nothing', () => ''],
  ['broken JSON', () => '{"word": "ye'],
  ['another record', () => ({ answer: 'yes' })],
  ['a refusal', () => refused(500)],
  ['a redirection', () => (response) => response.writeHead(307, { Location: 'http://example.com/' }).end()],
  ['the end of the connection', () => (response) => response.destroy()],
  ['nothing in time', () => pause(10_000, '')],
] satisfies [string, Parameters<typeof playModel>[0]][])(
  'has no answer where a server gives %s',
  async (_, play) => {
    // Faults are logged, and the pattern below makes sure that the log doesn't repeat the text,
    // here "a secret".
    const log = vi.spyOn(console, 'error').mockReturnValue()
    const { model } = await played(play)
    expect(await model.ask(JOB, 'a secret', { withinMs: 300 })).toBeNull()
    expect(log.mock.calls.join()).toMatch(/^The language model at http(?!.*secret)/)
    log.mockRestore()
  },
)

// If the time limit were collected with the garbage, the wait would go on toward the answer at
// 5000 ms. The extra signal is there because the limit is then joined with another one.
it('gives up in time also after the memory was tidied up', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const { model } = await played(() => pause(5000, { word: 'yes' }))
  const tidying = setInterval(collectGarbage, 50)
  expect(await model.ask(JOB, 'Well?', { withinMs: 1000, signal: new AbortController().signal })).toBeNull()
  clearInterval(tidying)
  log.mockRestore()
})

// 2000 times "long " are 10,000 bytes, about 3334 tokens and more than the 3000 allowed, so no
// request is made. Half of it, with the prompt, is 5039 bytes or 1680 tokens, which leaves 1320
// for the answer.
it('sends nothing that the server would cut off', async () => {
  const { model, asked } = await played(() => ({ word: 'yes' }))
  expect(await model.ask(JOB, 'long '.repeat(2000), { withinMs: 5000 })).toBeNull()
  expect(await model.ask(JOB, 'long '.repeat(1000), { withinMs: 5000 })).toEqual({ word: 'yes' })
  expect(asked).toMatchObject([{ max_tokens: expect.toSatisfy((it) => it < 1400) }])
})

it('asks for one thing at a time, edits first, and drops what nobody waits for yet', async () => {
  const done: string[] = []
  let running = 0
  const { model } = await played(async ({ messages }) => {
    running++
    await pause(50)
    // Compares the count before it is lowered: 1 means that no other request came in meanwhile.
    expect(running--).toBe(1)
    return { word: messages[1]!.content }
  })
  const ask = async (urgency: Urgency) => {
    await model.ask(jobOf(urgency), urgency, { withinMs: 5000 })
    done.push(urgency)
  }
  const all = [ask('write-up')]
  // Gives the write-up time to begin. It takes 50 ms, so the other three queue behind it and are
  // sorted by urgency, not by when they came.
  await pause(20)
  all.push(ask('ahead'), ask('question'), ask('edit'))
  await Promise.all(all)
  expect(done).toEqual(['write-up', 'edit', 'question', 'ahead'])
})

it('loads the model before somebody waits for it, unless it has answered lately', async () => {
  // One record that fits both jobs, since the greeting wants `ready` and the question wants
  // `word`.
  const { model, asked } = await played(() => ({ word: 'yes', ready: true }))
  for (const _ of [1, 2]) model.warm()
  await model.ask(JOB, 'Well?', { withinMs: 5000 })
  model.warm()
  // Leaves time for a request too many to arrive. The empty text is the greeting, sent once for
  // three calls of `warm`.
  await pause(50)
  expect(asked.map(({ messages }) => messages[1]!.content)).toEqual(['', 'Well?'])
})

it('lets work that is done ahead make way', async () => {
  const { model, asked } = await played(async ({ messages }) => {
    // Only the first request hangs. It would outlast the patience of both callers, so each answer
    // below proves that it was broken off.
    await pause(messages[1]!.content === 'ahead' && asked.length === 1 ? 5000 : 0)
    return { word: 'yes' }
  })
  const ahead = model.ask(jobOf('ahead'), 'ahead', { withinMs: 4000 })
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  expect(await model.ask(jobOf('edit'), 'edit', { withinMs: 1000 })).toEqual({ word: 'yes' })
  expect(await ahead).toEqual({ word: 'yes' })
  // The work ahead is asked again from the start after the edit, and its caller notices nothing
  // but the delay.
  expect(asked.map(({ messages }) => messages[1]!.content)).toEqual(['ahead', 'edit', 'ahead'])
})

it('names an address that is none', () => {
  expect(() => new LanguageModel('my model')).toThrow('“my model” is no address of a language model')
})

// A given name is taken without asking the server for its list. Without one, a list of nothing but
// a cloud model counts as no model.
it('says which model answers, and asks none that runs elsewhere', async () => {
  const { address } = await played(() => ({ word: 'yes' }), ['big:120b-cloud'])
  expect(await new LanguageModel(address, 'mine').introduced()).toBe(`mine at ${address}`)
  expect(await new LanguageModel(address).introduced()).toMatch(/^none answers .*it has no model$/)
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const named = new LanguageModel(address, 'big:120b-cloud')
  expect(await named.ask(JOB, 'Well?', { withinMs: 1000 })).toBeNull()
  expect(log.mock.calls.join()).toMatch(/runs on somebody else’s computer/)
  log.mockRestore()
})
