import { randomUUID } from 'node:crypto'
import { LISTEN_MAX_CHARS, LISTEN_MAX_PASTE_CHARS } from '@ravvel/contract/listen'
import { t } from '../../shared/i18n'
import { estimate, progressOf, secondsLeft } from '../../shared/listen/reading'
import { clock } from '../../shared/listen/times'
import { chunkLengthsMs, type HeardAt, skipTarget } from '../../shared/read-along'
import type {
  BarReadCommand,
  BarReadReport,
  BarToast,
  ReadingChunk,
  ReadingView,
} from '../../shared/records/bar'
import { HelperError, type HelperLink } from '../helper/manager'
import { messageOf } from '../message-of'
import type { Capture, ReadAlong } from './along'
import type { BarReader, PreparedReading } from './reader'

export interface ReadAloudDeps {
  helper: Pick<HelperLink, 'call'>
  /** Marks the words where they stand; null where the helper can't. */
  along: ReadAlong | null
  /** Has the service speak a text; answers before it has been spoken. */
  speak(text: string, voice: string): Promise<Omit<PreparedReading, 'title'>>
  voice(): string
  /** How fast the person listens. */
  speed(): number
  /** Tells the bar's player. */
  send(command: BarReadCommand): void
  onChange(): void
  /** What the person is told of a failure. */
  sentence(error: unknown): string
  /** Keeps a text that is too long for the bar in Listen, and answers how to open it there. */
  keepLongText(text: string): Promise<() => void>
  log(line: string): void
}

/** One text from the wish to hear it to its last word. Whatever belongs to another one than the current is dropped. */
interface Reading {
  /** Null until the player has it. */
  id: string | null
  title: string | null
  /** A single one of the text's length until the service has cut it; none while nobody knows that. */
  chunks: ReadingChunk[]
  voice: string
  /** What the person wants, whether it sounds already or not. */
  paused: boolean
  report: BarReadReport | null
  /** Measured lengths of chunks, in milliseconds at normal speed. */
  lengths: Map<number, number>
  /** When the person asked for it; null once they hear it. */
  askedAt: number | null
}

const SELECTION_MS = 3000
const MOST_TITLE = 120
const MESSAGE_MS = 5000
const BEGINNING = { index: 0, at: 0, duration: null }

/** Reads aloud what is selected in any application, or a text that was prepared for it; the bar's page plays it. */
export class ReadAloud implements BarReader {
  toast: BarToast | null = null
  private reading: Reading | null = null
  private note: string | null = null
  private toastTimer: NodeJS.Timeout | undefined
  private noteTimer: NodeJS.Timeout | undefined

  constructor(private readonly deps: ReadAloudDeps) {}

  get active(): boolean {
    return this.reading !== null
  }

  get paused(): boolean {
    return this.reading?.paused ?? false
  }

  get title(): string | null {
    return this.reading?.title ?? null
  }

  /** What the bar's capsule shows. */
  get view(): ReadingView | null {
    if (!this.reading) return null
    const { chunks, paused, report } = this.reading
    const rate = this.deps.speed() || 1
    const status = paused ? 'paused' : (report?.status ?? 'loading')
    const heard = { ...(report ?? BEGINNING) }
    // Nobody knows a chunk's length before its last sound has arrived.
    heard.duration ??= chunks.length > 0 ? estimate(chunks[heard.index]!) : null
    return {
      playing: status === 'playing',
      status,
      left: chunks.length > 0 ? clock(secondsLeft(chunks, heard, rate)) : '…',
      progress: progressOf(chunks, heard),
      rate,
      ...(this.note && { note: this.note }),
    }
  }

  toggle(): void {
    if (!this.reading) void this.start()
    else if (this.paused) this.resume()
    else this.pause()
  }

