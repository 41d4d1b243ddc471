/*
 * Measures how well the service tells speakers apart, on talks made with speech synthesis. For
 * each talk, `spoken` makes the turns and remembers who speaks when, `heard` lays them into one
 * recording and sends it in chunks, and `compared` holds the returned transcript against the
 * turns. Positions within the recording are counted in samples, while the service speaks of
 * milliseconds, so `RATE` stands between the two. One service serves all the talks, one after the
 * other. It needs the programs `flite` and `espeak-ng`.
 */
import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Session } from '@ravvel/contract/account'
import { CHUNK_START_HEADER, type Meeting, type Speaker, type TranscriptLine } from '@ravvel/contract/notes'
import { samplesOfWav } from '@ravvel/contract/wav'
import { atMost, type Figure } from '../../../../tests/bench/figure'
import { SpeakingService } from '../../../../tests/service'
import { startsModels } from '../../models/folders.mjs'
import { MODELS } from '../../models/table.mjs'
import { wav } from '../testing'

/** Voices of `flite`, and those of `espeak-ng` with a language. */
type Person = 'awb' | 'kal16' | 'rms' | 'slt' | 'en-us'

/**
 * Without a `side` the people are heard as `Them`, and without `short` one turn in five is a short
 * answer.
 */
interface Talk {
  people: Person[]
  turns: number
  /** The side on which they are heard. */
  side?: Speaker
  /** One turn in so many is a short answer. */
  short?: number
}

const TALKS: Record<string, Talk> = {
  'three people in a call': { people: ['slt', 'rms', 'kal16'], turns: 45 },
  'three others': { people: ['awb', 'slt', 'en-us'], turns: 45 },
  'three people with short answers': { people: ['rms', 'slt', 'awb'], turns: 60, short: 2 },
  'one person': { people: ['en-us'], turns: 40 },
  'one person for an hour': { people: ['slt'], turns: 600 },
  'three people in one room': { people: ['awb', 'rms', 'slt'], turns: 45, side: 'You' },
  'one person in a room': { people: ['rms'], turns: 40, side: 'You' },
}

/**
 * The three lists have 5, 7 and 9 entries, which share no factor, so a whole sentence comes back
 * only after 315 turns.
 */
const WHO = ['The supplier', 'Our new website', 'The customer in Leeds', 'My neighbour', 'The old server']
const WHAT = [
  'will be ready',
  'was a lot cheaper than we thought',
  'has to be checked again',
  'is still waiting for an answer',
  'costs about forty dollars for each person',
  'makes everybody nervous',
  'was discussed at length',
]
const WHY = [
  'because the plans have changed.',
  'before the summer begins.',
  'and nobody told the others about it.',
  'although we asked them twice.',
  'as far as I know.',
  'and that is good news for all of us.',
  'unless somebody has a better idea.',
  'but the price stays the same.',
  'which surprised me quite a bit.',
]
const ANSWERS = ['Yes.', 'That sounds good.', 'Okay.', 'I agree with that.', 'No, thank you.', 'Not yet.']

const execute = promisify(execFile)

/** Samples in a millisecond. */
const RATE = 16
/**
 * Twelve seconds, which are 192,000 samples.
 */
const CHUNK = 12_000 * RATE

/**
 * `start` is the position of the first sample in the whole recording, not a time in milliseconds.
 */
interface Turn {
  person: Person
  sound: Int16Array
  start: number
}

/** How many lines go to another person's voice, and whether anybody becomes several. */
export async function run(): Promise<Figure[]> {
  const service = await SpeakingService.start(process.env.RAVVEL_SPEECH_MODEL)
  const fetched = join(startsModels(), MODELS.voicePrints.name)
  // Without the fetched model the talks still run, and the service is given `undefined` in its
  // place.
  service.learnVoices(existsSync(fetched) ? fetched : undefined)
  try {
    const figures: Figure[] = []
    for (const [name, talk] of Object.entries(TALKS)) {
      const turns = await spoken(talk)
      const { transcript } = await heard(service, turns, talk.side ?? 'Them')
      const { wrong, split } = compared(transcript, turns)
      figures.push(
        {
          name: `lines in the wrong voice or in none, ${name}`,
          value: wrong,
          unit: `of ${transcript.length}`,
        },
        atMost(`people who became several, ${name}`, split, `of ${talk.people.length}`, 0),
      )
    }
    return figures
  } finally {
    // Also closes the service when a talk fails, for instance because a speech program is not
    // installed.
    await service.close()
  }
}

/**
 * Everything follows from the number of the turn, so each run has the same words, people and
 * pauses. With three people, turns 9 and 10 both come to index 9, the latter as 10 minus 1, and so
 * to the same person.
 */
