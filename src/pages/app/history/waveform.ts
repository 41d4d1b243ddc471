/*
 * Turns a recorded sound into a fixed number of bars for drawing. The hook decodes the data
 * address, waveformOf measures the samples, and the result is kept together with its address.
 */
import { SAMPLE_RATE } from '@ravvel/contract/speech'
import { useEffect, useState } from 'react'

export const WAVEFORM_BARS = 72

const SILENCE = 0.0001

/** The loudness of each bar, from 0 to 1, relative to the loudest. */
function waveformOf(samples: Float32Array): number[] {
  const loudness = Array.from({ length: WAVEFORM_BARS }, (_, bar) => {
    const start = Math.floor((bar * samples.length) / WAVEFORM_BARS)
    // At least one sample per bar: with 36 samples, bars 0 and 1 both read sample 0 instead of
    // being empty.
    const end = Math.max(start + 1, Math.floor(((bar + 1) * samples.length) / WAVEFORM_BARS))
    const part = samples.subarray(start, end)
    return part.length ? Math.sqrt(part.reduce((sum, it) => sum + it * it, 0) / part.length) : 0
  })
  const peak = Math.max(...loudness)
  // The exponent lifts quiet bars: half the peak becomes about 0.62. Near silence gives zeros,
  // which also avoids dividing by zero.
  return loudness.map((value) => (peak <= SILENCE ? 0 : (value / peak) ** 0.7))
}

/** Null until the recording behind the data address has been decoded, and for one that can't be. */
export function useWaveform(dataUrl: string | null): number[] | null {
  const [drawn, setDrawn] = useState<{ dataUrl: string; bars: number[] } | null>(null)
  useEffect(() => {
    if (!dataUrl) return
    // Drops a decoding that finishes after the address has changed.
    let late = false
    decode(dataUrl).then(
      (samples) => late || setDrawn({ dataUrl, bars: waveformOf(samples) }),
      () => {},
    )
    return () => {
      late = true
    }
  }, [dataUrl])
  // Bars of the previous address are never returned for a new one.
  return drawn?.dataUrl === dataUrl ? drawn.bars : null
}

async function decode(dataUrl: string): Promise<Float32Array> {
  const bytes = Uint8Array.from(atob(dataUrl.slice(dataUrl.indexOf(',') + 1)), (it) => it.charCodeAt(0))
  const audio = await new OfflineAudioContext(1, 1, SAMPLE_RATE).decodeAudioData(bytes.buffer)
  return audio.getChannelData(0)
}