  /** Reads the selection. `readAlong: false` leaves its words unmarked. */
  async start({ readAlong = true } = {}): Promise<void> {
    const { helper, along, speak, voice, onChange } = this.deps
    const mine = this.begin(null)
    const text = await helper
      .call('selection', { maxChars: LISTEN_MAX_PASTE_CHARS }, SELECTION_MS)
      .then((answer) => answer.text)
      .catch((error) => this.selectionFailed(mine, error))
    if (this.reading !== mine || text === undefined) return
    const selected = text.trim()
    if (!selected) return this.finish({ kind: 'noSelection', text: t('listen.aloud.selectFirst') })
    if (selected.length > LISTEN_MAX_CHARS) return this.handOver(mine, text)

    const capture = readAlong ? along?.capture() : undefined
    const [title = ''] = selected.split('\n', 1)
    mine.title = title.slice(0, MOST_TITLE)
    mine.chunks = [{ id: '', chars: selected.length, seconds: 0 }]
    onChange()
    await this.sound(mine, async () => ({ title, ...(await speak(text, voice())) }))
    if (capture) await this.follow(mine, capture)
  }

  /** Plays what `load` answers, under this title until then. */
  async play(title: string, load: () => Promise<PreparedReading>): Promise<void> {
    await this.sound(this.begin(title), load)
  }

  pause(): void {
    this.setPaused(true)
  }

  resume(): void {
    this.setPaused(false)
  }

  setRate(rate: number): void {
    if (!this.reading) return
    if (this.reading.id) this.deps.send({ op: 'rate', rate })
    this.deps.along?.setRate(rate)
    this.deps.onChange()
  }

  skip(seconds: number): void {
    const { chunks, report, lengths } = this.reading ?? {}
    if (!chunks || !report || !lengths) return
    const from = { index: report.index, ms: report.at * 1000 }
    const by = seconds * 1000
    this.seek(this.deps.along?.skip(by) ?? skipTarget(chunkLengthsMs(chunks, lengths), from, by))
  }

  /** The person chose a word of the selected text, by its place in it. */
  seekToOffset(offset: number): void {
    const place = this.deps.along?.seekFor(offset)
    if (place) this.seek(place)
  }

  stop(): void {
    if (this.reading) this.finish()
  }

  /** How the player gets on. What it says of an earlier reading means nothing any more. */
  report(report: BarReadReport): void {
    const { reading, deps } = this
    if (!reading?.id || report?.id !== reading.id) return
    if (report.error) {
      deps.log(`reading aloud stopped: ${report.error}`)
      this.finish(failed(report.error))
    } else if (report.done) this.finish()
    else {
      if (report.duration) reading.lengths.set(report.index, Math.round(report.duration * 1000))
      reading.report = report
      if (report.playing) this.logFirstSound(reading)
      // The keyboard's media keys pause the player, too.
      if (report.playing || report.status === 'paused') reading.paused = !report.playing
      deps.along?.onReport(report, deps.speed())
      deps.onChange()
    }
  }

  /** From here on the capsule shows, whatever it takes until there is sound. */
  private begin(title: string | null): Reading {
    this.silence()
    this.setToast(null)
    const own = {
      chunks: [],
      voice: '',
      paused: false,
      report: null,
      lengths: new Map(),
      askedAt: Date.now(),
    }
    const reading: Reading = { id: null, title, ...own }
    this.reading = reading
    this.deps.onChange()
    return reading
  }

  private selectionFailed(mine: Reading, error: unknown): undefined {
    if (this.reading !== mine) return
    const code = error instanceof HelperError ? error.code : 'error'
    this.deps.log(`reading the selection to read aloud failed: ${code}`)
    this.finish(
      code === 'secureField'
        ? { kind: 'secure', text: t('listen.aloud.secureField') }
        : { kind: 'failed', text: t('listen.aloud.selectionFailed') },
    )
  }

