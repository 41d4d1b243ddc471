/*
 * Checks how a talk is read in pieces and put together as minutes, against a local server that
 * answers whatever `play` holds at that moment. The short talk shows which items are kept or
 * refused by comparing them with the lines they name. The long one shows what is read ahead, read
 * again or given up, mostly by the number of requests that reach the server.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { minutesOf, TalkReader } from './talks'
import { type Asked, playModel } from './testing'

const line = (speaker: 'You' | 'Them', text: string, startMs = 0) => ({
  speaker,
  text,
  startMs,
  endMs: 0,
  chunk: 0,
})
const TALK = [
  line('Them', 'Could somebody order forty chairs by Friday, Ines?'),
  line('You', 'I can do that.'),
  line('Them', 'Then we meet in the small hall.'),
]
const CHAIRS = {
  kind: 'task',
  text: 'Order 40 chairs by Friday',
  owner: 'You',
  sources: [
    { line: 1, words: 'order forty chairs by Friday' },
    { line: 2, words: 'I can do that' },
  ],
}
const HALL = {
  kind: 'decision',
  text: 'Meet in the small hall',
  owner: null,
  sources: [{ line: 3, words: 'we meet in the small hall' }],
}
const SMALL = { ...HALL, kind: 'point', text: 'The hall is small.' }

let play: (asked: Asked) => Promise<object> | object
let server: Awaited<ReturnType<typeof playModel>>
let reader: TalkReader
beforeEach(async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  server = await playModel((asked) => play(asked))
  // A reader keeps its readings by the text of their lines. If the tests shared one, `TALK` would
  // be answered from an earlier test and `play` never asked.
  reader = new TalkReader(server.model)
})
afterEach(() => server.close())

const found = async (...items: object[]) => {
  play = () => ({ topic: 'Chairs', items })
  // All lines of `TALK` start at 0, so they make a single piece.
  const [piece] = await reader.read(TALK, { withinMs: 2000 })
  return piece!.found!.map(({ said, ...it }) => ({ ...it, said: said.map(({ text }) => text) }))
}

// The model gives `HALL` twice, but one decision is left, since items with the same text count
// once.
it('keeps what was settled and promised, by whom, and where it was said', async () => {
  expect(await found(CHAIRS, HALL, HALL)).toEqual([
    { kind: 'task', text: CHAIRS.text, owner: 'You', said: [TALK[0]!.text, TALK[1]!.text] },
    { kind: 'decision', text: HALL.text, owner: null, said: [TALK[2]!.text] },
  ])
})

it.each([
  ['number', { ...CHAIRS, text: 'Order 14 chairs by Friday' }],
  ['day', { ...CHAIRS, text: 'Order 40 chairs by Monday' }],
  ['name', { ...CHAIRS, text: 'Order 40 chairs with Petra' }],
  ['owner', { ...CHAIRS, owner: 'Petra' }],
  ['owner among those who are there', { ...CHAIRS, owner: 'Them' }],
  ['line', { ...HALL, sources: [{ line: 2, words: 'we meet in the small hall' }] }],
  ['line that isn’t there', { ...HALL, sources: [{ line: 30, words: 'we meet in the small hall' }] }],
])('refuses what has another %s', async (_, item) => {
  expect(await found(item, SMALL)).toMatchObject([{ text: SMALL.text }])
})

it('leaves to the rules what the model has found nothing true in', async () => {
  play = () => ({ topic: 'Meeting', items: [{ ...HALL, text: 'Meet on Monday' }] })
  const pieces = await reader.read([line('You', 'We decided to meet on Friday.')], { withinMs: 2000 })
  expect(minutesOf(pieces).decisions).toMatchObject([{ text: 'Meet on Friday' }])
})

const MINUTE = 60_000
/** Half an hour, with a line every six seconds. */
const LONG = Array.from({ length: 300 }, (_, at) =>
  line('Them', `We talked about the ${at}th chair for a while.`, (at * MINUTE) / 10),
)
/** In each piece, its last line is a task. */
const lastLine = ({ messages }: Asked) => {
  // The last heading of the form "name:" is the speaker of the last line, because a name is
  // written only where the speaker changes.
  const owner = messages[1]!.content.match(/^.+(?=:$)/gm)!.at(-1)
  const [number, text] = /(\d+) ([^\n]*)\n<\/lines>$/.exec(messages[1]!.content)!.slice(1)
  const sources = [{ line: Number(number), words: text! }]
  return { topic: 'Chairs', items: [{ kind: 'task', text: 'Talk about a chair', owner, sources }] }
}

it('reads a long talk while it goes on, and knows by its end who said what', async () => {
  play = lastLine
  // Pieces are three minutes, so 30 lines each. After 100 lines two are begun: the third ends at
  // 534 s, which is not yet before 594 − 60 s. After 200 lines there are six, after 290 nine; the
  // tenth is still growing.
  for (const count of [100, 200, 290]) reader.ahead(LONG.slice(0, count))
  await vi.waitFor(() => expect(server.asked.length).toBe(9))
  const named = LONG.map((it, at) => ({ ...it, label: at < 50 ? 'Ines' : 'Speaker 3' }))
  // One was heard late.
  named.splice(40, 0, { ...line('You', 'Really?', 4 * MINUTE), label: 'You' })
  const { tasks } = minutesOf(await reader.read(named, { withinMs: 5000 }))
  expect(tasks.map(({ owner }) => owner)).toEqual(['Ines', ...Array(9).fill('Speaker 3')])
  // Nine from before, one for the second piece, whose text the late line has changed, and one for
  // the tenth, complete only now.
  expect(server.asked.length).toBe(11)
})

it('leaves to the rules what nobody has read in time', async () => {
  // A request is in `asked` before it is played, so the first two are answered and the third
  // outlasts the 300 ms.
  play = (asked) => (server.asked.length < 3 ? lastLine(asked) : pause(5000, {}))
  const talk = [...LONG.slice(0, 70), line('You', 'I will send the list tomorrow.', 7 * MINUTE)]
  const pieces = await reader.read(talk, { withinMs: 300 })
  expect(pieces.map(({ found }) => found !== null)).toEqual([true, true, false])
  const { tasks, said } = minutesOf(pieces)
  expect(tasks.map(({ text }) => text)).toEqual([
    'Talk about a chair',
    'Talk about a chair',
    'Send the list tomorrow',
  ])
  // The third piece has ten lines of the long talk and the promise. The three lines that it
  // repeats from the second piece are already told.
  expect(said).toHaveLength(11)
})
