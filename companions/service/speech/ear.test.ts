/*
 * Tests how the ear cuts sound into pieces for a model and makes sentences with times out of the
 * answers. No real model is asked: hums stand for speech, and a function answers with fixed texts,
 * noting in some tests how many seconds it was given. So the tests can tell what is cut off, where
 * it is cut, what is joined again and how often the model is asked.
 */
import { expect, it } from 'vitest'
import { Ear } from './ear'
import type { Heard } from './phrases'

const SECOND = 16_000

/** A hum for each number above 0, silence for those below, in seconds. */
function sound(parts: number[], noise = 0, loudness = 6000): Buffer {
  // The sine of a square jumps about like noise, yet is the same in each run. It lies under the
  // hums as well as the silences.
  const samples = parts.flatMap((seconds) =>
    Array.from({ length: Math.abs(seconds) * SECOND }, (_, at) =>
      Math.round((seconds > 0 ? loudness * Math.sin(at / 5) : 0) + noise * Math.sin(at * at)),
    ),
  )
  return Buffer.from(Int16Array.from(samples).buffer)
}

/** An ear whose model answers the same each time; `asked` is how many seconds it was given. */
function ear(text: string, onHeard?: (heard: Heard) => void) {
  const asked: number[] = []
  const read = async (samples: Buffer) => {
    // Two bytes a sample, so 32000 bytes are one second.
    asked.push(samples.length / 2 / SECOND)
    return text
  }
  return { ear: new Ear(read, onHeard), asked }
}

it.each([
  ['silence', 0],
  ['a steady noise', 500],
])('gives the model speech with little of the %s around it', async (_, noise) => {
  const { ear: mine, asked } = ear('Good morning. We begin at nine.')
  // Speech lasts from 3 to 4 s and from 5.5 to 7.5 s. The model gets less than 4 s for these 4.5,
  // so the pause between is shortened too.
  mine.hear(sound([-3, 1, -1.5, 2, -3], noise))
  const said = await mine.finish()
  expect(asked).toHaveLength(1)
  expect(asked[0]).toBeGreaterThan(3.3)
  expect(asked[0]).toBeLessThan(4)
  expect(said.map(({ text }) => text)).toEqual(['Good morning.', 'We begin at nine.'])
  const times = said.flatMap(({ startMs, endMs }) => [startMs!, endMs!])
  // The times must be those of the whole recording, not of the shortened piece that the model was
  // given.
  for (const [place, ms] of [3000, 4000, 5500, 7500].entries())
    expect(Math.abs(times[place]! - ms), `${times}`).toBeLessThanOrEqual(40)
})

it.each([
  ['Good morning. We begin at nine.', [0, 6600]],
  ['We are late. Go on. We begin at nine.', [0, 1170, 6600]],
])('lets one sentence begin after a long pause: %s', async (text, starts) => {
  const { ear: mine } = ear(text)
  // The second hum begins at 1.6 + 5 = 6.6 s. Whatever the number of sentences, just the last one
  // starts there; the others share the first 1.6 s.
  mine.hear(sound([1.6, -5, 2]))
  const said = await mine.finish()
  expect(said).toHaveLength(starts.length)
  for (const [at, { startMs }] of said.entries())
    expect(Math.abs(startMs! - starts[at]!)).toBeLessThanOrEqual(40)
})

it('never gives it more than it can take, and loses nothing', async () => {
  const { ear: mine, asked } = ear('On and on')
  mine.hear(sound([70]))
  await mine.finish()
  // 70 s need several pieces. Together they may be longer than the recording, but not shorter, or
  // something would be lost.
  expect(Math.max(...asked)).toBeLessThan(20)
  expect(asked.reduce((sum, it) => sum + it)).toBeGreaterThanOrEqual(70)
})

it('has read everything when somebody stops after a short silence', async () => {
  const heard: Heard[] = []
  const { ear: mine, asked } = ear('See you there.', (it) => heard.push(it))
  mine.hear(sound([1, -0.2]))
  // Reading goes on in the background, so the test waits for it. The text may still change, and no
  // phrase is final yet.
  await expect.poll(() => heard).toEqual([{ phrases: [], changing: 'See you there.' }])
  mine.hear(sound([1, -0.2]))
  await expect.poll(() => heard.length).toBe(2)
  const before = asked.length
  expect(await mine.finish()).toMatchObject([{ text: 'See you there.' }])
  // The last reading already covers all that was said, so finishing must not ask the model again.
  expect(asked).toHaveLength(before)
})

it('reads a sentence whole in which somebody thinks for a moment', async () => {
  const { ear: mine, asked } = ear('We could go to the lake, and swim.')
  mine.hear(sound([6, -0.6, 3]))
  await mine.finish()
  expect(asked).toHaveLength(1)
})

