/*
 * Tests how voices are told apart, named and given their tasks, on synthetic speech. The
 * recogniser is a stub that answers `next` whatever it hears, while the voice prints are taken
 * from the sound itself, so words and voices can be set independently. A Talk speaks each sentence
 * with flite, sends it as one chunk and then finishes the note. `next` and `hasModel` are shared
 * by the whole file, so the tests have to run one after the other.
 */
import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Meeting, Speaker } from '@ravvel/contract/notes'
import { samplesOfWav } from '@ravvel/contract/wav'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Someone } from '../accounts/testing'
import { BYTES_PER_MS } from '../speech/pauses'
import type { Recogniser } from '../speech/recogniser'
import { writePrintModel } from '../speech/testing/voice-prints'
import { VoicePrinter } from '../speech/voice-printer'
import type { VoicePrints } from '../speech/voice-prints'
import { Meetings } from './testing'

const folder = mkdtempSync(join(tmpdir(), 'ravvel-speakers-'))
/**
 * Counted in samples: at 16 per millisecond this is one second of silence after the words.
 */
const PAUSE = 16_000

let meetings: Meetings
let ada: Someone
/** What is understood next, whole. */
let next = ''
/** The model for voices may arrive while somebody speaks. */
let hasModel = true

beforeAll(async () => {
  writePrintModel(join(folder, 'model.onnx'))
  const printer = await VoicePrinter.load(join(folder, 'model.onnx'))
  const voicePrints = {
    // The flag is looked up at each call, so a test can take the model away and bring it back
    // without a new service. Null means that there is no print.
    of: async (samples: Buffer) => (hasModel ? printer.print(samples) : null),
    close() {},
  }
  // One phrase covers the whole chunk, so each sentence becomes one line of the transcript.
  const understand = async (samples: Buffer) => [
    { text: next, language: 'en', pauseMs: 1000, startMs: 0, endMs: samples.length / BYTES_PER_MS },
  ]
  meetings = await Meetings.start({
    voicePrints: voicePrints as unknown as VoicePrints,
    recogniser: { understand, close() {} } as unknown as Recogniser,
  })
  ada = await meetings.service.signIn('ada@example.com')
  await ada.call('PATCH /v1/me', { name: 'Ada King' })
})

afterAll(async () => {
  await meetings.service.close()
  rmSync(folder, { recursive: true })
})

/** Somebody with a voice of `flite`, and what they say. */
type Said = [voice: string, words: string]

/** A meeting, or more of one: everybody in turn, heard from the computer or by the microphone. */
class Talk {
  readonly id = randomUUID()
  private index = 0
  private startMs = 0

  /**
   * A second call on the same Talk resumes the recording: the id stays, and index and start time
   * go on from where the last call ended. That is why `chunkCount` is the total so far and not the
   * number of sentences in this call.
   */
  async goesOn(speaker: Speaker, said: Said[], typedNotes = ''): Promise<Meeting> {
    await ada.call('POST /v1/notes', { id: this.id, startedAt: meetings.service.now() })
    for (const [voice, words] of said) {
      // Has to be set before the chunk is sent, because the stub reads it when the sound arrives.
      next = words
      const sound = spoken(voice, words)
      const { id, startMs } = this
      await meetings.send(ada, { id, index: this.index++, startMs, speaker, sound })
      // `spoken` makes the length a multiple of 16, so this stays a whole number of milliseconds.
      this.startMs += sound.length / 16
    }
    const body = { chunkCount: this.index, typedNotes, endedAt: meetings.service.now() }
    return ada.call<Meeting>(`POST /v1/notes/${this.id}/finish`, body)
  }

  named = (voice: string, name: string | null) =>
    ada.call<Meeting>(`PUT /v1/notes/${this.id}/speakers/${voice}`, { name })
}

function spoken(voice: string, words: string): Int16Array {
  const file = join(folder, 'words.wav')
  execFileSync('flite', ['-voice', voice, '-t', words, file])
  const samples = samplesOfWav(readFileSync(file))
  // Rounds up to whole milliseconds: 40,001 samples of speech and the pause are 56,001, which
  // becomes 3501 × 16 = 56,016. What the speech doesn't fill stays zero, which is the silence at
  // the end.
  const sound = new Int16Array(Math.ceil((samples.length + PAUSE) / 16) * 16)
  sound.set(samples)
  return sound
}

const labels = ({ transcript }: Meeting) => transcript.map(({ label }) => label)
const owners = ({ writeup }: Meeting) => writeup!.actionItems.map(({ text, owner }) => `${text}: ${owner}`)

/**
 * The first sentence holds the introduction from which 'Jonas' is suggested, and the last a
 * promise that becomes a task. The other two people promise something as well, but don't introduce
 * themselves.
 */
const JONAS: Said[] = [
  [
    'rms',
    'Hello everybody. This is Jonas from the office in Madrid, and I am glad that we all found the time.',
  ],
  ['rms', 'Since the manager went on holiday, the new website is still waiting for an answer.'],
  ['rms', 'I will send the contract to the bank tomorrow.'],
]
const MIRA: Said[] = [
  ['slt', 'The people from support have worked on the second printer for more than a week by now.'],
  [
    'slt',
    'It was a lot cheaper than we thought before the summer, and that is good news for all of us here.',
  ],
  ['slt', 'I will call the museum on Friday.'],
]
const TOM: Said[] = [
  ['awb', 'A small company from Norway has asked us twice for the plans of the first floor.'],
  ['awb', 'They need them before the summer begins, as far as I know, or the price will change.'],
  ['awb', 'I will print the plans today.'],
]
/** One after the other, again and again. */
const inTurn = (...people: Said[][]): Said[] => people[0]!.flatMap((_, at) => people.map((said) => said[at]!))

