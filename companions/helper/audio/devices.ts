import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const run = promisify(execFile)

export interface Device {
  uid: string
  name: string
  default: boolean
}

interface Source {
  name: string
  description: string
  monitor_source?: string
}

/** Asks the sound server a question; its program speaks for PulseAudio and PipeWire alike. */
export async function askSoundServer<T>(...question: string[]): Promise<T> {
  const { stdout } = await run('pactl', ['--format=json', ...question], { maxBuffer: 1 << 24, timeout: 3000 })
  return JSON.parse(stdout) as T
}

/** Answers the microphones. What a loudspeaker plays can be recorded too, but is none. */
export async function listDevices(): Promise<Device[]> {
  const [sources, info] = await Promise.all([
    askSoundServer<Source[]>('list', 'sources'),
    askSoundServer<{ default_source_name: string }>('info'),
  ])
  return sources
    .filter((source) => !source.monitor_source && !source.name.endsWith('.monitor'))
    .map(({ name, description }) => ({
      uid: name,
      name: description,
      default: name === info.default_source_name,
    }))
}