it('joins what was cut within a sentence', async () => {
  // Each reading takes the next answer, so this also relies on the sound being cut into exactly
  // these four pieces, in order.
  const said = ['We went there with.', 'The children of.', 'Tom, who had to.', 'It was fun.']
  const mine = new Ear(async () => said.shift()!)
  mine.hear(sound([9, -1, 9, -1, 9, -1, 2]))
  expect((await mine.finish()).map(({ text }) => text)).toEqual([
    'We went there with the children of Tom, who had to.',
    'It was fun.',
  ])
})

it.each([
  [
    'We waited for you. | At the other station.',
    'waited for you at the other',
    'We waited for you at the other station.',
  ],
  ['We waited for you. | At the other station.', 'waited for you. At the other', null],
  ['All that worries me. | Is the date?', 'that worries me is the date.', 'All that worries me is the date.'],
  ['I bought the tickets. | Is the hotel booked?', 'bought the tickets is the hotel', null],
  ['The reason I’m calling. | Is the date?', 'I’m calling is the', 'The reason I’m calling is the date.'],
  ['The problem is solved. | Is the hotel booked?', 'is solved is the hotel', null],
])('hears across a cut whether the sentence goes on: %s “%s”', async (pieces, across, sentence) => {
  const said = pieces.split(' | ')
  // A copy, as `said` gets a third answer below and is emptied by the readings. Without a sentence
  // to expect, both pieces have to stay as they are.
  const sentences = sentence ? [sentence] : [...said]
  // The third reading is the one across the cut. Its words decide whether the two pieces become
  // one sentence.
  said.push(across)
  const mine = new Ear(async () => said.shift()!)
  mine.hear(sound([9, -1, 2]))
  expect((await mine.finish()).map(({ text }) => text)).toEqual(sentences)
})

it('takes what follows a long pause in a call for another answer', async () => {
  const said = ['I am glad to hear that.', 'They are on the.', 'Kitchen table.']
  const mine = new Ear(async () => said.shift()!, undefined, 1500)
  // Both pauses last 2 s and both cut, but an answer that breaks off in the middle of a sentence
  // is still joined with the next.
  mine.hear(sound([2, -2, 2, -2, 1]))
  expect((await mine.finish()).map(({ text }) => text)).toEqual([
    'I am glad to hear that.',
    'They are on the kitchen table.',
  ])
})

it('hears what is said after a second of typing', async () => {
  const typing = sound([1], 0, 2000)
  const mine = new Ear(async (piece) => {
    const samples = new Int16Array(new Uint8Array(piece).buffer)
    const start = samples.findIndex(Boolean)
    // This model is deaf to a piece that starts with the typing: it looks at the first tenth of a
    // second after any zeros. The typing reaches 2000 at most, the voice 6000.
    return Math.max(...samples.subarray(start, start + SECOND / 10)) > 2000 ? 'Good morning.' : ''
  })
  mine.hear(Buffer.concat([typing, sound([-0.3, 2])]))
  expect(await mine.finish()).toMatchObject([{ text: 'Good morning.', startMs: 1300, endMs: 3300 }])
})

it('hears the soft words of a quiet voice, but no room in which nobody speaks', async () => {
  const { ear: mine, asked } = ear('Good morning.')
  const soft = sound([1], 0, 60)
  mine.hear(Buffer.concat([sound([-1]), soft, sound([1], 0, 200), soft]))
  await mine.finish()
  // All three seconds of sound are given to the model, the soft ones at 60 included, because they
  // lie next to something louder. Alone, the same soft sound is not even passed on.
  expect(asked[0]).toBeGreaterThan(3)
  const { ear: other, asked: never } = ear('Good morning.')
  other.hear(soft)
  expect(await other.finish()).toEqual([])
  expect(never).toEqual([])
})

it('hears a short answer after a long silence, and not how the microphone hisses', async () => {
  const { ear: mine, asked } = ear('No i forgot.')
  mine.hear(sound([-10, 0.5, -6], 90))
  expect(await mine.finish()).toMatchObject([{ text: 'No I forgot.', startMs: 10_000, endMs: 10_500 }])
  expect(asked).toHaveLength(1)
  // A few words are understood better with more silence around them.
  expect(asked[0]).toBeGreaterThan(1.3)
  expect(asked[0]).toBeLessThan(1.5)
})

it('asks once more for a longer text without marks', async () => {
  const { ear: mine, asked } = ear('we will see what we can do about it')
  mine.hear(sound([2]))
  await mine.finish()
  // The answer is the same the second time, and the ear leaves it at that.
  expect(asked).toHaveLength(2)
})
