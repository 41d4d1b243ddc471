import { t } from '../../shared/i18n'
import { estimate } from '../../shared/listen/reading'
import type { BarReadCommand, BarReadReport, ReadingRun, ReadingStatus } from '../../shared/records/bar'
import { isSimulated, type Sound } from '../kit/audio'
import { chunkAddress, chunkSound, releaseSound, setSpeed } from '../kit/chunk-sound'

const REPORT_EVERY_MS = 250
/** How many chunks an address names ahead, so that their audio is ready in time. */
const CHUNKS_AHEAD = 2

interface Deps {
  report: (report: BarReadReport) => void
  /** Has the audio of a chunk made that isn't needed yet. */
  warm: (chunk: string, voice: string) => void
  /** Why the audio of a chunk couldn't be had. */
  lastError: (chunk: string, voice: string) => Promise<string | null>
}

/**
 * Plays the chunks of a text that is read aloud, one after the other, as the main process commands, and reports how
 * far it is.
 */
export class BarReadPlayer {
  private run: ReadingRun | null = null
  private index = 0
  private sound: Sound | null = null
  /** Seconds into the chunk to jump to as soon as the sound can; null when it is there. */
  private target: number | null = null
  private next: { index: number; sound: Sound } | null = null
  private status: ReadingStatus = 'loading'
  private wantsPlay = false
  private hasPlayed = false
  private reportedAt = Number.NEGATIVE_INFINITY

  constructor(private readonly deps: Deps) {}

  take(command: BarReadCommand): void {
    if (command.op === 'start') this.start(command)
    else if (command.op === 'rate') this.setRate(command.rate)
    else if (command.op === 'seek') this.seek(command.index, command.at)
    else this[command.op]()
  }

  private start(run: ReadingRun): void {
    this.stop()
    this.run = run
    this.wantsPlay = true
    this.tell('loading')
    this.play(0)
  }

  private pause(): void {
    this.wantsPlay = false
    this.sound?.pause()
    this.tell('paused')
  }

  private resume(): void {
    this.wantsPlay = true
    if (this.sound) this.begin(this.sound)
    else this.tell(this.waiting())
  }

  private setRate(rate: number): void {
    if (!this.run) return
    this.run.rate = rate
    for (const sound of [this.sound, this.next?.sound]) if (sound) setSpeed(sound, rate)
    this.tell()
  }

  private seek(index: number, at: number): void {
    if (!this.run?.chunks[index]) return
    const seconds = Math.max(0, at)
    if (index === this.index && this.sound) {
      this.jump(this.sound, seconds)
      setSpeed(this.sound, this.run.rate)
      this.tell()
    } else this.play(index, seconds)
  }

  private stop(): void {
    this.replaceSound(null)
    releaseSound(this.next?.sound)
    this.run = null
    this.index = 0
    this.target = null
    this.next = null
    this.wantsPlay = false
    this.hasPlayed = false
    this.status = 'loading'
  }

  private play(index: number, from = 0): void {
    const ready = this.next?.index === index && !this.next.sound.error ? this.next.sound : null
    if (!ready) releaseSound(this.next?.sound)
    this.next = null
    this.index = index
    const sound = ready ?? this.load(index)
    this.replaceSound(sound)
    this.listen(sound)
    this.jump(sound, from)
    this.loadNext()
    if (this.wantsPlay) this.begin(sound)
    else this.tell('paused')
  }

  /** The old one is let go of first, so that nobody hears of its end. */
  private replaceSound(sound: Sound | null): void {
    const before = this.sound
    this.sound = sound
    releaseSound(before)
  }

  private jump(sound: Sound, seconds: number): void {
    this.target = seconds
    if (sound.readyState >= CAN_JUMP) this.arrive(sound)
  }

  private arrive(sound: Sound): void {
    if (this.target !== null && this.target !== sound.currentTime) sound.currentTime = this.target
    this.target = null
  }

