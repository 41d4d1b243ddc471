// @vitest-environment happy-dom
import type { ListenItemRow } from '@ravvel/contract/core-module'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { randomRuns } from '../../../../scripts/random-runs'
import type { Bridge } from '../../../shared/bridge'
import type { OpenedBook } from '../../../shared/records/listen'
import type { Sound } from '../../kit/audio'

const WORD_MS = 400
const STEP_MS = 100

/** A text of some chunks, with a word every `WORD_MS`; nobody knows a chunk's real length before it is heard. */
const text = Array.from({ length: 60 }, (_, n) => `word${String(n).padStart(2, '0')}`).join(' ')
const LENGTHS = [9, 14, 5, 20, 12]
const chunks = LENGTHS.map((count, index) => {
  const before = LENGTHS.slice(0, index).reduce((sum, it) => sum + it, 0)
  const start = before * 7
  return {
    ...{ id: `chunk${index}`, index, start, end: start + count * 7 - 1, words: count, language: 'en' },
    seconds: (count * WORD_MS * (index % 2 ? 0.8 : 1.2)) / 1000,
  }
})
const lengthOf = (index: number) => LENGTHS[index]! * WORD_MS
/** Milliseconds from the beginning of the text. */
const timeOf = (index: number, ms: number) =>
  LENGTHS.slice(0, index).reduce((sum, count) => sum + count * WORD_MS, 0) + ms
const END = timeOf(LENGTHS.length, 0)

/** Answers come when they like. */
function later<T>(answer: () => T): Promise<T> {
  return new Promise((resolve) => setTimeout(() => resolve(answer()), world.random() * 900))
}

/** What the network, the disk and the listener do. */
const world = vi.hoisted(() => {
  const state = {
    random: () => 0,
    isFull: false,
    stored: { place: 0, finished: false },
    sounds: new Set<{ advance(): void; isHeard: boolean }>(),
    heard: (_index: number, _from: number, _to: number) => {},
  }
  const listen = {
    warm() {},
    lastError: async () => 'Nobody answers.',
    timings: (id: string) =>
      later(() => {
        const count = LENGTHS[Number(id.slice(5))]!
        const words = Array.from({ length: count }, (_, n) => ({
          ...{ w: 'word', s: n * WORD_MS, e: (n + 1) * WORD_MS, cs: n * 7, ce: n * 7 + 6 },
        }))
        return { status: 'ok', timings: { durationMs: count * WORD_MS, words } }
      }),
    place: async () => (state.stored.finished ? 0 : state.stored.place),
    async progress(_id: string, place: number, finished: boolean) {
      if (!state.isFull) state.stored = { place, finished }
      return !state.isFull
    },
  }
  window.ravvel = { listen } as unknown as Bridge
  return state
})

/** An audio element as browsers have it: it begins anew when it is played after its end. */
class TestSound extends EventTarget {
  paused = true
  ended = false
  duration = Number.NaN
  currentTime = 0
  playbackRate = 1
  private readonly index: number
  private readonly breaksAt: number

  constructor(address: string) {
    super()
    this.index = Number(/chunk(\d)/.exec(address)![1])
    const fate = world.random()
    this.breaksAt = fate < 0.1 ? world.random() * lengthOf(this.index) : Number.POSITIVE_INFINITY
    setTimeout(() => this.arrive(fate > 0.9), world.random() ** 3 * 4000)
    world.sounds.add(this)
  }

  get buffered() {
    return { length: 1, end: () => this.duration || 0 }
  }

  get isHeard(): boolean {
    return !this.paused && this.duration > 0
  }

  private arrive(isBroken: boolean): void {
    if (isBroken) {
      this.tell('error')
      return
    }
    this.duration = lengthOf(this.index) / 1000
    this.tell('loadedmetadata', 'canplay')
  }

  async play(): Promise<void> {
    if (this.ended) this.currentTime = 0
    this.ended = false
    this.paused = false
    this.tell('play', 'playing')
  }

  pause(): void {
    if (this.paused) return
    this.paused = true
    this.tell('pause')
  }

  advance(): void {
    if (!this.isHeard) return
    const from = this.currentTime * 1000
    const to = Math.min(lengthOf(this.index), from + STEP_MS)
    if (to > this.breaksAt) {
      this.paused = true
      this.tell('error')
      return
    }
    world.heard(this.index, from, to)
    this.currentTime = to / 1000
    this.tell('timeupdate')
    if (to < lengthOf(this.index)) return
    this.ended = true
    this.paused = true
    this.tell('pause', 'ended')
  }

  removeAttribute(): void {}
  load(): void {}
  remove(): void {
    world.sounds.delete(this)
  }

  private tell(...events: string[]): void {
    for (const event of events) this.dispatchEvent(new Event(event))
  }
}

vi.mock('../../kit/chunk-sound', async (original) => ({
  ...(await original<typeof import('../../kit/chunk-sound')>()),
  chunkSound: (address: string) => new TestSound(address) as unknown as Sound,
}))

const { Playback } = await import('./playback')

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Lets the time of the page and of everything that sounds go by. */
async function pass(ms: number): Promise<void> {
  for (let gone = 0; gone < ms; gone += STEP_MS) {
    await vi.advanceTimersByTimeAsync(STEP_MS)
    const heard = [...world.sounds].filter(({ isHeard }) => isHeard)
    expect(heard.length, 'voices at once').toBeLessThan(2)
    for (const sound of heard) sound.advance()
  }
}

