import { ComObject, guid, takeText } from '../native/com'

const ENUMERATOR = 'BCDE0395-E52F-467C-8E3D-C4579291692E'
const ENUMERATOR_FACE = 'A95664D2-9614-4F35-A746-DE8DB63617E6'

/** Places in the tables of Windows' audio devices. */
const AT = { list: 3, default: 4, byId: 5, store: 4, id: 5, count: 3, item: 4, value: 5 }

const MICROPHONES = 1
const SPEAKERS = 0
const FOR_TALKING = 2
const FOR_SOUNDS = 0
const PLUGGED_IN = 1
const READ = 0

const property = (set: string, number: number) => Buffer.concat([guid(set), Buffer.from([number, 0, 0, 0])])
const NAME = property('a45c254e-df1c-4efd-8020-67d146a850e0', 14)
/** How a device is connected: "USB", "HDAUDIO", "BTHHFENUM". */
const CONNECTION = property('a45c254e-df1c-4efd-8020-67d146a850e0', 24)
const SHAPE = property('1da5d803-d492-4edd-8c23-e0c0ffee7f0e', 0)
const HEADSET = 5

const TEXT_VALUE = 31

let enumerator: ComObject | undefined
const devices = () => {
  enumerator ??= ComObject.create(ENUMERATOR, ENUMERATOR_FACE)
  return enumerator
}

/** Fails when there is none. The communications device is the headset that someone has put on for calls. */
export const defaultMicrophone = (): ComObject =>
  devices().get(AT.default, 'int int', MICROPHONES, FOR_TALKING)
export const deviceById = (id: string): ComObject => devices().get(AT.byId, 'str16', id)

/**
 * What hears the computer's own sound: its loudspeaker, listened to from within. A system that can't do that may offer
 * a microphone that hears the same, whose name tests give.
 */
export function computerSound(): { device: ComObject; isLoopback: boolean } {
  const name = process.env.RAVVEL_COMPUTER_SOUND
  const heardBy = name && microphones().find((microphone) => microphone.name === name)
  if (heardBy) return { device: deviceById(heardBy.uid), isLoopback: false }
  return { device: devices().get(AT.default, 'int int', SPEAKERS, FOR_SOUNDS), isLoopback: true }
}

export const computerSoundId = (): string => idIfAny(() => computerSound().device)

/** Empty when there is no such device. */
function idIfAny(choose: () => ComObject): string {
  try {
    const device = choose()
    return idOf(device)
  } catch {
    return ''
  }
}

export function idOf(device: ComObject): string {
  const text = Buffer.alloc(8)
  device.call(AT.id, 'void*', text)
  return takeText(text.readBigUInt64LE())
}

export function microphones(): Array<{ uid: string; name: string; default: boolean }> {
  const list = devices().get(AT.list, 'int uint32', MICROPHONES, PLUGGED_IN)
  const count = Buffer.alloc(4)
  list.call(AT.count, 'void*', count)
  const usual = idIfAny(defaultMicrophone)
  return Array.from({ length: count.readUInt32LE() }, (_, index) => {
    const device = list.get(AT.item, 'uint32', index)
    const uid = idOf(device)
    return { uid, name: String(read(device, NAME) ?? uid), default: uid === usual }
  })
}

export const isBluetooth = (device: ComObject): boolean => /^BTH/i.test(String(read(device, CONNECTION)))

/** Undefined for a device that doesn't say how it is connected. */
export function isBuiltIn(uid: string): boolean | undefined {
  const device = deviceById(uid)
  const connection = read(device, CONNECTION)
  if (connection === undefined) return undefined
  return /^(HDAUDIO|INTELAUDIO|SOUNDWIRE)/i.test(String(connection)) && read(device, SHAPE) !== HEADSET
}

function read(device: ComObject, key: Buffer): string | number | undefined {
  const store = device.get(AT.store, 'uint32', READ)
  const value = Buffer.alloc(24)
  if (store.try(AT.value, 'void* void*', key, value) < 0) return undefined
  const kind = value.readUInt16LE()
  if (kind === TEXT_VALUE) return takeText(value.readBigUInt64LE(8))
  return kind === 0 ? undefined : value.readUInt32LE(8)
}
