/*
 * Measures how well and how soon the speaking service understands speech. One service is started
 * for the whole run and hears everything in turn: recordings of people, sentences spoken by
 * synthetic voices, the people again with disturbances, and noises without words. `heardBy`
 * compares what was heard with what was said, word by word. At the end, live dictations are timed.
 * Figures made with `atMost` carry a limit; the plain error rates only inform.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { atMost, type Figure, median } from '../../../../tests/bench/figure'
import { SpeakingService } from '../../../../tests/service'
import { wav } from '../../notes/testing'
import { loudnessOf } from '../pauses'
import { BREATHS, HUMS, NOISES, recorded, TYPING } from './noises'
import { ANNOUNCED, PEOPLE, type Said, samplesIn } from './people'

/** What people might dictate on any day. Nothing is fitted to these: whoever improves hearing must not look here. */
const SENTENCES = `
The neighbours are painting their fence this weekend.
My sister moved into a smaller flat near the river.
We should order more paper before the printer runs out.
Nobody told me that the library closes early in summer.
The soup needs a little more salt and some fresh pepper.
Could somebody water the plants while we are away?
Her new boss seems friendly but rather impatient.
The bridge will stay closed until the repairs are done.
I forgot my umbrella on the bus again.
They would rather rent a car than take the train.
The children built a huge castle out of cardboard boxes.
Our supplier raised the prices without any warning.
Put the leftovers in the fridge before they spoil.
The museum has a wonderful collection of old maps.
He apologised for the noise and offered us some cake.
The second chapter explains how the engine works.
We lost the signal somewhere in the mountains.
Please leave the keys with the woman at the front desk.
Her flight was delayed because of heavy snow.
The garden looks lovely now that the roses are in bloom.
I prefer the blue curtains to the grey ones.
The teacher asked everybody to write a short poem.
Somebody parked their truck right across our driveway.
The battery lasts much longer in cold weather than I expected.
We could share a taxi from the theatre.
The dog barked all night and kept the whole street awake.
My grandfather still repairs watches in his workshop.
The survey shows that most visitors arrive by bicycle.
Remember to switch off the heating before you lock up.
The band played three more songs after midnight.
`
  .trim()
  .split('\n')

/**
 * The command line that has a program speak the words into a WAV file.
 */
type Voice = (words: string, file: string) => [program: string, ...options: string[]]

const flite =
  (voice: string): Voice =>
  (words, file) => ['flite', '-voice', voice, '-t', words, file]

const VOICES: Record<string, Voice> = {
  'flite slt': flite('slt'),
  'flite rms': flite('rms'),
  'flite awb': flite('awb'),
  'flite kal16': flite('kal16'),
  'espeak-ng': (words, file) => ['espeak-ng', '-v', 'en-us', '-w', file, words],
}

/** How many words of ordinary sentences are heard wrongly, by each voice, and how soon they are there. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-voices-'))
  const service = await SpeakingService.start(process.env.RAVVEL_SPEECH_MODEL)
  const wrong = async (name: string, said: Said[]): Promise<Figure> => ({
    name: `words that are heard wrongly, ${name}`,
    value: (await heardBy(service, said)).wrong,
    unit: '%',
  })
  try {
    // Without recordings there are no words to divide by, and the rate would be NaN.
    const figures = PEOPLE.length > 0 ? [await wrong('people', PEOPLE)] : []
    for (const [name, voice] of Object.entries(VOICES)) {
      // Each voice writes over the files of the one before, so its sentences have to be heard
      // before the next voice speaks.
      const said = SENTENCES.map((words, index) => {
        const file = join(folder, `${index}.wav`)
        const [program, ...options] = voice(words, file)
        execFileSync(program, options)
        return { file, words }
      })
      figures.push(await wrong(name, said))
    }
    // One after the other, so that nothing else keeps the service busy while the waits are timed.
    return [...figures, ...(await disturbed(service)), ...(await waits(service))]
  } finally {
    await service.close()
    rmSync(folder, { recursive: true })
  }
}

/**
 * The index of the recording lets a change take another kind of disturbance for each, and the same
 * one in each run.
 */
type Change = (samples: Int16Array, index: number) => Int16Array

/** How many recordings were no words at all, and how many of the words were wrong. */
async function heardBy(
  service: SpeakingService,
  said: Said[],
  change: Change = (samples) => samples,
): Promise<{ unheard: number; wrong: number }> {
  let [unheard, wrong, all] = [0, 0, 0]
  for (const [index, { file, words }] of said.entries()) {
    const samples = change(samplesIn(file), index)
    const heard = wordsIn(await service.understand(wav(samples, samples)))
    if (heard.length === 0) unheard++
    // Words are summed over all recordings before dividing, so a long sentence weighs more than a
    // short one: 3 differences in 60 words are 5 %. Words that were added count too, so it can
    // pass 100 %.
    wrong += differences(wordsIn(words), heard)
    all += wordsIn(words).length
  }
  return { unheard, wrong: (100 * wrong) / all }
}

