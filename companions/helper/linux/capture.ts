import { spawn } from 'node:child_process'
import { SAMPLE_RATE } from '@ravvel/contract/speech'
import { SoundClock } from '../audio/sound-clock'
import { Refusal } from '../lines'
import { type Capture, type CaptureListener, COMPUTER_SOUND, FRAGMENT_MS } from '../system'

const RECORDER = [
  'parec',
  '--raw',
  '--verbose',
  `--rate=${SAMPLE_RATE}`,
  '--format=s16le',
  '--channels=1',
  `--latency-msec=${FRAGMENT_MS}`,
  '--client-name=Ravvel',
]
/** By its name: older versions of PipeWire take "@DEFAULT_MONITOR@" for the microphone. */
const OF_LOUDSPEAKER = ['sh', '-c', 'exec "$@" --device="$(pactl get-default-sink).monitor"', 'sh']

/**
 * Records from one device of the sound server (PulseAudio, or PipeWire in its place), or from the default one.
 * The recording program gets a broken pipe when this process dies, so it never outlives it.
 */
export function captureDevice(device: string | null, listener: CaptureListener): Capture {
  const [program, ...args] =
    device === COMPUTER_SOUND
      ? [...OF_LOUDSPEAKER, ...RECORDER]
      : [...RECORDER, ...(device ? [`--device=${device}`] : [])]
  const recorder = spawn(program!, args, {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: { ...process.env, LC_ALL: 'C' },
  })
  let inUse: string | null = null
  let problem: Refusal | undefined
  let stopping = false
  // The name of the device comes over a pipe of its own, sometimes after the first sound, which waits for it.
  const early: Buffer[] = []
  const clock = new SoundClock()
  // The sound server moves recordings when devices come and go: from the last microphone to the computer's own sound, and
  // from there to the next microphone, also what was meant to record the computer.
  const isMisled = () => {
    if (!inUse || inUse === device) return false
    return inUse.endsWith('.monitor') !== (device === COMPUTER_SOUND)
  }
  const hear = wholeSamples((samples) => {
    const at = clock.next(samples.length, performance.now())
    if (!isMisled()) listener.samples(samples, at)
    else if (!stopping) {
      void stop()
      listener.ended(inUse)
    }
  })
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
    recorder.on('error', ({ message }) => {
      problem = new Refusal('noSoundServer', `${message}: recording takes the package pulseaudio-utils`)
      console.error(problem.message)
      resolve()
    })
    recorder.on('close', () => resolve())
  })
  void closed.then(() => {
    hearEarly()
    if (!stopping) listener.ended(inUse, problem)
  })
  const stop = () => {
    stopping = true
    recorder.kill('SIGTERM')
    const stuck = setTimeout(() => recorder.kill('SIGKILL'), 500)
    return closed.finally(() => clearTimeout(stuck))
  }
  return {
    get device() {
      return inUse
    },
    get isBluetooth() {
      return inUse?.startsWith('bluez') ?? false
    },
    stop,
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