it('three people in a call are three voices, each with its tasks and its name', async () => {
  const talk = new Talk()
  // A single sentence beside three known voices is too little to make a fourth: the line stays
  // 'Them' and its task has no owner.
  const guest: Said[] = [['kal16', 'I will order the new chairs for the first floor on Monday.']]
  const meeting = await talk.goesOn('Them', [...inTurn(JONAS, MIRA, TOM), ...guest])
  const three = ['Speaker 2', 'Speaker 3', 'Speaker 4']
  expect(labels(meeting)).toEqual([...three, ...three, ...three, 'Them'])
  expect(meeting.speakers).toMatchObject([
    { id: 's1', label: 'Speaker 2', suggestions: ['Jonas'], turns: 3 },
    { id: 's2', label: 'Speaker 3', suggestions: [], turns: 3 },
    { id: 's3', label: 'Speaker 4', suggestions: [], turns: 3 },
  ])
  expect(owners(meeting)).toEqual([
    'Send the contract to the bank tomorrow: Speaker 2',
    'Call the museum on Friday: Speaker 3',
    'Print the plans today: Speaker 4',
    'Order the new chairs for the first floor on Monday: null',
  ])
  const named = await talk.named('s2', 'Mira')
  expect(owners(named)[1]).toBe('Call the museum on Friday: Mira')

  // Once the recording is resumed, the guest says enough to be known.
  const more = await talk.goesOn('Them', [
    ['kal16', 'The training on Monday was moved to the building right beside the old station, by the way.'],
    ['slt', 'No problem.'],
    ['kal16', 'The museum has called me as well, and they say that everybody there is nervous about it.'],
  ])
  // The first nine labels stay, with Mira's name in them. The tenth is the guest's sentence from
  // before the break, which now gets a voice too, and even the short 'No problem.' goes to Mira.
  expect(labels(more)).toEqual([...labels(named).slice(0, 9), 'Speaker 5', 'Speaker 5', 'Mira', 'Speaker 5'])
})

it('a name that is taken back leaves everybody else’s tasks alone', async () => {
  const talk = new Talk()
  // Everybody is heard by the microphone here, with no line from the computer, so the voices are
  // told apart instead of all being 'You'. The typed note gives a task that belongs to no voice.
  const before = owners(await talk.goesOn('You', inTurn(JONAS, MIRA), '- I will order a cake.'))
  expect(before).toEqual([
    'Order a cake: You',
    'Send the contract to the bank tomorrow: Speaker 2',
    'Call the museum on Friday: Speaker 3',
  ])
  // The account is named 'Ada King', and the first name is enough to make a voice the person's
  // own.
  await talk.named('s1', 'Ada')
  const mine = before.map((task) => task.replace(/Speaker \d/, 'You'))
  expect(owners(await talk.named('s2', 'Ada'))).toEqual(mine)
  // Both voices were 'You' by now, just like the typed task, so the label alone can't tell whose
  // task it is. Only the one of s2 may go back to 'Speaker 3'.
  expect(owners(await talk.named('s2', null))).toEqual([mine[0], mine[1], before[2]])
  const { enhancedLines } = await talk.named('s1', null)
  expect(enhancedLines!.map(({ text }) => text)).toContain('Order a cake (You)')
})

it('one person alone stays one voice, however little they say', async () => {
  const alone = await new Talk().goesOn('Them', MIRA)
  expect(alone.speakers).toMatchObject([{ id: 's1', label: 'Speaker 2', turns: 3 }])
  const short = await new Talk().goesOn('Them', [['kal16', 'I will call you tomorrow.']])
  // Unlike the guest's one sentence in the first test, this one has an owner, since nobody else is
  // heard.
  expect(owners(short)).toEqual(['Call them tomorrow: Speaker 2'])
})

it('whoever spoke before the model was here stays with all others one voice', async () => {
  const talk = new Talk()
  hasModel = false
  await talk.goesOn('Them', JONAS)
  hasModel = true
  const { speakers } = await talk.goesOn('Them', MIRA)
  // The three lines of Jonas have no print to compare, so Mira's three join them under s1, which
  // makes six turns.
  expect(speakers).toMatchObject([{ id: 's1', turns: 6 }])
})

it('in one room, everybody is somebody else until the person says which voice is theirs', async () => {
  const talk = new Talk()
  const meeting = await talk.goesOn('You', inTurn(JONAS, MIRA))
  // Sent as 'You', yet answered as 'Them', as long as no voice is marked as the person's own.
  expect(new Set(meeting.transcript.map(({ speaker }) => speaker))).toEqual(new Set(['Them']))
  expect(labels(meeting).slice(0, 2)).toEqual(['Speaker 2', 'Speaker 3'])
  expect(owners(meeting)[1]).toBe('Call the museum on Friday: Speaker 3')

  const mine = await talk.named('s2', 'Ada')
  expect(mine.transcript.slice(0, 2)).toMatchObject([
    { speaker: 'Them', label: 'Speaker 2' },
    { speaker: 'You', label: 'You' },
  ])
  expect(owners(mine)).toEqual([
    'Send the contract to the bank tomorrow: Speaker 2',
    'Call the museum on Friday: You',
  ])
  // Taking the name back restores the labels from before, so naming a voice loses nothing.
  expect(labels(await talk.named('s2', null))).toEqual(labels(meeting))

  const alone = await new Talk().goesOn('You', MIRA)
  // With a single voice at the microphone there is nobody to tell apart, so no voices are listed.
  expect([new Set(labels(alone)), alone.speakers]).toEqual([new Set(['You']), []])
})
