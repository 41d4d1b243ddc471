import type { HelperAnswer, HelperFields, TextRange } from '@ravvel/contract/helper'
import type { ListenWordTiming } from '@ravvel/contract/listen'
import {
  type AlignedWord,
  type Anchor,
  alignChunk,
  chunkLengthsMs,
  type HeardAt,
  mediaMsAt,
  rangeOf,
  sentenceAt,
  sentenceRanges,
  sentenceWords,
  skipTarget,
  wordForOffset,
  wordIndexAt,
} from '../../shared/read-along'
import type { BarReadReport, ReadingChunk } from '../../shared/records/bar'
import type { ListenTimingsAnswer } from '../../shared/records/listen'
import type { HelperLink } from '../helper/manager'
import { messageOf } from '../message-of'

export interface ReadAlongDeps {
  helper: Pick<HelperLink, 'call'>
  timings(chunkId: string, voice: string): Promise<ListenTimingsAnswer>
  log(line: string): void
  /** Milliseconds of a clock that only goes forward. */
  now?(): number
}

/** The selection as the helper took it, with its place on the screen when the application tells it. */
export type Capture = Omit<HelperAnswer<'readAlongCapture'>, 'event'>

/** A selection that is being read. */
interface Session {
  text: string
  sentences: TextRange[]
  chunks: readonly ReadingChunk[]
  voice: string
  /** Chunks whose timings were asked for. */
  asked: Set<number>
  /** Timings that wait for those of the chunk before; a chunk without any has no words. */
  timed: Map<number, readonly ListenWordTiming[]>
  /** Which words of a chunk were found, and where the next chunk's begin. */
  aligned: Map<number, { words: AlignedWord[]; cursor: number }>
  lengths: Map<number, number>
  anchor: Anchor | null
  shown: AlignedWord | null
  shownSentence: string
}

const CAPTURE_MS = 4000
const COMMAND_MS = 3000
/** How soon to look again while nobody knows which word comes next. */
const LOOK_AGAIN_MS = 120
const SOONEST_MS = 2
/** What a chunk that was never looked at takes of the text at least. */
const SHARE_PASSED_OVER = 0.8
const WORDS_AHEAD = 2

