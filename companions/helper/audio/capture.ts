import { spawn } from 'node:child_process'
import { SAMPLE_RATE } from '@ravvel/contract/speech'

export interface Listener {
  samples(samples: Int16Array): void
  /** The sound ended by itself. `device` is the one that was in use, when there was one. */
  ended(device: string | null): void
}

/** Sound that is coming in. */
export interface Capture {
  /** The sound server's name of the device in use, once it is known. */
  readonly device: string | null
  /** Ends it; resolves when everything heard until now has been delivered. */
  stop(): Promise<void>
}

/** How much sound the server hands over at a time. */
export const FRAGMENT_MS = 20

/**
 * Records from one device of the sound server (PulseAudio, or PipeWire in its place), or from the default one.
 * The recording program gets a broken pipe when this process dies, so it never outlives it.
 */
export function captureDevice(device: string | null, listener: Listener): Capture {
  const recorder = spawn(
    'parec',
    [
      '--raw',
      '--verbose',
      `--rate=${SAMPLE_RATE}`,
      '--format=s16le',
      '--channels=1',
      `--latency-msec=${FRAGMENT_MS}`,
      '--client-name=Ravvel',
      ...(device ? [`--device=${device}`] : []),
    ],
    { stdio: ['ignore', 'pipe', 'pipe'], env: { ...process.env, LC_ALL: 'C' } },
  )
  let inUse: string | null = null
  let stopping = false
  // The name of the device comes over a pipe of its own, sometimes after the first sound, which waits for it.
  const early: Buffer[] = []
  const hear = wholeSamples(listener.samples)
  const hearEarly = () => early.splice(0).forEach(hear)
  recorder.stderr.setEncoding('utf8').on('data', (words: string) => {
    inUse = /(?:Connected|moved) to device (\S+)/.exec(words)?.[1] ?? inUse
    if (inUse) hearEarly()
  })
  recorder.stdout.on('data', (data: Buffer) => {
    if (inUse) hear(data)
    else early.push(data)
  })
  const closed = new Promise<void>((resolve) => {
    recorder.on('error', () => resolve())
    recorder.on('close', () => resolve())
  })
  void closed.then(() => {
    hearEarly()
    if (!stopping) listener.ended(inUse)
  })
  return {
    get device() {
      return inUse
    },
    stop() {
      stopping = true
      recorder.kill('SIGTERM')
      const stuck = setTimeout(() => recorder.kill('SIGKILL'), 500)
      return closed.finally(() => clearTimeout(stuck))
    },
  }
}

/** Pipes cut their data anywhere, also in the middle of a sample. */
function wholeSamples(deliver: (samples: Int16Array) => void): (data: Buffer) => void {
  let rest: Buffer = Buffer.alloc(0)
  return (data) => {
    const all = rest.length > 0 ? Buffer.concat([rest, data]) : data
    const whole = all.length - (all.length % 2)
    rest = Buffer.from(all.subarray(whole))
    if (whole === 0) return
    const samples = new Int16Array(whole / 2)
    all.copy(Buffer.from(samples.buffer), 0, 0, whole)
    deliver(samples)
  }
}

/** Plays recorded speech as if it were spoken now, `pace` times as fast, with silence after its end. */
export function playSpeech(speech: Int16Array, pace: number, listener: Listener): Capture {
  const startedAt = performance.now()
  let sent = 0
  const deliver = () => {
    const due = Math.floor(((performance.now() - startedAt) * pace * SAMPLE_RATE) / 1000)
    if (due <= sent) return
    const samples = new Int16Array(due - sent)
    samples.set(speech.subarray(sent, due))
    sent = due
    listener.samples(samples)
  }
  const ticking = setInterval(deliver, FRAGMENT_MS)
  return {
    device: null,
    async stop() {
      clearInterval(ticking)
      deliver()
    },
  }
}