/** The same text as a whole, and as a book of two sections. */
const SECTIONS = { item: [chunks], book: [chunks.slice(0, 3), chunks.slice(3)] }

/** A person at the open item, who knows where they are. */
class Listener {
  playback!: InstanceType<typeof Playback>
  hasEnded = false
  /** What is to be heard next, give or take `slack`, which nothing but going to another place allows. */
  private next = 0
  private slack = 0
  /** The lengths on the way there are estimates until it is found exactly. */
  private isNear = false
  private opened = 0
  private isJumping = false
  private chunks = chunks

  constructor(private readonly kind: keyof typeof SECTIONS) {
    world.sounds.clear()
    Object.assign(world, { isFull: false, stored: { place: 0, finished: false } })
    world.heard = (index, from, to) => {
      const away = Math.abs(timeOf(index, from) - this.next)
      expect(away, `from what was to be heard at ${this.next}`).toBeLessThanOrEqual(this.slack + 1)
      this.next = timeOf(index, to)
      this.slack = 0
      this.isNear = false
    }
    this.open(0, false, false)
  }

  private open(at: number, jumped: boolean, play: boolean): void {
    this.opened++
    this.hasEnded = false
    this.isJumping = false
    const sections = SECTIONS[this.kind].map((own) => ({
      start: own[0]!.start,
      end: own.at(-1)!.end + 1,
      own,
    }))
    const sectionIndex = sections.findLastIndex(({ start }) => start <= at)
    const { start, end, own } = sections[sectionIndex]!
    this.chunks = own
    const entry = {
      id: 'item',
      bodyText: text.slice(start, end),
      positionChars: at - start,
      finishedAt: null,
    }
    const book = { sections, sectionIndex, sectionStart: start, positionChars: at }
    const opened = {
      entry: entry as unknown as ListenItemRow,
      chunks: own.map((chunk) => ({ ...chunk, start: chunk.start - start, end: chunk.end - start })),
      ...{ voice: 'claire', voices: [], defaults: null },
      ...(this.kind === 'book' && { book: book as unknown as OpenedBook }),
    }
    this.playback = new Playback(opened, 'claire', 1, jumped, this.onJump)
    this.playback.onEnded = () => {
      const next = sections[sectionIndex + 1]
      if (next) return this.playback.jump(next.start, true)
      expect(this.next, 'the end').toBe(END)
      this.hasEnded = true
      this.playback.save(true)
    }
    this.playback.begin(play)
  }

  private onJump = async (at: number, wantsPlay: () => boolean) => {
    const time = ++this.opened
    this.isJumping = true
    await later(() => {})
    if (time !== this.opened) return
    this.playback.end()
    this.open(at, true, wantsPlay())
  }

  async comeBack(): Promise<void> {
    this.opened++
    this.playback.end()
    const isForgotten = world.isFull
    await pass(100)
    const { place, finished } = world.stored
    if (finished) this.goTo(0)
    else if (isForgotten) this.goTo((place / 7) * WORD_MS, WORD_MS)
    else this.slack += (this.isNear ? 15 : 2) * WORD_MS
    this.open(finished ? 0 : place, false, false)
  }

  goTo(ms: number, slack = 0): void {
    this.next = Math.min(END - WORD_MS, Math.max(0, ms))
    this.slack = slack
    this.isNear = false
  }

  /** It stays in the open section, and does nothing while another one is on its way. */
  skip(seconds: number): void {
    this.playback.skip(seconds)
    if (this.isJumping) return
    const [first, last] = [this.chunks[0]!.index, this.chunks.at(-1)!.index]
    const end = timeOf(last, lengthOf(last)) - WORD_MS
    this.goTo(Math.min(end, Math.max(timeOf(first, 0), this.next + seconds * 1000)), this.slack + WORD_MS)
    this.isNear = true
  }

  jump(word: number): void {
    if (this.kind === 'book') this.playback.jump(word * 7)
    else this.playback.seekTo(word * 7)
    this.goTo(word * WORD_MS)
  }

  changeVoice(): void {
    this.playback.setVoice('paul')
    this.slack += (this.isNear ? 15 : 1) * WORD_MS
  }
}

it('plays each word once and in order, one voice at a time, whatever comes late, breaks off or is pressed', async () => {
  await randomRuns(100, async (chance) => {
    world.random = () => chance.next()
    const done: string[] = []
    const listener = new Listener(chance.pick(['item', 'book']))
    const acts: Record<string, () => unknown> = {
      play: () => listener.playback.play(),
      toggle: () => listener.playback.toggle(),
      pause: () => listener.playback.pause(),
      back: () => listener.skip(-8),
      forward: () => listener.skip(10),
      jump: () => listener.jump(chance.between(0, 60)),
      voice: () => listener.changeVoice(),
      leave: () => listener.comeBack(),
      disk: () => (world.isFull = !world.isFull),
    }
    const names = ['play', 'play', 'play', ...Object.keys(acts)]
    try {
      for (let step = 0; step < 40; step++) {
        const name = listener.hasEnded ? 'leave' : chance.pick(names)
        done.push(name)
        await acts[name]!()
        await pass(chance.next() ** 3 * 8000)
      }
      for (let tries = 0; !listener.hasEnded; tries++) {
        expect(tries, 'tries to hear the end').toBeLessThan(200)
        listener.playback.play()
        await pass(1000)
      }
      listener.playback.end()
    } catch (error) {
      throw new Error(done.join(' '), { cause: error })
    }
  })
})
