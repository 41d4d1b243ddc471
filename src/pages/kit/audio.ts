/** What the pages use of an audio element, real or simulated. */
export type Sound = HTMLAudioElement

declare global {
  interface Window {
    /** Test runs: lets simulated sound play on by so many seconds. */
    __ravvelClock?: (seconds: number) => void
  }
}

/** An audio element; with `fakeAudio` in the page's address a silent one, whose time a test moves on. */
export function createAudio(expectedSeconds: number, source?: string): Sound {
  // A real element learns its length from the source, so `expectedSeconds` matters only to the
  // simulated one.
  if (!new URLSearchParams(window.location.search).has('fakeAudio')) return new Audio(source)
  // The cast hides that only part of the element's interface exists here; a page that uses more of
  // it needs it added to `SimulatedAudio`.
  return new SimulatedAudio(expectedSeconds, source) as unknown as Sound
}

export const isSimulated = (sound: Sound): boolean => (sound as unknown) instanceof SimulatedAudio

/**
 * The sounds that the test clock moves on. `play` adds to it; `pause`, `remove` and reaching the
 * end take out.
 */
const playing = new Set<SimulatedAudio>()

class SimulatedAudio extends EventTarget {
  paused = true
  ended = false
  error = null
  preload = ''
  playbackRate = 1
  defaultPlaybackRate = 1
  preservesPitch = true
  readonly readyState = 4
  readonly duration: number
  private time = 0
  private source = ''

  constructor(expectedSeconds: number, source?: string) {
    super()
    this.duration = Math.max(0.1, expectedSeconds)
    window.__ravvelClock = (seconds) => {
      // Goes through a copy, so that a sound started by a listener during this step isn't moved on
      // in the same step.
      for (const sound of [...playing]) sound.advance(seconds)
    }
    if (source) this.src = source
  }

  get src(): string {
    return this.source
  }

  set src(source: string) {
    this.source = source
    // A real element also returns to its default rate when it loads a new source.
    this.playbackRate = this.defaultPlaybackRate || 1
    if (!source) return
    // Told later, so that whoever has just created the sound can still attach listeners.
    setTimeout(() => {
      this.tell('loadedmetadata')
      this.tell('canplay')
    })
  }

  get currentTime(): number {
    return this.time
  }

  set currentTime(seconds: number) {
    // With a duration of 10, 12 becomes 10 and -3 becomes 0; what isn't a number becomes 0.
    this.time = Math.min(this.duration, Math.max(0, Number(seconds) || 0))
    this.ended = false
    this.tell('timeupdate')
  }

  async play(): Promise<void> {
    this.paused = false
    playing.add(this)
    this.tell('play')
    this.tell('playing')
  }

  pause(): void {
    if (this.paused) return
    this.paused = true
    playing.delete(this)
    this.tell('pause')
  }

  load(): void {}

  removeAttribute(name: string): void {
    if (name === 'src') this.source = ''
  }

  remove(): void {
    playing.delete(this)
  }

  /**
   * At 8 of 10 seconds and a rate of 1.5, two seconds lead to 11, cut to 10. `ended` is set before
   * `pause`, so a listener to 'pause' can tell the end from a stop.
   */
  private advance(seconds: number): void {
    this.time = Math.min(this.duration, this.time + seconds * (this.playbackRate || 1))
    this.tell('timeupdate')
    if (this.time < this.duration) return
    this.ended = true
    this.pause()
    this.tell('ended')
  }

  private tell(event: string): void {
    this.dispatchEvent(new Event(event))
  }
}
