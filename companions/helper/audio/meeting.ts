/*
 * Records the microphone and the computer's sound into a row of stereo WAV files. Commands queue
 * in the recorder and reach the meeting that runs. A timer there works out from the clock how many
 * samples are due and takes that count from both lanes, so that left and right stay equally long.
 * The samples are cut into chunks, each told as a segment once its file is closed, and their peaks
 * become level and quiet messages. A pause takes what is left and ends the chunk; a resume goes on
 * with the next number.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { HelperCommands, HelperFields } from '@ravvel/contract/helper'
import { SAMPLE_RATE } from '@ravvel/contract/speech'
import { Refusal, requiredText, type Say } from '../lines'
import { COMPUTER_SOUND, type Sound } from '../system'
import { HEARD_PEAK, Lane, peakOf, SLACK } from './lane'
import { WavFile } from './wav'

const TICK_MS = 100

type Wanted = HelperFields<'startMeeting'>

interface Deps {
  sound: Sound
  say: Say
  chosenDevice(): string | null
}

/** Records meetings and voice notes: the microphone left, the computer's own sound right. */
export class MeetingRecorder {
  private current: Meeting | null = null
  private last: Promise<unknown> = Promise.resolve()

  constructor(private readonly deps: Deps) {}

  start(wanted: Wanted): Promise<void> {
    return this.inOrder(async () => {
      if (this.current) throw new Refusal('alreadyRecording', 'a meeting is being recorded')
      // Clears only its own meeting, since stop and close forget a meeting before its last samples
      // are written.
      const meeting = new Meeting(wanted, this.deps, () => {
        if (this.current === meeting) this.current = null
      })
      // Set before the microphone opens: close and followSpeaker don't queue, and have to find a
      // meeting that is still opening.
      this.current = meeting
      // The system lane begins to open before the microphone, so a refused microphone leaves it to
      // be closed. No timer runs yet, so this pause writes nothing.
      await meeting.resume().catch(async (error) => {
        this.current = null
        await meeting.pause()
        throw error
      })
    })
  }

  pause(): Promise<void> {
    return this.inOrder(() => this.running().pause())
  }

  resume(): Promise<void> {
    return this.inOrder(() => this.running().resume())
  }

  stop(): Promise<HelperCommands['stopMeeting']['answer']> {
    return this.inOrder(async () => {
      const meeting = this.running()
      this.current = null
      // Comes before the answer is read, because it writes the last samples and may add a chunk.
      await meeting.pause()
      return { chunks: meeting.chunks, recordedSeconds: meeting.seconds }
    })
  }

  /** Follows the call when it moves to another loudspeaker, such as headphones just put on. */
  async followSpeaker(): Promise<void> {
    await this.current?.followSpeaker()
  }

  /** The person has chosen another microphone. */
  followChoice(): Promise<void> {
    // The lane asks for the chosen device whenever it opens. During a pause it has no microphone
    // and this does nothing; the next resume picks up the choice.
    return this.inOrder(async () => this.current?.mic.reopen())
  }

  /** Completes the file when the process has to go. */
  async close(): Promise<void> {
    // Skips the queue, where a start may still be waiting for its microphone.
    const { current } = this
    this.current = null
    await current?.pause()
  }

  /** Microphones take a moment to open and close; whoever resumes during a pause means it. */
  private inOrder<T>(work: () => Promise<T>): Promise<T> {
    // The caller gets the refusal, but the queue keeps a promise that never rejects; otherwise one
    // failed command would block those after it.
    const result = this.last.then(work)
    this.last = result.catch(() => {})
    return result
  }

  private running(): Meeting {
    if (!this.current) throw new Refusal('notRecording', 'no meeting is being recorded')
    return this.current
  }
}

/**
 * A meeting across its pauses. The total and the chunk number run on, while the clock and the
 * count held against it begin anew with each resume.
 */
class Meeting {
  chunks = 0

  private readonly dir: string
  private readonly prefix: string
  private readonly chunkSamples: number
  private readonly quietSeconds: number
  readonly mic: Lane
  private readonly system: Lane | null
  private ticking: NodeJS.Timeout | undefined
  private resumedAt = 0
  /** Samples of both lanes written since the last resume, and in all. */
  private written = 0
  private total = 0
  private chunk: Chunk | null = null
  private quietSamples = 0
  /**
   * The last whole second of quiet that was told, or 0 when none was since the last sound.
   */
  private saidQuiet = 0
  private systemHeard = false

  constructor(
    wanted: Wanted,
    private readonly deps: Deps,
    private readonly ended: () => void,
  ) {
    const { prefix = 'm', segmentSeconds = 12, quietSeconds = 20, system } = wanted
    this.dir = requiredText(wanted, 'dir')
    this.prefix = prefix
    // At least a tenth of a second: with a length of 0, the loop in write would never advance.
    // Rounded because a full chunk is recognised by an equal count.
    this.chunkSamples = Math.round(Math.max(0.1, segmentSeconds) * SAMPLE_RATE)
    this.quietSeconds = quietSeconds
    mkdirSync(this.dir, { recursive: true })
    this.mic = new Lane(
      deps.sound,
      'mic',
      () => ({ device: deps.chosenDevice(), orAnother: true, sourceFile: wanted.micSourceFile }),
      deps.say,
    )
    this.system = system
      ? new Lane(
          deps.sound,
          'system',
          () => ({ device: COMPUTER_SOUND, sourceFile: wanted.systemSourceFile }),
          deps.say,
        )
      : null
  }

  get seconds(): number {
    return this.total / SAMPLE_RATE
  }