  /** A text as long as a book goes to Listen, and opens there unless the person wants something else by then. */
  private async handOver(mine: Reading, text: string): Promise<void> {
    const { keepLongText, sentence, log } = this.deps
    try {
      const open = await keepLongText(text)
      if (this.reading !== mine) return
      this.finish()
      open()
    } catch (error) {
      log(`adding a long selection to Listen failed: ${messageOf(error)}`)
      if (this.reading === mine) this.finish(failed(sentence(error)))
    }
  }

  /** Has the player begin with what `load` answers. */
  private async sound(mine: Reading, load: () => Promise<PreparedReading>): Promise<void> {
    const { send, sentence, speed, onChange, log } = this.deps
    let run: PreparedReading
    try {
      run = await load()
    } catch (error) {
      log(`reading aloud failed: ${messageOf(error)}`)
      if (this.reading === mine) this.finish(failed(sentence(error)))
      return
    }
    if (this.reading !== mine) return
    const { chunks } = run
    if (chunks.length === 0) {
      return this.finish({ kind: 'noSelection', text: t('listen.aloud.nothingToRead') })
    }
    const id = randomUUID()
    const voice = run.voice || this.deps.voice()
    Object.assign(mine, { id, chunks, voice, title: run.title.trim() || mine.title })
    send({ op: 'start', id, chunks, voice, rate: speed() || 1 })
    if (mine.paused) send({ op: 'pause' })
    onChange()
  }

  /** The words are marked where the application tells their places. */
  private async follow(mine: Reading, taken: Promise<Capture>): Promise<void> {
    const { along, speed, log } = this.deps
    const capture = await taken
    if (this.reading !== mine) return along!.release(taken)
    if (capture.mode === 'none') {
      log(`read-along: no word positions (${capture.reason ?? 'none'})`)
      this.showNote(t('listen.aloud.noWordPositions'))
      return
    }
    along!.begin(capture, mine.chunks, mine.voice)
    if (mine.report) along!.onReport(mine.report, speed())
  }

  private logFirstSound(reading: Reading): void {
    if (reading.askedAt !== null)
      this.deps.log(`reading aloud: heard after ${Date.now() - reading.askedAt} ms`)
    reading.askedAt = null
  }

  private setPaused(paused: boolean): void {
    if (!this.reading) return
    this.reading.paused = paused
    if (this.reading.id) this.deps.send({ op: paused ? 'pause' : 'resume' })
    this.deps.onChange()
  }

  private seek(place: HeardAt): void {
    const { reading, deps } = this
    if (!reading?.id) return
    const index = Math.min(place.index, reading.chunks.length - 1)
    const at = Math.max(0, place.ms) / 1000
    deps.send({ op: 'seek', index, at })
    deps.along?.seeked({ index, ms: at * 1000 })
    const duration = (reading.lengths.get(index) ?? 0) / 1000 || null
    if (reading.report) Object.assign(reading.report, { index, at, duration })
    deps.onChange()
  }

  /** The reading is over, and the person is told why unless that is plain. */
  private finish(toast: BarToast | null = null): void {
    this.silence()
    if (toast) this.setToast(toast)
    this.deps.onChange()
  }

  private silence(): void {
    if (this.reading?.id) this.deps.send({ op: 'stop' })
    this.reading = null
    this.setNote(null)
    this.deps.along?.end()
  }

  private setToast(toast: BarToast | null): void {
    clearTimeout(this.toastTimer)
    this.toast = toast
    if (toast) this.toastTimer = this.later(() => this.setToast(null))
  }

  private setNote(note: string | null): void {
    clearTimeout(this.noteTimer)
    this.note = note
    if (note) this.noteTimer = this.later(() => this.setNote(null))
  }

  private showNote(note: string): void {
    this.setNote(note)
    this.deps.onChange()
  }

  private later(act: () => void): NodeJS.Timeout {
    return setTimeout(() => {
      act()
      this.deps.onChange()
    }, MESSAGE_MS).unref()
  }
}

/** The bar's messages go without a full stop. */
const failed = (sentence: string): BarToast => ({ kind: 'failed', text: sentence.replace(/\.$/, '') })
