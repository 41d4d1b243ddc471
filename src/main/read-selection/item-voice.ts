import type { ListenPlayback } from '../../shared/records/listen'
import type { Reader } from '../dictation/reading-pause'

type Voice = Pick<Reader, 'active' | 'paused'>

export interface ItemVoiceDeps {
  /** Reads what is selected. */
  reader(): Voice & Pick<Reader, 'pause'>
  /** What the player of the Listen screen is doing. */
  playback(): ListenPlayback | null
  control(what: 'pause' | 'resume'): void
}

const isHeard = ({ active, paused }: Voice): boolean => active && !paused

/** The item that plays on the Listen screen. It and the reader take turns: whoever begins or goes on pauses the other. */
export class ItemVoice implements Reader {
  private was = { item: false, reader: false }

  constructor(private readonly deps: ItemVoiceDeps) {}

  get active(): boolean {
    return this.deps.playback() !== null
  }

  get paused(): boolean {
    return this.deps.playback()?.status === 'paused'
  }

  pause(): void {
    this.deps.control('pause')
  }

  /** A press that ends may have been the Listen shortcut, whose selection then begins at once, and alone. */
  resume(): void {
    setImmediate(() => {
      if (!isHeard(this.deps.reader())) this.deps.control('resume')
    })
  }

  /** It rests where it is. */
  stop(): void {
    if (!this.paused) this.pause()
  }

  /** One of the two got on. */
  follow(): void {
    const { was } = this
    const reader = this.deps.reader()
    this.was = { item: isHeard(this), reader: isHeard(reader) }
    if (this.was.reader && !was.reader) this.pause()
    else if (this.was.reader && this.was.item && !was.item) reader.pause()
  }
}