  async resume(): Promise<void> {
    // The timer also marks that the meeting runs, so a second resume changes nothing.
    if (this.ticking) return
    // Not waited for: this lane keeps trying by itself and gives silence meanwhile. The microphone
    // is waited for, and its refusal reaches the caller. The clock starts only after that, so the
    // wait isn't recorded.
    void this.system?.keepOpen()
    await this.mic.open()
    this.resumedAt = performance.now()
    this.written = 0
    this.ticking = setInterval(() => this.tick(), TICK_MS)
  }

  /** Closes the microphone; what has been recorded so far is complete and can be sent. */
  async pause(): Promise<void> {
    clearInterval(this.ticking)
    // Closing delivers what was heard until now, so it comes before the last take. A closed lane
    // that has less than the other gets its silence at the end, not in front.
    await Promise.all([this.mic.close(), this.system?.close()])
    // A lane that was held up has more than is due.
    if (this.ticking) this.take(Math.max(this.due, ...this.lanes.map(({ length }) => length)))
    this.ticking = undefined
    this.finishChunk()
  }

  async followSpeaker(): Promise<void> {
    if (!this.system) return
    const speaker = await this.deps.sound.computerSound()
    const { device } = this.system
    if (device && device !== speaker) await this.system.reopen()
  }

  /** Writes what is due by the clock, so that both lanes stay together whatever their devices do. */
  private tick(): void {
    // Stays a fifth of a second behind the clock. With 1.0 s gone since the resume and 0.7 s
    // written, 0.3 s is due and 0.1 s is taken. If a lane is behind, the tick is skipped and a
    // later one takes the larger rest.
    const due = this.due - SLACK
    if (due > 0 && !this.lanes.some((lane) => lane.isBehind(due))) this.take(due)
  }

  private get due(): number {
    return Math.floor(((performance.now() - this.resumedAt) * SAMPLE_RATE) / 1000) - this.written
  }

  private get lanes(): Lane[] {
    return [this.mic, this.system].filter((lane) => lane !== null)
  }

  private take(count: number): void {
    this.written += count
    const mic = this.mic.take(count)
    const system = this.system?.take(count) ?? new Int16Array(count)
    try {
      this.write(mic, system)
    } catch (error) {
      this.fail(error)
      return
    }
    this.report(peakOf(mic), peakOf(system), count)
  }

  /**
   * Fills the open chunk and carries the rest over. If a chunk of 12 s holds 11.95 s and 0.1 s
   * comes in, half of it completes the chunk and half opens the next. Chunks open only when there
   * is something to write, so a pause right at a boundary leaves no empty file.
   */
  private write(mic: Int16Array, system: Int16Array): void {
    for (let at = 0; at < mic.length; ) {
      this.chunk ??= new Chunk(join(this.dir, `${this.prefix}${this.chunks}.wav`), this.total)
      const end = Math.min(mic.length, at + this.chunkSamples - this.chunk.samples)
      this.chunk.write(mic.subarray(at, end), system.subarray(at, end))
      this.total += end - at
      at = end
      if (this.chunk.samples === this.chunkSamples) this.finishChunk()
    }
  }

  private finishChunk(): void {
    const { chunk } = this
    if (!chunk) return
    // Forgotten before closing, so that a close that throws isn't repeated by the pause that
    // follows the failure.
    this.chunk = null
    chunk.file.close()
    this.deps.say('meetingSegment', {
      path: chunk.file.path,
      index: this.chunks++,
      startMs: Math.round((chunk.startsAt * 1000) / SAMPLE_RATE),
      seconds: chunk.file.seconds,
      systemDigitalSilence: this.system !== null && chunk.isSystemSilent,
    })
  }

  private report(mic: number, system: number, samples: number): void {
    this.deps.say('meetingLevel', { mic: { peak: mic }, system: { peak: system } })
    // The peak is rounded to four places, so a lone sample of 1 counts as 0 here, though it does
    // end the digital silence of its chunk.
    this.systemHeard ||= system > 0
    if (Math.max(mic, system) > HEARD_PEAK) {
      if (this.saidQuiet > 0) this.deps.say('meetingSound', {})
      this.quietSamples = 0
      this.saidQuiet = 0
      return
    }
    this.quietSamples += samples
    const seconds = Math.floor(this.quietSamples / SAMPLE_RATE)
    // With 20 quiet seconds wanted, the first message comes at 20 and the next at 21; the ticks
    // between give the same whole second and are skipped. The count runs on through a pause.
    if (seconds < this.quietSeconds || seconds === this.saidQuiet) return
    this.saidQuiet = seconds
    this.deps.say('meetingQuiet', { seconds, systemSilent: this.system !== null && !this.systemHeard })
  }

  /** A full disk ends the recording; the chunks before stay. */
  private fail(error: unknown): void {
    // Without the timer mark, the pause below takes no more samples. It waits for the lanes to
    // close, so the segment of a chunk still open is told after meetingStopped.
    clearInterval(this.ticking)
    this.ticking = undefined
    this.ended()
    void this.pause()
    this.deps.say('meetingStopped', { reason: 'writeFailed', message: String(error) })
  }
}

/** One file of a meeting. */
class Chunk {
  readonly file: WavFile
  samples = 0
  isSystemSilent = true

  constructor(
    path: string,
    readonly startsAt: number,
  ) {
    this.file = new WavFile(path, 2)
  }

  write(mic: Int16Array, system: Int16Array): void {
    // Left and right alternate: two samples of each lane become mic, system, mic, system. The
    // chunk's length counts such pairs, not single values.
    const both = new Int16Array(mic.length * 2)
    for (let index = 0; index < mic.length; index++) {
      both[index * 2] = mic[index]!
      both[index * 2 + 1] = system[index]!
      if (system[index] !== 0) this.isSystemSilent = false
    }
    this.file.write(both)
    this.samples += mic.length
  }
}