async function spoken({ people, turns, short = 5 }: Talk): Promise<Turn[]> {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-speakers-'))
  const file = join(folder, 'words.wav')
  const all: Turn[] = []
  let start = 500 * RATE
  for (let turn = 0; turn < turns; turn++) {
    const one = (list: string[]) => list[turn % list.length]!
    // Now and then, somebody speaks twice in a row.
    const person = people[(turn - Math.floor(turn / 10)) % people.length]!
    // With `short` at 5, turns 1, 6 and 11 are short answers; with 2, every second turn is.
    const words = turn % short === 1 ? one(ANSWERS) : `${one(WHO)} ${one(WHAT)} ${one(WHY)}`
    // Each turn overwrites the same file, so it has to be finished and read before the next one
    // begins.
    if (person === 'en-us') await execute('espeak-ng', ['-v', person, '-w', file, words])
    else await execute('flite', ['-voice', person, '-t', words, file])
    const sound = samplesOfWav(readFileSync(file))
    all.push({ person, sound, start })
    // The pause after a turn lies between 500 and 1390 ms: turn 6 gives 500 + 780, and turn 7
    // gives 500 + 910 % 900, which is 510.
    start += sound.length + (500 + ((turn * 130) % 900)) * RATE
  }
  rmSync(folder, { recursive: true })
  return all
}

/** Sends them as the application does, and has them written up. */
async function heard(service: SpeakingService, turns: Turn[], side: Speaker): Promise<Meeting> {
  const last = turns.at(-1)!
  // A second of silence follows the last turn. Samples that no turn covers stay zero.
  const sound = new Int16Array(last.start + last.sound.length + 1000 * RATE)
  for (const turn of turns) sound.set(turn.sound, turn.start)
  const session = await service.ask('POST /test/sign-in', { email: 'listener@example.com' })
  const headers = {
    Authorization: `Bearer ${((await session.json()) as Session).accessToken}`,
    'Content-Type': 'application/json',
  }
  const id = randomUUID()
  await service.ask('POST /v1/notes', { id, startedAt: Date.now() }, headers)
  // Rounded up, so that a last piece shorter than twelve seconds is sent, too; `subarray` ends it
  // where the sound ends.
  const chunkCount = Math.ceil(sound.length / CHUNK)
  for (let index = 0; index < chunkCount; index++) {
    const heard = sound.subarray(index * CHUNK, (index + 1) * CHUNK)
    // The other channel must be there and as long, because the channel tells the service whose
    // side it hears.
    const quiet = new Int16Array(heard.length)
    await fetch(`${service.address}/v1/notes/${id}/chunks/${index}`, {
      method: 'PUT',
      headers: { ...headers, 'Content-Type': 'audio/wav', [CHUNK_START_HEADER]: `${index * 12_000}` },
      body: new Uint8Array(side === 'You' ? wav(heard, quiet) : wav(quiet, heard)),
    })
  }
  const finish = { chunkCount, typedNotes: '', endedAt: Date.now() }
  return (await service.ask(`POST /v1/notes/${id}/finish`, finish, headers)).json() as Promise<Meeting>
}

/** A voice belongs to whoever has most of its lines. */
function compared(transcript: TranscriptLine[], turns: Turn[]): { wrong: number; split: number } {
  // A line that is still called `Them` got no voice, and is counted as wrong at the end. Lines
  // without any label stay, and together form the voice with the empty name.
  const known = transcript.filter(({ label }) => label !== 'Them')
  const voices = new Map<string, Person[]>()
  for (const { label = '', startMs, endMs } of known) {
    // Shared samples of a line and a turn, negative when they lie apart. A line from 1000 to 3000
    // ms covers samples 16,000 to 48,000; with a turn from 8,000 to 40,000 it shares 24,000.
    const overlap = ({ start, sound }: Turn) =>
      Math.min(endMs * RATE, start + sound.length) - Math.max(startMs * RATE, start)
    const said = turns.reduce((best, turn) => (overlap(turn) > overlap(best) ? turn : best))
    voices.set(label, [...(voices.get(label) ?? []), said.person])
  }
  // A voice with the lines of slt, slt and rms belongs to slt and has one wrong line.
  const owners = [...voices.values()].map((people) => {
    const count = (person: Person) => people.filter((it) => it === person).length
    const owner = people.reduce((a, b) => (count(b) > count(a) ? b : a))
    return { owner, wrong: people.length - count(owner) }
  })
  // Each voice beyond the first of the same owner is a split: four voices with three owners give
  // 1.
  return {
    wrong: owners.reduce((sum, { wrong }) => sum + wrong, transcript.length - known.length),
    split: owners.length - new Set(owners.map(({ owner }) => owner)).size,
  }
}
