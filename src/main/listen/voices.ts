import { readFileSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { ListenVoices } from '@ravvel/contract/listen'
import { isValidVoiceId } from '../../shared/listen/ids'
import { replaceFile } from '../files'
import { fitVoices } from './api'

export interface VoicesDeps {
  fetch(): Promise<ListenVoices>
  /** Keeps the last list, so that voices have their names without a network, too. */
  file: string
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
  private known: { list: ListenVoices; at: number } | null
  private speed: { voice: string; words: number | undefined; at: number } | null = null
  private running: Promise<ListenVoices> | null = null

  constructor(private readonly deps: VoicesDeps) {
    const list = kept(deps.file)
    this.known = list && { list, at: Number.NEGATIVE_INFINITY }
  }

  async list(): Promise<ListenVoices> {
    if (this.known && this.now() - this.known.at < HOUR_MS) return this.known.list
    this.running ??= this.fetch().finally(() => {
      this.running = null
    })
    return this.running
  }

  /** The list if it can be had soon, or else the last one; for what goes on without it. */
  async listSoon(limitMs = LIST_WAIT_MS): Promise<ListenVoices | null> {
    const late = new AbortController()
    const list = this.list().catch(() => null)
    const limit = pause(limitMs, null, { signal: late.signal, ref: false }).catch(() => null)
    const found = await Promise.race([list, limit])
    late.abort()
    return found ?? this.known?.list ?? null
  }

  /** A chosen voice that the service no longer has gives way to its default. */
  current(): string {
    const chosen = this.deps.chosen()?.trim()
    const list = this.known?.list
    if (isValidVoiceId(chosen) && (!list || list.voices.some(({ id }) => id === chosen))) return chosen
    return list?.defaults.en || FIRST_VOICE
  }

  /** What speaks for a voice, as far as that is known. */
  modelOf(voice: string): string {
    return this.known?.list.voices.find(({ id }) => id === voice)?.model ?? ''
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
    try {
      replaceFile(this.deps.file, JSON.stringify(list), { flush: false })
    } catch {
      // The names are missed only without a network.
    }
    return list
  }

  private now(): number {
    return this.deps.now?.() ?? Date.now()
  }
}

function kept(file: string): ListenVoices | null {
  try {
    return fitVoices(ListenVoices.parse(JSON.parse(readFileSync(file, 'utf8'))))
  } catch {
    return null
  }
}
