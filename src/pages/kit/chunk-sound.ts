import { bufferedPlaybackRate } from '@ravvel/contract/listen-playback'
import { createAudio, isSimulated, type Sound } from './audio'

// The sound of Listen, for every player. `chunkSound` makes one that loads at once and is an audio element like any
// other: play, pause and seek it, and follow its events; after an "error", `ravvel.listen.lastError` knows why.
// `setSpeed` sets its rate, also on "progress" and "canplay", and `releaseSound` ends it. Starting the computer's voice
// may reject `play()` with an AbortError; it plays nevertheless.

const MP3 = 'audio/mpeg'
/** No chunk is as long as this. */
const LONGEST_S = 3600

/** Where the sound of a chunk comes from; naming the chunks that follow has their sound made in time. */
export function chunkAddress(id: string, voice: string, next: readonly string[] = []): string {
  const query = new URLSearchParams({ voice, ...(next.length && { next: next.join() }) })
  return `ravvel-listen://chunk/${encodeURIComponent(id)}?${query}`
}

/**
 * A chunk is fed piece by piece: it sounds after 2,000 bytes, where an element that loads the address by itself waits
 * for 32,768, and can't be started anywhere before the whole chunk has been spoken.
 */
export function chunkSound(address: string, expectedSeconds: number): Sound {
  const sound = createAudio(expectedSeconds)
  sound.preload = 'auto'
  sound.preservesPitch = true
  if (!isSimulated(sound) && MediaSource.isTypeSupported(MP3)) feed(sound, address)
  else sound.src = address
  return sound
}

/** At high rates sound that still arrives is played more slowly, so that it doesn't run dry. */
export function setSpeed(sound: Sound, rate: number): void {
  const { duration, currentTime } = sound
  const end = bufferedEnd(sound)
  const isComplete = isSimulated(sound) || (Number.isFinite(duration) && end >= duration - 0.05)
  sound.defaultPlaybackRate = rate
  sound.playbackRate = bufferedPlaybackRate(rate, end - currentTime, isComplete)
}

/** Up to which second the sound has arrived. */
export function bufferedEnd({ buffered }: Sound): number {
  return buffered?.length ? buffered.end(buffered.length - 1) : 0
}

export function releaseSound(sound: Sound | null | undefined): void {
  if (!sound) return
  sound.pause()
  sound.removeAttribute('src')
  sound.load()
  sound.remove()
}

function feed(sound: Sound, address: string): void {
  const source = new MediaSource()
  const url = URL.createObjectURL(source)
  const released = new AbortController()
  source.addEventListener('sourceopen', () => void fill(), { once: true })
  sound.src = url
  // Whoever gives the element another source, or none, ends the feed.
  sound.addEventListener('emptied', () => released.abort(), { once: true })
  released.signal.addEventListener('abort', () => URL.revokeObjectURL(url))

  async function fill(): Promise<void> {
    try {
      const answer = await fetch(address, { signal: released.signal })
      if (!answer.ok || !answer.body) throw new Error(`The sound was refused: ${answer.status}`)
      const buffer = source.addSourceBuffer(MP3)
      // A jump to what hasn't arrived yet waits for it; otherwise it would end at what has.
      source.setLiveSeekableRange(0, LONGEST_S)
      for await (const piece of piecesOf(answer.body)) {
        if (isWav(piece)) return playFromAddress(sound, address)
        await append(buffer, piece)
      }
      if (source.readyState === 'open') source.endOfStream()
    } catch {
      if (source.readyState === 'open') source.endOfStream('network')
    }
  }
}

const isWav = (piece: Uint8Array) => String.fromCharCode(...piece.subarray(0, 4)) === 'RIFF'

/** The computer's own voice speaks WAV, which can't be fed. A new source stops the element, so it is started again. */
function playFromAddress(sound: Sound, address: string): void {
  const { paused, currentTime } = sound
  sound.src = address
  if (currentTime) sound.currentTime = currentTime
  if (!paused) sound.play().catch(() => {})
}

async function* piecesOf(body: ReadableStream<Uint8Array<ArrayBuffer>>) {
  const reader = body.getReader()
  for (;;) {
    const { done, value } = await reader.read()
    if (done) return
    yield value
  }
}

function append(buffer: SourceBuffer, piece: Uint8Array<ArrayBuffer>): Promise<void> {
  return new Promise((resolve, reject) => {
    buffer.addEventListener('updateend', () => resolve(), { once: true })
    buffer.addEventListener('error', () => reject(new Error('The sound is broken')), { once: true })
    buffer.appendBuffer(piece)
  })
}
