import { SAMPLE_RATE } from './speech'

export const isWav = (file: Uint8Array): boolean => nameAt(file, 0) === 'RIFF'

/** Reads a 16-bit WAV file of any rate as the one channel that a microphone would have given. */
export function samplesOfWav(file: Uint8Array): Int16Array {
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
    } else if (name === 'data' && channels > 0 && rate > 0) {
      return toMicrophone(view(file.subarray(body, body + size)), channels, rate)
    }
    at = body + size + (size % 2)
  }
  throw new Error('This is not a 16-bit WAV file')
}

const nameAt = (file: Uint8Array, at: number) => String.fromCharCode(...file.subarray(at, at + 4))

const view = (file: Uint8Array) => new DataView(file.buffer, file.byteOffset, file.byteLength)

function toMicrophone(data: DataView, channels: number, rate: number): Int16Array {
  const frames = Math.floor(data.byteLength / 2 / channels)
  const at = (frame: number) => data.getInt16(Math.min(frame, frames - 1) * channels * 2, true)
  return Int16Array.from({ length: Math.floor((frames * SAMPLE_RATE) / rate) }, (_, index) => {
    const place = (index * rate) / SAMPLE_RATE
    const before = Math.floor(place)
    return at(before) + (at(before + 1) - at(before)) * (place - before)
  })
}
