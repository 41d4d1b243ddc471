import { warmAheadCount } from '@ravvel/contract/listen-playback'
import { leftAt } from '../../../shared/listen/place'
import type { OpenedListenItem } from '../../../shared/records/listen'
import { ravvel } from '../../kit/bridge'
import { ChunkPlayer, type PlayerTick } from './chunk-player'
import { away, type Times, toWord, wordStart } from './seeking'
import { offsetAt, type Span, spokenSpan, WordTimings } from './word-timings'

/** What is heard at a moment, as the page shows it. */
export interface Heard extends PlayerTick {
  /** Where in the open text. */
  position: number
  /** The word that is being spoken, when the times of its chunk's words are known. */
  span: Span | null
  /** Whether they are. */
  exact: boolean
  total: number
  /** Why it doesn't play. */
  error: string | null
}

const SAVE_EVERY_MS = 5000
/** How far the clock and the bar may be behind, in seconds of sound. */
const STEP = 0.2

/** Plays what an item was opened with, knows which word is heard, and keeps the place. */
export class Playback {
  heard: Heard
  onEnded: () => void = () => {}
  private readonly player: ChunkPlayer
  private readonly timings: WordTimings
  private readonly times: Times = {
    known: (index) => {
      const chunk = this.opened.chunks[index]
      return chunk ? this.timings.of(chunk.id, this.voice) : null
    },
    load: async (index) => {
      const chunk = this.opened.chunks[index]
      return chunk ? this.timings.load(chunk.id, this.voice) : null
    },
  }
  private readonly listeners = new Set<() => void>()
  /** Where the person went last; everything since then was heard without a gap. */
  from: number
  private isGoing = false
  /** Something was heard or gone to since the place was kept. An older place may be another computer's by now. */
  private hasNews: boolean
  /** Where the item was kept last by this player, or opened. */
  private kept: number
  /** The last place that was to be kept. */
  private keeping: Promise<void> = Promise.resolve()
  /** The place that was gone to, to the letter; null once more than that is heard. */
  private goal: number | null
  private savedAt = Number.NEGATIVE_INFINITY

  constructor(
    private readonly opened: OpenedListenItem,
    private voice: string,
    rate: number,
    /** The person went to this place, which is therefore kept even when nothing is played. */
    jumped: boolean,
    /** Opens another place of a book, and asks when that is there whether to play it. */
    private readonly onJump: (at: number, wantsPlay: () => boolean) => void,
  ) {
    const { chunks } = opened
    this.hasNews = jumped
    this.kept = opened.book?.positionChars ?? this.start
    this.timings = new WordTimings(ravvel.listen.timings, () => this.show(this.heard))
    this.player = new ChunkPlayer(chunks, voice, {
      warm: ravvel.listen.warm,
      lastError: ravvel.listen.lastError,
      onTick: (tick) => this.follow(tick),
      onEnded: () => this.onEnded(),
      onError: (error) => this.set({ ...this.heard, error }),
    })
    this.player.rate = rate
    this.goal = this.start
    this.from = this.start
    const { index, fraction } = this.wordAt(this.start)
    const idle = { playing: false, wantPlay: false, buffering: false, loading: chunks.length > 0 }
    const place = { index, fraction, mediaMs: 0, played: 0, position: this.start }
    this.heard = { ...idle, ...place, span: null, exact: false, total: this.player.total, error: null }
  }

  /** Where the item was left, in the open text. */
  private get start(): number {
    return leftAt(this.opened.entry)
  }

  /** Where the open text begins in the whole book. */
  private get sectionStart(): number {
    return this.opened.book?.sectionStart ?? 0
  }

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  begin(play: boolean): void {
    this.loadAhead(this.heard.index)
    this.player.load(this.wordAt(this.start), play)
  }

  /** After a rest it goes on where the person has listened meanwhile on another computer. */
  play = async (): Promise<void> => {
    const { player } = this
    this.touch()
    player.wantPlay = true
    await this.keeping
    const place = this.hasNews ? null : await ravvel.listen.place(this.opened.entry.id).catch(() => null)
    if (!player.wantPlay) return
    if (place !== null && place !== this.kept && !this.hasNews) {
      if (this.opened.book) return this.jump(place)
      this.seekTo(place)
    }
    player.play()
  }

  pause = (): void => {
    this.player.pause()
    this.save()
  }

  toggle = (): void => {
    if (this.player.playing || this.player.wantPlay) this.pause()
    else void this.play()
  }

  /** Goes to a place of the whole book. Until that is there, nothing is heard. */
  jump = (at: number, play = this.player.wantPlay): void => {
    this.goal = at - this.sectionStart
    this.hasNews = true
    this.player.giveWay(play)
    this.save()
    this.onJump(at, () => this.player.wantPlay)
  }

