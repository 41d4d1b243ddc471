import { SAMPLE_RATE } from './speech'

/** A rate that no device has would blow a small file up. */
const RATES = { min: 4000, max: 768_000 }

export const isWav = (file: Uint8Array): boolean => nameAt(file, 0) === 'RIFF'

/** Reads a 16-bit WAV file of any rate as the one channel that a microphone would have given: its first. */
export const samplesOfWav = (file: Uint8Array): Int16Array => lanesOfWav(file, 1)[0]!

/** Reads each channel, at most so many, at the rate of speech. */
export function lanesOfWav(file: Uint8Array, most: number): Int16Array[] {
  const fields = view(file)
  let channels = 0
  let rate = 0
  for (let at = 12; at + 8 <= file.length; ) {
    const name = nameAt(file, at)
    const size = fields.getUint32(at + 4, true)
    const body = at + 8
    if (name === 'fmt ') {
      if (fields.getUint16(body + 14, true) !== 16) break
      channels = fields.getUint16(body + 2, true)
      rate = fields.getUint32(body + 4, true)
    } else if (name === 'data' && channels > 0 && RATES.min <= rate && rate <= RATES.max) {
      const data = view(file.subarray(body, body + size))
      return Array.from({ length: Math.min(channels, most) }, (_, lane) =>
        atSpeechRate(data, lane, channels, rate),
      )
    }
    at = body + size + (size % 2)
  }
  throw new Error('This is not a 16-bit WAV file')
}

const nameAt = (file: Uint8Array, at: number) => String.fromCharCode(...file.subarray(at, at + 4))

const view = (file: Uint8Array) => new DataView(file.buffer, file.byteOffset, file.byteLength)

function atSpeechRate(data: DataView, lane: number, channels: number, rate: number): Int16Array {
  const frames = Math.floor(data.byteLength / 2 / channels)
  const at = (frame: number) => data.getInt16((Math.min(frame, frames - 1) * channels + lane) * 2, true)
  return Int16Array.from({ length: Math.floor((frames * SAMPLE_RATE) / rate) }, (_, index) => {
    const place = (index * rate) / SAMPLE_RATE
    const before = Math.floor(place)
    return at(before) + (at(before + 1) - at(before)) * (place - before)
  })
}
