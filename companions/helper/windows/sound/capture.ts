import { SAMPLE_RATE } from '@ravvel/contract/speech'
import { Refusal } from '../../lines'
import { type Capture, type CaptureListener, COMPUTER_SOUND } from '../../system'
import { microphonePermission } from '../consent'
import { type ComObject, guid } from '../native/com'
import { koffi } from '../native/koffi'
import { computerSound, defaultMicrophone, deviceById, idOf, isBluetooth } from './devices'

const kernel32 = koffi.load('kernel32.dll')
const QueryPerformanceCounter = kernel32.func('int QueryPerformanceCounter(void *count)')
const QueryPerformanceFrequency = kernel32.func('int QueryPerformanceFrequency(void *count)')

const AUDIO_CLIENT = '1CB9AD4C-DBFA-4c32-B178-C2F568A703B2'
const CAPTURE_CLIENT = 'C8ADBD64-E71E-48a0-A4DE-185C395CD317'

/** Places in the tables of a device, of its client and of the client's sound. */
const AT = { activate: 3, initialize: 3, start: 10, stop: 11, service: 14, buffer: 3, release: 4 }

const ANY_SERVER = 0x17
const SHARED = 0
/** Windows brings every device to our rate, and does it well. */
const CONVERT = 0x8800_0000
const LOOPBACK = 0x0002_0000
/** Windows keeps so much for us, so that nothing is lost while the process is busy. */
const KEPT_MS = 2000

const FETCH_MS = 10
/** A microphone that was pulled out may just fall silent, without any samples. */
const LOST_MS = 2000
/** What the computer plays comes only while it plays something. This late, silence is put in its place. */
const SILENCE_MS = 200

const IS_SILENT = 2

/** 16 kHz, mono, 16 bit. */
const FORMAT = Buffer.alloc(18)
FORMAT.writeUInt16LE(1, 0)
FORMAT.writeUInt16LE(1, 2)
FORMAT.writeUInt32LE(SAMPLE_RATE, 4)
FORMAT.writeUInt32LE(SAMPLE_RATE * 2, 8)
FORMAT.writeUInt16LE(2, 12)
FORMAT.writeUInt16LE(16, 14)

/**
 * Listens to a device. It is opened on another thread, since a headset takes a second or two; its sound is fetched by
 * this one, which may be busy for a while without losing any.
 */
export class WindowsCapture implements Capture {
  device: string | null = null
  isBluetooth = false

  private readonly opened: Promise<void>
  private client: ComObject | null = null
  private sound: ComObject | null = null
  private fetching: NodeJS.Timeout | undefined
  /** Until when we have samples, by `performance.now()`. A headset may take seconds until the first. */
  private heardUntil = Number.POSITIVE_INFINITY
  isOver = false
  private isLoopback = false

  constructor(
    wanted: string | null,
    private readonly listener: CaptureListener,
    private readonly closed: () => void,
  ) {
    this.opened = this.open(wanted).catch((error) => {
      this.end(error instanceof Refusal ? error : undefined)
    })
  }

  async stop(): Promise<void> {
    await this.opened
    if (this.isOver) return
    this.fetch()
    this.close()
  }

  private async open(wanted: string | null): Promise<void> {
    const permission = microphonePermission()
    if (permission !== 'granted' && wanted !== COMPUTER_SOUND) {
      throw new Refusal('permissionDenied', `the microphone permission is ${permission}`)
    }
    const computer = wanted === COMPUTER_SOUND ? computerSound() : null
    const device = computer?.device ?? (wanted === null ? defaultMicrophone() : deviceById(wanted))
    this.isLoopback = computer?.isLoopback ?? false
    const id = idOf(device)
    this.isBluetooth = isBluetooth(device)
    const flags = this.isLoopback ? CONVERT + LOOPBACK : CONVERT
    this.client = await device.getAside(
      AT.activate,
      'void* uint32 void*',
      guid(AUDIO_CLIENT),
      ANY_SERVER,
      null,
    )
    const settings = [SHARED, flags, KEPT_MS * 10_000, 0, FORMAT, null]
    await this.client.callAside(AT.initialize, 'int uint32 int64 int64 void* void*', ...settings)
    this.sound = this.client.get(AT.service, 'void*', guid(CAPTURE_CLIENT))
    await this.client.callAside(AT.start, '')
    this.device = id
    if (this.isLoopback) this.heardUntil = performance.now()
    this.fetching = setInterval(() => this.fetch(), FETCH_MS)
  }

  private fetch(): void {
    const now = performance.now()
    const place = Buffer.alloc(8)
    const frames = Buffer.alloc(4)
    const flags = Buffer.alloc(4)
    const time = Buffer.alloc(8)
    for (let result = 0; !this.isOver; ) {
      const types = 'void* void* void* void* void*'
      result = this.sound!.try(AT.buffer, types, place, frames, flags, null, time)
      if (result < 0) {
        this.end()
        return
      }
      const count = frames.readUInt32LE()
      if (result > 0 || count === 0) break
      const samples =
        flags.readUInt32LE() & IS_SILENT
          ? new Int16Array(count)
          : (koffi.decode(place.readBigUInt64LE(), koffi.array('int16', count, 'Typed')) as Int16Array)
      this.sound!.call(AT.release, 'uint32', count)
      this.heardUntil = now
      this.listener.samples(samples, heardAt(time.readBigUInt64LE(), now))
    }
    const missing = now - this.heardUntil
    if (this.isLoopback && missing > SILENCE_MS) {
      this.heardUntil = now
      this.listener.samples(new Int16Array((missing * SAMPLE_RATE) / 1000), now - missing)
    } else if (missing > LOST_MS) {
      this.end()
    }
  }

  private end(why?: Refusal): void {
    if (this.isOver) return
    this.close()
    this.listener.ended(this.device, why)
  }

  /** Lets go of the device at once. */
  close(): void {
    this.isOver = true
    clearInterval(this.fetching)
    this.client?.try(AT.stop, '')
    this.sound?.release()
    this.client?.release()
    this.sound = this.client = null
    this.closed()
  }
}

/** When something was heard, by our clock. Windows counts in steps of 100 ns since the computer's start. */
function heardAt(time: bigint, now: number): number {
  const count = Buffer.alloc(8)
  QueryPerformanceCounter(count)
  const age = (Number(count.readBigInt64LE()) / frequency) * 1000 - Number(time) / 10_000
  return age >= 0 && age <= KEPT_MS ? now - age : now
}

const frequency = (() => {
  const perSecond = Buffer.alloc(8)
  QueryPerformanceFrequency(perSecond)
  return Number(perSecond.readBigInt64LE())
})()
