/*
 * Checks what becomes of a model's points on their way to an answer: those that hold against the
 * cited lines are kept, and others leave nothing. A played model gives back whatever `points`
 * holds, so each test sets that before it asks. The server and its list of requests are shared by
 * all tests, and the first one reads the first request, so it has to stay in front. The last test
 * goes through the whole service instead of calling the function directly.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { TestService } from '../accounts/testing'
import type { Reading } from '../answers/answer'
import { answeredFrom } from './questions'
import { playModel } from './testing'

let server: Awaited<ReturnType<typeof playModel>>
/**
 * Read anew at each request, so a test changes the next answer by assigning to it.
 */
let points: object[] = []

beforeAll(async () => {
  server = await playModel(() => ({ points }))
  vi.spyOn(console, 'error').mockReturnValue()
})
afterAll(() => server.close())

const said = (speaker: string, text: string) => ({ speaker, text, source: null })
const TALK: Reading = {
  title: 'Roof',
  sentences: [
    said('Ines', 'The roofer wants forty euros a metre.'),
    said('You', 'Then we take him.'),
    said('Ines', 'I’ll call him on Tuesday.'),
    said('You', 'It rains in the attic again.'),
  ],
}
const ask = (question: string, readings = [TALK]) =>
  answeredFrom(server.model, question, readings, { withinMs: 2000 })

/**
 * German on English lines: "Dienstag" has to be found in "Tuesday". The sources stand out of order
 * to show that their order is kept.
 */
const GOOD = {
  text: 'Ines ruft den Dachdecker am Dienstag an.',
  sources: [
    { line: 3, words: 'call him on Tuesday' },
    { line: 1, words: 'The roofer wants' },
  ],
}
/**
 * The digits have to be found in words: "forty" tells the 40.
 */
const PRICE = { text: 'It costs €40 a metre.', sources: [{ line: 1, words: 'forty euros a metre' }] }

it('answers in the question’s language, with the lines that it rests on', async () => {
  points = [GOOD]
  expect(await ask('Wer ruft den Dachdecker an?')).toEqual({
    answer: GOOD.text,
    sources: [TALK.sentences[2], TALK.sentences[0]],
  })
  expect(server.asked[0]!.messages[1]!.content).toMatch(/^<lines>\n# Roof\nInes:\n1 The .*\nYou:\n2 /)
  // The same point given twice appears once, and two different ones become a list.
  points = [PRICE, GOOD, GOOD]
  expect((await ask('What did we say about the roof?'))?.answer).toBe(`- ${PRICE.text}\n- ${GOOD.text}`)
})

it('says so when something isn’t there', async () => {
  points = []
  expect(await ask('Wie alt ist das Dach?')).toEqual({ answer: 'Das steht hier nicht.', sources: [] })
})

it.each([
  ['a number', { ...PRICE, text: 'It costs €14 a metre.' }],
  ['a name', { ...GOOD, text: GOOD.text.replace('Ines', 'Petra') }],
  ['a day', { ...GOOD, text: GOOD.text.replace('Dienstag', 'Mittwoch') }],
  ['a line', { ...PRICE, sources: [{ ...PRICE.sources[0], line: 4 }] }],
  ['a line that isn’t there', { ...PRICE, sources: [{ ...PRICE.sources[0], line: 9 }] }],
  ['every line', { ...PRICE, sources: [] }],
])('refuses an answer with another %s', async (_, point) => {
  // Each case changes one thing in a point that holds otherwise, so that one thing is what makes
  // the answer null.
  points = [point]
  expect(await ask('What about the roof?')).toBeNull()
})

it('reads of many notes what has to do with the question, and says where it stands', async () => {
  // These lines alone have over 16,000 characters, far more than the 5000 allowed below, so a
  // choice has to be made.
  const others = Array.from({ length: 400 }, (_, at) =>
    said('Tom', `We talked about the garden for ${at} hours.`),
  )
  points = []
  const written = [{ text: 'Mow the lawn (Tom)', sorted: 'task' as const, source: null }]
  await ask('Wann ruft Ines an?', [{ title: 'Garden', sentences: others, written }, TALK])
  const [, { content }] = server.asked.at(-1)!.messages as [object, { content: string }]
  // The write-up stands before the talk and the notes keep their order. How many garden lines are
  // chosen is left open, and with it the number of the first roof line.
  expect(content).toMatch(
    /^<lines>\n# Garden\n1 To do: Mow the lawn \(Tom\)\nTom:\n[^#]*\n# Roof\nInes:\n\d+ The/,
  )
  expect(content.length).toBeLessThan(5000)
})

it('answers in Listen, where the rules do when it fails', async () => {
  const service = await TestService.start({ languageModel: server.model })
  const reader = await service.signIn('reader@example.com')
  const text = 'The lake is deep. Nobody has found its ground.'
  const question = 'Wie tief ist der See?'
  points = [{ text: 'Sehr tief.', sources: [{ line: 1, words: 'The lake is deep' }] }]
  expect(await reader.call('POST /v1/listen/ask', { text, offset: 100, question })).toEqual({
    answer: 'Sehr tief.',
    sources: [{ start: 100, end: 117, quote: 'The lake is deep.' }],
    kind: 'answer',
  })
  // No 12 is in the cited line, so the point is refused and the rules answer with the sentence
  // itself.
  points = [{ text: '12 metres.', sources: [{ line: 1, words: 'The lake is deep' }] }]
  expect(await reader.call('POST /v1/listen/ask', { text, question: 'How deep is the lake?' })).toMatchObject(
    {
      answer: 'The lake is deep.',
    },
  )
  await service.close()
})