/** What happens around the words of people, and makes nobody deaf. */
const DISTURBANCES: Record<string, Change> = {
  'after a second of typing': (samples, index) => joined(recorded(oneOf(TYPING, index), -16), samples),
  'after a breath': (samples, index) => joined(recorded(oneOf(BREATHS, index), -22), samples),
  'while something hums': (samples, index) => {
    // The hums last a second, so they start again at sample 16000 for as long as the recording
    // goes on. At -30 dB they add at most about 1036 to a sample.
    const hum = recorded(oneOf(HUMS, index), -30)
    return samples.map((sample, at) => sample + hum[at % hum.length]!)
  },
  'at −45 dBFS': (samples) => {
    // Measures by the loud parts, as pauses would pull an average down: of 200 values in falling
    // order it takes the one at index 10, which only the loudest twentieth exceeds. That value is
    // brought to `QUIET`, about 184. If it was 1840, each sample shrinks to a tenth.
    const loudness = loudnessOf(Buffer.from(samples.buffer)).toSorted((a, b) => b - a)
    const loud = loudness[Math.floor(loudness.length / 20)]!
    return samples.map((sample) => Math.round((sample * QUIET) / loud))
  },
}
const QUIET = 32_768 * 10 ** (-45 / 20)
/** So many more of their words may be wrong then. */
const POINTS = 2

/**
 * Goes round the kinds: with three of them, recording 4 gets the second.
 */
const oneOf = <T>(kinds: Record<string, T>, index: number): T =>
  Object.values(kinds)[index % Object.keys(kinds).length]!

const joined = (...parts: Int16Array[]): Int16Array => Int16Array.from(parts.flatMap((part) => [...part]))

async function disturbed(service: SpeakingService): Promise<Figure[]> {
  const people = [...PEOPLE, ...ANNOUNCED]
  if (people.length === 0) return []
  // The same people without any disturbance. Only what is added to their errors counts below, so
  // recordings that are hard to understand anyway don't spoil the figure.
  const undisturbed = await heardBy(service, people)
  const figures: Figure[] = []
  for (const [name, change] of Object.entries(DISTURBANCES)) {
    const { unheard, wrong } = await heardBy(service, people, change)
    figures.push(
      atMost(`people who are not heard ${name}`, unheard, `of ${people.length}`, 0),
      atMost(`more of their words are wrong ${name}`, wrong - undisturbed.wrong, 'points', POINTS),
    )
  }
  const heard: string[] = []
  for (const [name, noise] of Object.entries(NOISES)) {
    const samples = recorded(noise)
    // An empty text means that no words were heard. The names of the others go into the figure, to
    // show which noise was mistaken.
    if (await service.understand(wav(samples, samples))) heard.push(name)
  }
  const kinds = `of ${Object.keys(NOISES).length}`
  return [
    ...figures,
    atMost(['noises that are taken for words', ...heard].join(', '), heard.length, kinds, 0),
  ]
}

/** Recordings of about so many seconds. */
const LENGTHS: Record<number, number[][]> = {
  3: [[1], [4]],
  10: [
    [0, 1],
    [0, 4],
    [3, 4],
  ],
}
/** The application goes on recording for so long after the key. */
const TAIL = Buffer.alloc(280 * 32)
/**
 * Divisible by the two sets of the short length and the three of the long one, so each set is
 * heard equally often: 6 and 4 times.
 */
const RUNS = 12

/** From the end of a person's recording to its final text, while a dictation is live. */
async function waits(service: SpeakingService): Promise<Figure[]> {
  if (PEOPLE.length === 0) return []
  const samples = (at: number) => Buffer.from(samplesIn(PEOPLE[at]!.file).buffer)
  const figures: Figure[] = []
  for (const [seconds, sets] of Object.entries(LENGTHS)) {
    const runs: number[] = []
    for (let run = 0; run < RUNS; run++) {
      const said = sets[run % sets.length]!.map(samples)
      // Waits for each dictation before the next begins; side by side they would slow each other
      // down.
      runs.push(await service.wait(Buffer.concat([...said, TAIL])))
    }
    figures.push(
      atMost(`final text of ${seconds} s of speech, median`, median(runs), 'ms after its end', 300),
    )
    figures.push(
      atMost(`final text of ${seconds} s of speech, longest`, Math.max(...runs), 'ms after its end', 500),
    )
  }
  return figures
}

/**
 * Case and punctuation don't count as mistakes: 'The soup, please.' gives 'the', 'soup' and
 * 'please'. A text without words gives an empty list.
 */
const wordsIn = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}'’]+/gu) ?? []

/** The fewest words to add, leave out or exchange to make one text of the other. */
function differences(said: string[], heard: string[]): number {
  // `row[at]` is the cost of turning the words said so far into the heard ones up to `at`. Before
  // any word is said, each heard word is one to add.
  let row = heard.map((_, index) => index + 1)
  said.forEach((word, index) => {
    // `left` starts as the cost when nothing was heard: all the words so far left out. `above` is
    // the same for one word less.
    let [left, above] = [index + 1, index]
    row = row.map((over, at) => {
      // Add the heard word, leave out the said one, or exchange them, which is free when they are
      // equal. For 'the red car' heard as 'the car', the rows are [0, 1], [1, 1] and [2, 1], so
      // the answer is 1.
      const best = Math.min(left + 1, over + 1, above + (word === heard[at] ? 0 : 1))
      ;[left, above] = [best, over]
      return best
    })
  })
  // When nothing was heard the row is empty, and every word said is missing.
  return row.at(-1) ?? said.length
}