  private async begin(sound: Sound): Promise<void> {
    const goesOn = this.hasPlayed && sound.readyState >= READY_TO_PLAY
    this.tell(goesOn ? 'playing' : this.waiting())
    try {
      await sound.play()
      if (sound === this.sound && this.wantsPlay && sound.readyState >= READY_TO_PLAY) this.nowPlaying()
    } catch (error) {
      const aborted = error instanceof DOMException && error.name === 'AbortError'
      if (sound === this.sound && this.wantsPlay && !aborted) this.fail()
    }
  }

  private load(index: number): Sound {
    const { chunks, voice, rate } = this.run!
    const [chunk, ...ahead] = chunks.slice(index, index + 1 + CHUNKS_AHEAD)
    const next = ahead.map(({ id }) => id)
    const sound = chunkSound(chunkAddress(chunk!.id, voice, next), estimate(chunk!))
    setSpeed(sound, rate)
    return sound
  }

  private loadNext(): void {
    const { chunks, voice } = this.run!
    const index = this.index + 1
    if (!chunks[index] || this.next?.index === index) return
    this.next = { index, sound: this.load(index) }
    const later = chunks[index + 1]
    if (later) this.deps.warm(later.id, voice)
  }

  private listen(sound: Sound): void {
    const on = (event: string, react: () => void) =>
      sound.addEventListener(event, () => sound === this.sound && react())
    const wait = () => {
      if (this.wantsPlay && !sound.paused) this.tell(this.waiting())
    }
    const keepSpeed = () => setSpeed(sound, this.run!.rate)
    on('loadedmetadata', () => this.arrive(sound))
    on('playing', () => this.nowPlaying())
    on('waiting', wait)
    on('stalled', () => sound.readyState < READY_TO_PLAY && wait())
    // The keyboard's media keys reach the sound without asking. An event that comes late may tell of what is over.
    on('pause', () => {
      if (sound.ended || !sound.paused) return
      this.wantsPlay = false
      this.tell('paused')
    })
    on('play', () => {
      if (!sound.paused) this.wantsPlay = true
    })
    on('seeked', () => {
      keepSpeed()
      this.tell()
    })
    on('progress', keepSpeed)
    on('canplay', keepSpeed)
    on('timeupdate', () => {
      if (sound.paused || (!sound.currentTime && !isSimulated(sound))) return
      this.hasPlayed = true
      this.status = 'playing'
      keepSpeed()
      if (performance.now() - this.reportedAt >= REPORT_EVERY_MS) this.tell()
    })
    on('ended', () => {
      if (this.run!.chunks[this.index + 1]) this.play(this.index + 1)
      else this.end({ done: true })
    })
    on('error', () => this.fail())
  }

  private nowPlaying(): void {
    this.hasPlayed = true
    this.tell('playing')
  }

  /** Sound that was heard before is buffering; the first is still loading. */
  private waiting(): ReadingStatus {
    return this.hasPlayed ? 'buffering' : 'loading'
  }

  private async fail(): Promise<void> {
    const { run, index } = this
    const reason = await this.deps.lastError(run!.chunks[index]!.id, run!.voice).catch(() => null)
    if (run === this.run && index === this.index) this.end({ error: reason || t('listen.bar.playError') })
  }

  private end(last: Pick<Partial<BarReadReport>, 'done' | 'error'>): void {
    this.wantsPlay = false
    this.tell('paused', last)
    this.stop()
  }

  private tell(status: ReadingStatus = this.status, last: Partial<BarReadReport> = {}): void {
    this.status = status
    if (!this.run) return
    this.reportedAt = performance.now()
    const { currentTime = 0, playbackRate = 0, duration = 0 } = this.sound ?? {}
    this.deps.report({
      id: this.run.id,
      index: this.index,
      at: this.target ?? currentTime,
      ...(Number.isFinite(playbackRate) && playbackRate > 0 && { rate: playbackRate }),
      duration: Number.isFinite(duration) && duration > 0 ? duration : null,
      playing: status === 'playing',
      status,
      done: false,
      ...last,
    })
  }
}

const CAN_JUMP = 1
const READY_TO_PLAY = 3
