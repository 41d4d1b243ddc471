import { askSoundServer } from './sound-server'

export interface Device {
  uid: string
  name: string
  default: boolean
}

interface Source {
  name: string
  description: string
  monitor_source?: string
  active_port: string | null
  properties: Record<string, string>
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

/** Whether a microphone is the computer's own, which hears nothing under a closed lid; undefined when unknown. */
export async function isBuiltIn(uid: string): Promise<boolean | undefined> {
  const sources = await askSoundServer<Source[]>('list', 'sources').catch(() => [])
  const source = sources.find(({ name }) => name === uid)
  if (!source?.properties['device.bus']) return undefined
  const isPlugged = /headset|headphone|external/i.test(source.active_port ?? '')
  return source.properties['device.bus'] === 'pci' && !isPlugged
}