  skip = (seconds: number): void => {
    this.leave(null)
    const from = this.player.where()
    const to = (from.ms ?? Number.NaN) + seconds * 1000
    if (this.player.reaches(from.index, to)) {
      this.player.moveTo(from.index, wordStart(this.times.known(from.index), to))
      return
    }
    const { played, total } = this.heard
    const near = this.player.locate((played + seconds) / total)
    this.player.load({ ...near, exact: () => away(this.opened.chunks, from, seconds, this.times) })
  }

  seekShare = (share: number): void => {
    this.leave(null)
    const place = this.player.locate(share)
    this.player.load({ ...place, exact: () => away(this.opened.chunks, place, 0, this.times) })
  }

  /** Goes to the word at a place of the open text. */
  seekTo = (position: number): void => {
    this.leave(position)
    const target = this.wordAt(position)
    if (target.ms === undefined || !this.player.moveTo(target.index, target.ms)) this.player.load(target)
  }

  setRate(rate: number): void {
    this.player.setRate(rate)
  }

  /** Goes on with the same word. */
  setVoice(voice: string): void {
    this.goal = this.heard.position
    this.voice = voice
    this.set({ ...this.heard, error: null })
    this.player.setVoice(voice, this.wordAt(this.goal))
  }

  /** `finished` also says that the end of the open text is the place. */
  save(finished = false): void {
    const { entry, book, chunks } = this.opened
    if (chunks.length === 0 || !(this.hasNews || finished)) return
    this.savedAt = Date.now()
    this.hasNews = false
    // What is known so far of a book that is still being read isn't its end.
    const isLast = !book || (book.sectionIndex === book.sections.length - 1 && !book.processing)
    const place = this.sectionStart + (finished ? entry.bodyText.length : this.heard.position)
    const isKept = ravvel.listen.progress(entry.id, place, finished && isLast).catch(() => false)
    this.keeping = isKept.then((kept) => {
      if (kept) this.kept = finished && isLast ? 0 : place
      else this.hasNews = true
    })
  }

  end(): void {
    this.save()
    this.player.dispose()
    this.listeners.clear()
  }

  private leave(goal: number | null): void {
    this.touch()
    if (this.player.hasGivenWay) return
    this.hasNews = true
    this.goal = goal
    this.isGoing = true
  }

  private touch(): void {
    if (this.heard.error) this.set({ ...this.heard, error: null })
    this.times.load(this.heard.index)
  }

  private wordAt = (position: number) => toWord(this.opened.chunks, position, this.times)

  private follow(tick: PlayerTick): void {
    if (tick.playing) {
      this.goal = null
      this.hasNews = true
    }
    if (tick.playing && this.isGoing) {
      this.isGoing = false
      this.from = this.placeOf(tick).position
    }
    if (tick.index !== this.heard.index) this.loadAhead(tick.index)
    this.show(tick)
    if (tick.playing && Date.now() - this.savedAt > SAVE_EVERY_MS) this.save()
  }

  private loadAhead(index: number): void {
    for (let ahead = 0; ahead <= warmAheadCount(this.player.rate); ahead++) this.times.load(index + ahead)
  }

  /** The page draws anew only when it would show something else. */
  private show(tick: PlayerTick): void {
    const { index, playing, wantPlay, loading, buffering, played } = tick
    const before = this.heard
    const place = this.placeOf(tick)
    const isSame =
      index === before.index &&
      playing === before.playing &&
      wantPlay === before.wantPlay &&
      loading === before.loading &&
      buffering === before.buffering &&
      place.exact === before.exact &&
      place.position === before.position &&
      Math.abs(played - before.played) < STEP
    if (isSame) return
    // The chunk that failed while it was still to come has come after all.
    const goesOn = before.playing && index === before.index
    const error = playing && !goesOn ? null : before.error
    this.set({ ...tick, ...place, total: this.player.total, error })
  }

  private placeOf({ index, fraction, mediaMs }: PlayerTick): Pick<Heard, 'position' | 'span' | 'exact'> {
    const chunk = this.opened.chunks[index]
    if (this.goal !== null || !chunk) return { position: this.goal ?? this.start, span: null, exact: false }
    const words = this.times.known(index)
    if (!words) return { position: offsetAt(chunk, fraction), span: null, exact: false }
    const span = spokenSpan(chunk, words, mediaMs)
    return { position: span?.start ?? chunk.start, span, exact: true }
  }

  private set(heard: Heard): void {
    this.heard = heard
    for (const listener of [...this.listeners]) listener()
  }
}
