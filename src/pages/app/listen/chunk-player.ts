import type { ListenChunk } from '@ravvel/contract/listen'
import { warmAheadCount } from '@ravvel/contract/listen-playback'
import { t } from '../../../shared/i18n'
import type { Sound } from '../../kit/audio'
import { bufferedEnd, chunkAddress, chunkSound, releaseSound, setSpeed } from '../../kit/chunk-sound'
import type { SoundPlace, Target } from './seeking'

export interface PlayerTick {
  /** The chunk that is heard, and the share of it that has been, from 0 to 1. */
  index: number
  fraction: number
  /** Milliseconds into that chunk's sound, whatever the speed. */
  mediaMs: number
  /** Seconds of sound before this place, at normal speed. */
  played: number
  playing: boolean
  /** The person wants to hear it; sound may still be on its way. */
  wantPlay: boolean
  loading: boolean
  buffering: boolean
}

interface Deps {
  /** Has the sound of a chunk made that isn't needed yet. */
  warm: (chunk: string, voice: string) => void
  /** Why the sound of a chunk couldn't be had. */
  lastError: (chunk: string, voice: string) => Promise<string | null>
  onTick: (tick: PlayerTick) => void
  onEnded: () => void
  onError: (message: string) => void
}

interface Slot {
  index: number
  sound: Sound
}

/** Seconds before a sound's end that a jump leaves to be heard. */
const LAST_BIT = 0.05

/** Plays the chunks of one text without a gap, the next one being ready before the last one ends. */
export class ChunkPlayer {
  rate = 1
  wantPlay = false
  /** Another player is about to go on in its place. */
  hasGivenWay = false
  private now: Slot | null = null
  private next: Slot | null = null
  private target: Target = { index: 0, fraction: 0 }
  private loading = false
  private buffering = false
  /** Whatever began before the last load is dropped when it arrives. */
  private generation = 0
  /** The real length of each chunk whose sound has told it. */
  private readonly lengths = new Map<number, number>()
  private frame = 0

  constructor(
    private readonly chunks: readonly ListenChunk[],
    private voice: string,
    private readonly deps: Deps,
  ) {}

  get playing(): boolean {
    return this.now !== null && !this.now.sound.paused
  }

  /** A chunk's seconds at normal speed. */
  seconds = (index: number): number => this.lengths.get(index) ?? this.chunks[index]?.seconds ?? 0

  get total(): number {
    return this.playedBefore(this.chunks.length)
  }

  where(): Target {
    if (!this.now) return this.target
    const { index, sound } = this.now
    const length = this.lengthOf(this.now)
    const ms = sound.currentTime * 1000
    return { index, fraction: length > 0 ? Math.min(1, ms / 1000 / length) : 0, ms }
  }

  async load(target: Target, play = this.wantPlay): Promise<void> {
    if (this.hasGivenWay) return
    const mine = ++this.generation
    this.target = target
    this.dropAll()
    this.buffering = false
    this.loading = this.chunks.length > 0
    this.wantPlay = play && this.loading
    this.tick()
    if (!this.loading) return

    let place: SoundPlace = target
    if (target.exact) {
      // It is spoken meanwhile.
      this.deps.warm(this.chunks[target.index]!.id, this.voice)
      place = (await target.exact()) ?? target
      if (mine !== this.generation) return
      this.target = place
    }
    const slot = await this.make(place.index)
    if (mine !== this.generation) return releaseSound(slot?.sound)
    this.loading = false
    this.buffering = false
    if (!slot) return this.giveUp()
    this.now = slot
    const { fraction, ms = fraction * this.lengthOf(slot) * 1000 } = place
    if (ms > 0) this.jumpTo(slot.sound, ms / 1000)
    this.go()
  }

  play(): void {
    this.wantPlay = true
    if (this.now) this.start(this.now.sound)
    else if (!this.loading) this.load(this.target, true)
    this.tick()
  }

  pause(): void {
    this.wantPlay = false
    this.buffering = false
    this.now?.sound.pause()
    this.tick()
  }

  setRate(rate: number): void {
    this.rate = rate
    for (const slot of [this.now, this.next]) if (slot) setSpeed(slot.sound, rate)
    if (this.now) this.warmAfter(this.now.index)
    this.tick()
  }

  /** Goes on in another voice, in which every place is heard at another time. */
  setVoice(voice: string, target: Target): void {
    this.voice = voice
    this.lengths.clear()
    this.load(target)
  }

  /** Where a share of the whole text is, from 0 to 1. */
  locate(share: number): SoundPlace {
    const wanted = Math.max(0, Math.min(0.999, share)) * this.total
    let start = 0
    for (let index = 0; index < this.chunks.length; index++) {
      const length = this.seconds(index)
      if (wanted < start + length) return { index, fraction: (wanted - start) / length }
      start += length
    }
    return { index: Math.max(0, this.chunks.length - 1), fraction: 0.99 }
  }

  /** Whether a time of a chunk is in the sound that is heard, and has arrived. */
  reaches(index: number, ms: number): boolean {
    if (this.now?.index !== index || !(ms >= 0)) return false
    const { sound } = this.now
    const { currentTime, duration } = sound
    const reach = Number.isFinite(duration) ? duration - LAST_BIT : bufferedEnd(sound) - 0.1
    return ms / 1000 <= currentTime || ms / 1000 < reach
  }

  /** Goes to a time that it reaches; answers false for any other. */
  moveTo(index: number, ms: number): boolean {
    if (!this.reaches(index, ms)) return false
    this.jumpTo(this.now!.sound, ms / 1000)
    return true
  }

