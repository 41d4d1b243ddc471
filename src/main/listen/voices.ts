import { setTimeout as pause } from 'node:timers/promises'
import type { ListenVoices } from '@ravvel/contract/listen'
import { isValidVoiceId } from '../../shared/listen/ids'

export interface VoicesDeps {
  fetch(): Promise<ListenVoices>
  /** The voice that the person chose. */
  chosen(): string | null
  now?(): number
}

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
/** Times are an estimate; no list waits longer for the voice's exact speed. */
const SPEED_WAIT_MS = 800
const LIST_WAIT_MS = 1500
const FIRST_VOICE = 'claire'

/** The service's voices, and the one that reads. */
export class Voices {
  private known: { list: ListenVoices; at: number } | null = null
  private speed: { voice: string; words: number | undefined; at: number } | null = null
  private running: Promise<ListenVoices> | null = null

  constructor(private readonly deps: VoicesDeps) {}

  async list(): Promise<ListenVoices> {
    if (this.known && this.now() - this.known.at < HOUR_MS) return this.known.list
    this.running ??= this.fetch().finally(() => {
      this.running = null
    })
    return this.running
  }

  /** The list if it can be had soon; for what goes on without it. */
  async listSoon(limitMs = LIST_WAIT_MS): Promise<ListenVoices | null> {
    const late = new AbortController()
    const list = this.list().catch(() => null)
    const limit = pause(limitMs, null, { signal: late.signal, ref: false }).catch(() => null)
    return Promise.race([list, limit]).finally(() => late.abort())
  }

  /** A chosen voice that the service no longer has gives way to its default. */
  current(): string {
    const chosen = this.deps.chosen()?.trim()
    const list = this.known?.list
    if (isValidVoiceId(chosen) && (!list || list.voices.some(({ id }) => id === chosen))) return chosen
    return list?.defaults.en || FIRST_VOICE
  }

  /** How fast the current voice reads; undefined when nobody can tell in time, which holds for a minute, too. */
  async wordsPerMinute(): Promise<number | undefined> {
    const { speed } = this
    if (speed && speed.voice === this.current() && this.now() - speed.at < MINUTE_MS) return speed.words
    const list = await this.listSoon(SPEED_WAIT_MS)
    const voice = this.current()
    const words = list?.voices.find(({ id }) => id === voice)?.wordsPerMinute
    this.speed = { voice, words, at: this.now() }
    return words
  }

  private async fetch(): Promise<ListenVoices> {
    const list = await this.deps.fetch()
    this.known = { list, at: this.now() }
    return list
  }

  private now(): number {
    return this.deps.now?.() ?? Date.now()
  }
}
