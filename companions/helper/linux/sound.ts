/*
 * Answers the questions about microphones and recording with what pactl tells as JSON, and plays
 * short sounds through pacat. Every question goes through askSoundServer, so a server that keeps
 * silent becomes a Refusal for the caller; only isBuiltIn turns that into "not known". Listening
 * for changes is left to onSoundServer, which filters by the kind of change named here. Nothing is
 * kept between calls.
 */
import { spawn } from 'node:child_process'
import { SAMPLE_RATE } from '@ravvel/contract/speech'
import { bytesOf } from '../audio/wav'
import type { MicrophoneUser, Sound } from '../system'
import { captureDevice } from './capture'
import { outerPidOf } from './processes'
import { sandboxOf } from './sandbox'
import { askSoundServer, onSoundServer } from './sound-server'

interface Source {
  name: string
  description: string
  monitor_source?: string
  active_port: string | null
  properties: Record<string, string>
}

interface Defaults {
  default_source_name: string
  default_sink_name: string
}

/** What an application records. */
interface Stream {
  index: number
  properties: Record<string, string>
}

/** The person's sound server: PulseAudio, or PipeWire in its place. */
export const soundServer: Sound = {
  capture: captureDevice,
  play,
  microphones,
  isBuiltIn,
  users,
  async computerSound() {
    const { default_sink_name } = await askSoundServer<Defaults>('info')
    // The server names the recordable side of an output after it: the sink "speakers" is heard at
    // "speakers.monitor".
    return `${default_sink_name}.monitor`
  },
  onDefaultsChange: (listener) => onSoundServer('server', listener),
  onUsersChange: (listener) => onSoundServer('source-output', listener),
}

/** What a loudspeaker plays can be recorded too, but is no microphone. */
async function microphones(): ReturnType<Sound['microphones']> {
  const [sources, info] = await Promise.all([
    askSoundServer<Source[]>('list', 'sources'),
    askSoundServer<Defaults>('info'),
  ])
  return sources
    .filter((source) => !source.monitor_source && !source.name.endsWith('.monitor'))
    .map(({ name, description }) => ({
      uid: name,
      name: description,
      default: name === info.default_source_name,
    }))
}

async function isBuiltIn(uid: string): Promise<boolean | undefined> {
  const sources = await askSoundServer<Source[]>('list', 'sources').catch(() => [])
  const source = sources.find(({ name }) => name === uid)
  // Undefined means that it can't be told: the server is silent, the source is gone, or it names
  // no bus.
  if (!source?.properties['device.bus']) return undefined
  // A plugged-in headset shares the sound card of the built-in microphone, so the bus alone is not
  // enough. With the bus "pci" and the port "analog-input-headset-mic" the answer is false.
  const isPlugged = /headset|headphone|external/i.test(source.active_port ?? '')
  return source.properties['device.bus'] === 'pci' && !isPlugged
}

async function users(): Promise<MicrophoneUser[]> {
  const streams = await askSoundServer<Stream[]>('list', 'source-outputs')
  const known = streams.filter(({ properties }) => properties['application.process.binary'])
  return Promise.all(
    known.map(async ({ index, properties }) => {
      const executable = properties['application.process.binary']!
      // A sandboxed program reports its inner number. It has to be translated first, because
      // sandboxOf looks under /proc by the number out here.
      const pid = await outerPidOf(Number(properties['application.process.id']), executable)
      return { id: String(index), pid, executable, sandbox: (await sandboxOf(pid))?.application }
    }),
  )
}

function play(samples: Int16Array): void {
  const player = spawn(
    'pacat',
    [
      '--raw',
      `--rate=${SAMPLE_RATE}`,
      '--format=s16le',
      '--channels=1',
      '--latency-msec=30',
      '--client-name=Ravvel',
    ],
    { stdio: ['pipe', 'ignore', 'ignore'] },
  )
  // A desktop without sound has no cues either.
  player.on('error', () => {})
  // Writing to a player that has already ended fails on the stream, not on the process; unheard,
  // that error would end us.
  player.stdin.on('error', () => {})
  player.stdin.end(bytesOf(samples))
}