  /** Falls silent for good. Whether another player is to go on in its place can still change. */
  giveWay(play: boolean): void {
    this.target = this.where()
    this.generation++
    this.dropAll()
    this.hasGivenWay = true
    this.wantPlay = play
    this.loading = true
    this.buffering = false
    this.tick()
  }

  dispose(): void {
    this.generation++
    this.wantPlay = false
    this.dropAll()
  }

  private jumpTo(sound: Sound, seconds: number): void {
    const { duration } = sound
    sound.currentTime = duration > 0 ? Math.min(Math.max(0, duration - 0.02), seconds) : seconds
    setSpeed(sound, this.rate)
    this.tick()
  }

  /** The current chunk is ready: it sounds if it is meant to, and the next one gets ready. */
  private go(): void {
    const { index, sound } = this.now!
    setSpeed(sound, this.rate)
    if (this.wantPlay) this.start(sound)
    this.prepareNext()
    this.warmAfter(index)
    this.tick()
  }

  private start(sound: Sound): void {
    // What keeps it from playing shows in its events.
    sound.play().catch(() => {})
  }

  /** Answers a chunk's sound once it can be heard; null after a failure, which has been told then. */
  private async make(index: number): Promise<Slot | null> {
    const { voice, generation } = this
    const { id, seconds } = this.chunks[index]!
    const sound = chunkSound(chunkAddress(id, voice), seconds || 30)
    const slot = { index, sound }
    this.follow(slot)
    setSpeed(sound, this.rate)
    const isReady = await new Promise<boolean>((resolve) => {
      sound.addEventListener('canplay', () => resolve(true), { once: true })
      sound.addEventListener('error', () => resolve(false), { once: true })
    })
    if (isReady) return slot
    releaseSound(sound)
    if (generation === this.generation) this.fail(index)
    return null
  }

  private follow(slot: Slot): void {
    const { index, sound } = slot
    const on = (events: string[], react: () => void, always = false) => {
      for (const event of events)
        sound.addEventListener(event, () => (always || slot === this.now) && react())
    }
    on(['loadedmetadata', 'durationchange'], () => this.measure(slot), true)
    on(['progress', 'canplay', 'timeupdate'], () => setSpeed(sound, this.rate))
    on(['timeupdate', 'pause', 'seeked'], () => this.tick())
    on(['play', 'playing', 'canplay'], () => {
      this.buffering = false
      this.tick()
    })
    on(['waiting'], () => {
      this.buffering = this.wantPlay
      this.tick()
    })
    on(['ended'], () => this.advance())
    on(['error'], () => {
      this.target = this.where()
      this.drop('now')
      this.giveUp()
      this.fail(index)
    })
    // It is made anew when its turn comes.
    on(['error'], () => slot === this.next && this.drop('next'), true)
  }

  private measure({ index, sound: { duration } }: Slot): void {
    if (!Number.isFinite(duration) || duration <= 0) return
    this.lengths.set(index, duration)
    if (this.now?.index === index) this.tick()
  }

  private prepareNext(): void {
    const { now } = this
    const index = now!.index + 1
    if (index >= this.chunks.length) return
    void this.make(index).then((slot) => {
      if (this.now === now) this.next = slot
      else releaseSound(slot?.sound)
    })
  }

  private advance(): void {
    const { sound, index } = this.now!
    if (index === this.chunks.length - 1) {
      this.giveUp()
      this.deps.onEnded()
    } else if (this.next) {
      releaseSound(sound)
      this.now = this.next
      this.next = null
      this.go()
    } else {
      // It is late, or couldn't be had before. From here on its beginning is the place, whatever becomes of it.
      void this.load({ index: index + 1, fraction: 0, ms: 0 })
      this.buffering = this.wantPlay
      this.tick()
    }
  }

  private giveUp(): void {
    this.buffering = false
    this.wantPlay = false
    this.tick()
  }

  private async fail(index: number): Promise<void> {
    const { generation, voice } = this
    const reason = await this.deps.lastError(this.chunks[index]!.id, voice).catch(() => null)
    if (generation === this.generation) this.deps.onError(reason || t('listen.player.playError'))
  }

  /** The next chunk is loading already; these are the ones after it. */
  private warmAfter(index: number): void {
    const count = Math.max(warmAheadCount(this.rate), this.wantPlay || index === 0 ? 2 : 1)
    for (const chunk of this.chunks.slice(index + 2, index + 1 + count)) this.deps.warm(chunk.id, this.voice)
  }

  private dropAll(): void {
    this.drop('now')
    this.drop('next')
  }

  private drop(which: 'now' | 'next'): void {
    const slot = this[which]
    this[which] = null
    releaseSound(slot?.sound)
  }

  private lengthOf({ index, sound: { duration } }: Slot): number {
    return Number.isFinite(duration) && duration > 0 ? duration : this.seconds(index)
  }

  private playedBefore(index: number): number {
    let sum = 0
    for (let before = 0; before < index; before++) sum += this.seconds(before)
    return sum
  }

  /** While sound plays, every frame of the display tells where it is. */
  private tick = (): void => {
    cancelAnimationFrame(this.frame)
    if (this.playing) this.frame = requestAnimationFrame(this.tick)
    const { index, fraction, ms } = this.where()
    const length = this.seconds(index)
    this.deps.onTick({
      index,
      fraction,
      mediaMs: ms ?? fraction * length * 1000,
      played: this.playedBefore(index) + fraction * length,
      playing: this.playing,
      wantPlay: this.wantPlay,
      loading: this.loading,
      buffering: this.buffering,
    })
  }
}