/** Marks the word that is heard in the application that the text was selected in. */
export class ReadAlong {
  private session: Session | null = null
  /** The latest capture; an older one's end means nothing. */
  private latest: Promise<Capture> | null = null
  /** The helper has a selection until it is told to end. */
  private helperHolds = false
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly deps: ReadAlongDeps) {}

  get active(): boolean {
    return this.session !== null
  }

  /** Takes the selection while it is still there. Never fails. */
  capture(): Promise<Capture> {
    this.end()
    this.latest = this.take()
    return this.latest
  }

  /** For a capture that came to nothing. */
  async release(capture: Promise<Capture>): Promise<void> {
    await capture
    if (capture === this.latest) this.end()
  }

  begin({ mode, text }: Capture, chunks: readonly ReadingChunk[], voice: string): void {
    this.forget()
    if (mode === 'none' || !text) return
    this.session = {
      text,
      sentences: sentenceRanges(text),
      chunks,
      voice,
      asked: new Set(),
      timed: new Map(),
      aligned: new Map(),
      lengths: new Map(),
      anchor: null,
      shown: null,
      shownSentence: '',
    }
    this.want(0)
  }

  /** Follows the player. */
  onReport(report: BarReadReport, speed: number): void {
    const { session } = this
    if (!session) return
    const { index, at, duration, rate = speed, playing } = report
    if (duration) session.lengths.set(index, Math.round(duration * 1000))
    this.moveTo({ index, ms: at * 1000, wall: this.now(), rate, playing })
  }

  /** The player is about to jump there. */
  seeked({ index, ms }: HeardAt): void {
    const { rate = 1, playing = true } = this.session?.anchor ?? {}
    this.moveTo({ index, ms, wall: this.now(), rate, playing })
  }

  setRate(rate: number): void {
    const anchor = this.session?.anchor
    if (!anchor) return
    const now = this.now()
    this.moveTo({ ...anchor, ms: mediaMsAt(anchor, now), wall: now, rate })
  }

  /** Where a word of the selected text is heard. */
  seekFor(offset: number): HeardAt | null {
    const word = this.session && wordForOffset(wordsOf(this.session), offset)
    return word ? { index: word.chunk, ms: word.s } : null
  }

  /** Where a jump lands; this clock is closer than the player's last report. */
  skip(byMs: number): HeardAt | null {
    const { anchor, chunks, lengths } = this.session ?? {}
    if (!anchor || !chunks || !lengths) return null
    const from = { index: anchor.index, ms: mediaMsAt(anchor, this.now()) }
    return skipTarget(chunkLengthsMs(chunks, lengths), from, byMs)
  }

  end(): void {
    this.forget()
    if (!this.helperHolds) return
    this.helperHolds = false
    void this.send('readAlongEnd', {})
  }

  private forget(): void {
    clearTimeout(this.timer)
    this.session = null
  }

  private async take(): Promise<Capture> {
    try {
      const { mode, text, reason } = await this.deps.helper.call('readAlongCapture', {}, CAPTURE_MS)
      const isShown = mode === 'range' || mode === 'marker'
      if (isShown) this.helperHolds = true
      return { mode: isShown ? mode : 'none', text: typeof text === 'string' ? text : '', reason }
    } catch (error) {
      this.deps.log(`read-along capture failed: ${messageOf(error)}`)
      return { mode: 'none', text: '', reason: 'error' }
    }
  }

  private now(): number {
    return this.deps.now?.() ?? performance.now()
  }

  private moveTo(anchor: Anchor): void {
    if (!this.session) return
    this.session.anchor = anchor
    this.want(anchor.index)
    this.tick()
  }

  /** Asks for the timings of a chunk and of the next one. */
  private want(first: number): void {
    const session = this.session!
    for (const index of [first, first + 1]) {
      const chunk = session.chunks[index]
      if (!chunk || session.asked.has(index)) continue
      session.asked.add(index)
      this.deps.timings(chunk.id, session.voice).then((answer) => {
        if (session !== this.session) return
        session.timed.set(index, answer.status === 'ok' ? answer.timings.words : [])
        if (answer.status === 'ok' && answer.timings.durationMs > 0) {
          session.lengths.set(index, answer.timings.durationMs)
        }
        this.align(session)
        this.tick()
      })
    }
  }

  /** Finds the words of all chunks that have their timings and know where to begin. */
  private align(session: Session): void {
    for (const index of [...session.timed.keys()].sort((a, b) => a - b)) {
      const cursor = cursorOf(session, index)
      if (cursor === null) continue
      const timed = session.timed.get(index)!
      session.timed.delete(index)
      const aligned = alignChunk(session.text, timed, index, cursor)
      session.aligned.set(index, aligned)
      if (aligned.words.length > 0) void this.send('readAlongWords', { words: aligned.words.map(rangeOf) })
    }
  }

  /** Shows the word that is heard now, and comes back when the next one is. */
  private tick = (): void => {
    clearTimeout(this.timer)
    const { session } = this
    const anchor = session?.anchor
    if (!session || !anchor) return
    const ms = mediaMsAt(anchor, this.now())
    const words = session.aligned.get(anchor.index)?.words
    const at = words ? wordIndexAt(words, ms) : -1
    const word = words?.[at]
    if (word) this.show(session, word)
    if (!anchor.playing) return
    const next = words?.[at + 1]
    const length = words && session.lengths.get(anchor.index)
    if (next) this.after((next.s - ms) / anchor.rate, this.tick)
    else if (length && session.chunks[anchor.index + 1]) {
      this.after((length - ms) / anchor.rate, () => this.enterNext(anchor, length))
    } else this.after(LOOK_AGAIN_MS, this.tick)
  }

  private enterNext(anchor: Anchor, length: number): void {
    const now = this.now()
    const ms = Math.max(0, mediaMsAt(anchor, now) - length)
    this.moveTo({ ...anchor, index: anchor.index + 1, ms, wall: now })
  }

  private after(ms: number, act: () => void): void {
    this.timer = setTimeout(act, Math.max(SOONEST_MS, ms))
  }

  private show(session: Session, word: AlignedWord): void {
    if (word === session.shown) return
    session.shown = word
    const all = wordsOf(session)
    const at = all.indexOf(word)
    const sentence = sentenceWords(all, sentenceAt(session.sentences, word.start), at)
    const key = `${sentence[0]![0]}:${sentence.at(-1)![1]}`
    const isNew = key !== session.shownSentence
    session.shownSentence = key
    const prefetch = all.slice(at + 1, at + 1 + WORDS_AHEAD).map(rangeOf)
    void this.send('readAlongShow', { word: rangeOf(word), prefetch, ...(isNew && { sentence }) })
  }

  private async send(...[cmd, fields]: Told): Promise<void> {
    try {
      await (this.deps.helper.call as (...call: unknown[]) => Promise<unknown>)(cmd, fields, COMMAND_MS)
    } catch (error) {
      this.deps.log(`read-along ${cmd} failed: ${messageOf(error)}`)
    }
  }
}

type Told = {
  [Name in 'readAlongWords' | 'readAlongShow' | 'readAlongEnd']: [Name, HelperFields<Name>]
}['readAlongWords' | 'readAlongShow' | 'readAlongEnd']

/** All words that were found, as they follow each other in the text. */
const wordsOf = ({ aligned }: Session): AlignedWord[] =>
  [...aligned.keys()].sort((a, b) => a - b).flatMap((index) => aligned.get(index)!.words)

/** Where a chunk begins in the text, roughly after chunks that were passed over; null while that will be known soon. */
function cursorOf({ chunks, aligned, asked }: Session, index: number): number | null {
  let passedOver = 0
  for (let before = index - 1; before >= 0; before--) {
    const known = aligned.get(before)
    if (known) return known.cursor + passedOver
    if (asked.has(before)) return null
    passedOver += Math.floor(SHARE_PASSED_OVER * chunks[before]!.chars)
  }
  return passedOver
}
