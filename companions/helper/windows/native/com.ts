import type { TypeObject } from 'koffi'
import { aside, type Call, koffi } from './koffi'

const ole32 = koffi.load('ole32.dll')
const CoInitializeEx = ole32.func('int CoInitializeEx(void *reserved, uint32 mode)')
const CoCreateInstance = ole32.func(
  'int CoCreateInstance(void *clsid, void *outer, uint32 context, void *iid, void *made)',
)
const CoTaskMemFree = ole32.func('void CoTaskMemFree(void *memory)')

const FREE_THREADED = 0
const ANY_SERVER = 0x17

const RELEASE = 2

/** The bytes of a GUID: the first three of its groups are numbers, whose lowest byte comes first. */
export function guid(text: string): Buffer {
  const bytes = Buffer.from(text.replaceAll('-', ''), 'hex')
  bytes.subarray(0, 4).reverse()
  bytes.subarray(4, 6).reverse()
  bytes.subarray(6, 8).reverse()
  return bytes
}

const prototypes = new Map<string, TypeObject>()

/**
 * An object of Windows that is known by its table of functions only. A function is called by its place in the table,
 * with the types of its arguments; all of them answer a number, which is negative for a failure.
 */
export class ComObject {
  constructor(readonly address: bigint) {
    forgotten.register(this, address, this)
  }

  static create(clsid: string, iid: string): ComObject {
    // Once for the process: whichever thread works for us then counts as initialised.
    CoInitializeEx(null, FREE_THREADED)
    const made = Buffer.alloc(8)
    const result = CoCreateInstance(guid(clsid), null, ANY_SERVER, guid(iid), made)
    check(result)
    return new ComObject(made.readBigUInt64LE())
  }

  /** Answers what the function answers, a failure included. */
  try(place: number, types: string, ...args: unknown[]): number {
    return functionAt(this.address, place, types)(this.address, ...args)
  }

  call(place: number, types: string, ...args: unknown[]): void {
    check(this.try(place, types, ...args))
  }

  /** For calls that may take a while. */
  async callAside(place: number, types: string, ...args: unknown[]): Promise<void> {
    check(await aside(functionAt(this.address, place, types), this.address, ...args))
  }

  /** The object that a function hands over by its last argument. */
  get(place: number, types: string, ...args: unknown[]): ComObject {
    const made = Buffer.alloc(8)
    this.call(place, `${types} void*`, ...args, made)
    return objectAt(made)
  }

  async getAside(place: number, types: string, ...args: unknown[]): Promise<ComObject> {
    const made = Buffer.alloc(8)
    await this.callAside(place, `${types} void*`, ...args, made)
    return objectAt(made)
  }

  /** Lets go of it now; otherwise that happens some time after its last use. */
  release(): void {
    forgotten.unregister(this)
    release(this.address)
  }
}

function check(result: number): void {
  if (result < 0) throw new Error(`Windows refuses with 0x${(result >>> 0).toString(16)}`)
}

function functionAt(object: bigint, place: number, types: string): Call {
  let prototype = prototypes.get(types)
  if (!prototype) {
    prototype = koffi.proto('int', ['void*', ...types.split(' ').filter(Boolean)])
    prototypes.set(types, prototype)
  }
  const table = koffi.decode(object, 'void*')
  return koffi.decode(koffi.decode(table, place * 8, 'void*'), prototype)
}

const release = (object: bigint) => functionAt(object, RELEASE, '')(object)
const forgotten = new FinalizationRegistry(release)

function objectAt(made: Buffer): ComObject {
  const address = made.readBigUInt64LE()
  if (!address) throw new Error('Windows has no such object')
  return new ComObject(address)
}

/** Takes a text over that Windows has made for us. */
export function takeText(address: bigint): string {
  const text = koffi.decode.string16(address)
  CoTaskMemFree(address)
  return text
}
