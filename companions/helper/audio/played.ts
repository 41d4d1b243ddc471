import { SAMPLE_RATE } from '@ravvel/contract/speech'
import { type Capture, type CaptureListener, FRAGMENT_MS } from '../system'

/** Plays recorded speech as if it were spoken now, `pace` times as fast, with silence after its end. */
export function playSpeech(speech: Int16Array, pace: number, listener: CaptureListener): Capture {
  const startedAt = performance.now()
  let sent = 0
  const deliver = () => {
    const due = Math.floor(((performance.now() - startedAt) * pace * SAMPLE_RATE) / 1000)
    if (due <= sent) return
    const samples = new Int16Array(due - sent)
    samples.set(speech.subarray(sent, due))
    const at = startedAt + (sent * 1000) / SAMPLE_RATE / pace
    sent = due
    listener.samples(samples, at)
  }
  const ticking = setInterval(deliver, FRAGMENT_MS)
  return {
    device: null,
    isBluetooth: false,
    async stop() {
      clearInterval(ticking)
      deliver()
    },
  }
}
