/*
 * Checks how lines are given to voices by their prints, from the plainest input to the most
 * lifelike. Prints drawn as angles test the rules one by one, long noisy prints test that the
 * number of people comes out right, and speech made by the flite program tests the threshold SAME.
 * That last test needs flite installed, and writes its model and sound to a temporary folder.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { samplesOfWav } from '@ravvel/contract/wav'
import { expect, it } from 'vitest'
import { writePrintModel } from '../speech/testing/voice-prints'
import { VoicePrinter } from '../speech/voice-printer'
import { alone, both, SAME, type Said, sameness, voicesOf } from './likeness'

/** Who speaks for how many seconds, and sounds like which angle: people are 90° apart. */
const said = (angle: number, seconds: number, voice?: string | null): Said => ({
  print: {
    numbers: Float32Array.of(Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)),
    spokenMs: seconds * 1000,
  },
  voice,
})
/**
 * As directions, Anna and Ben have nothing in common, and Cleo is Anna's opposite. An angle added
 * to a name is how far a line strays from that person's voice.
 */
const [ANNA, BEN, CLEO] = [0, 90, 180]

// Ben at 50° is 40° from himself and 50° from Anna, so the short answer is his. His 8 and 1
// seconds stay below ten and get no voice, while Cleo's 9 and 1 just reach it. Voices passed in
// keep their names, so a newcomer beside s1 and s2 becomes s3.
it.each<[string, Said[], (string | null)[]]>([
  [
    'in the order in which they first speak, though another one said more',
    [said(ANNA, 10), said(BEN, 30), said(CLEO, 12), said(ANNA + 20, 4)],
    ['s1', 's2', 's3', 's1'],
  ],
  [
    'a short answer to the voice that it is nearest to, whoever speaks around it',
    [said(ANNA, 10), said(BEN - 40, 1), said(ANNA, 5), said(BEN, 10)],
    ['s1', 's2', 's1', 's2'],
  ],
  [
    'nobody who said less than ten seconds in all',
    [said(ANNA, 20), said(BEN, 8), said(BEN, 1), said(CLEO, 9), said(CLEO, 1)],
    ['s1', null, null, 's2', 's2'],
  ],
  ['one person as one voice, however little they say', [said(ANNA, 3), said(ANNA + 50, 1)], ['s1', 's1']],
  ['short answers alone as one voice', [said(ANNA, 1), said(BEN, 2), said(ANNA, 2)], ['s1', 's1', 's1']],
  ['nobody where too little was heard', [{ print: { numbers: Float32Array.of(), spokenMs: 90 } }], [null]],
  [
    'whoever is known by their voice, also after a break, and newcomers by the next ones',
    [said(BEN, 20, 's2'), said(ANNA, 2, 's1'), said(CLEO, 20), said(ANNA, 20), said(BEN, 1, null)],
    ['s2', 's1', 's3', 's1', 's2'],
  ],
  [
    'two known voices as two, however alike they are',
    [said(ANNA, 20, 's1'), said(ANNA + 10, 20, 's2'), said(ANNA + 9, 5)],
    ['s1', 's2', 's2'],
  ],
])('takes %s', (_, lines, voices) => expect(voicesOf(lines)).toEqual(voices))

/** By chance, but always the same: between -1 and 1. */
function chance(at: number): number {
  // Only the digits after the point are kept, from 0 up to 1, then stretched: 0.75 becomes 0.5. A
  // failure thus comes back the same on each run.
  const number = Math.sin(at) * 43_758
  return 2 * (number - Math.floor(number)) - 1
}

it.each([1, 3])('takes %i for as many in an hour on a bad connection, with noises', (people) => {
  const hour = Array.from({ length: 500 }, (_, line): Said => {
    // One line in 25 is noise, 20 in all. They make up a minute together, but are as unlike each
    // other as they are unlike the people, so they mustn't become a voice.
    const isNoise = line % 25 === 24
    const numbers = Float32Array.from({ length: 192 }, (_, at) => {
      // Each person has one number of their own, raised by 6. The chance in all 192 together has a
      // length of about 8, so two lines of one person have a cosine of only about 36 / 100.
      const own = !isNoise && at === line % people ? 6 : 0
      return own + chance(192 * line + at)
    })
    return { print: { numbers, spokenMs: isNoise ? 3000 : 1000 * (1 + (line % 9)) } }
  })
  expect(new Set(voicesOf(hour).filter(Boolean)).size).toBe(people)
})

/** The tests' model stands in for the real one, to whom people are as alike and as different. */
it('draws the line between what one voice says and what two say', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-voices-'))
  const file = join(folder, 'words.wav')
  const model = join(folder, 'model.onnx')
  writePrintModel(model)
  const printer = await VoicePrinter.load(model)
  // One file serves for each sentence in turn, which works because it is read before the next is
  // spoken.
  const spoken = (voice: string, words: string) => {
    execFileSync('flite', ['-voice', voice, '-t', words, file])
    return alone({ print: printer.print(Buffer.from(samplesOfWav(readFileSync(file)).buffer)) })
  }
  // Four voices with two sets of words make eight entries, each joined from the prints of two
  // sentences.
  const people = ['kal16', 'awb', 'rms', 'slt'].flatMap((voice) =>
    WORDS.map((words) => ({ voice, said: words.map((it) => spoken(voice, it)).reduce(both) })),
  )
  rmSync(folder, { recursive: true })
  for (const one of people)
    for (const other of people.filter((it) => it !== one))
      if (one.voice === other.voice) expect(sameness(one.said, other.said)).toBeGreaterThan(SAME + 0.3)
      else expect(sameness(one.said, other.said)).toBeLessThan(SAME - 0.1)
})

/**
 * The two sets share no sentence, so entries of one voice are alike by the voice and not by what
 * it says.
 */
const WORDS = [
  [
    'The bridge will stay closed until the repairs are done.',
    'My grandfather still repairs watches in his workshop.',
  ],
  [
    'We should order more paper before the printer runs out.',
    'The survey shows that most visitors arrive by bicycle.',
  ],
]
