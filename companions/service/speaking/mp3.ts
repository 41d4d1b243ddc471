import koffi from 'koffi'
import { KILOBITS, MP3_RATE } from './library'

const MONO = 3
const FAST = 7

/** The encoder that ffmpeg uses, too. Each sound is complete in itself, so that several in a row are one MP3. */
export class Mp3 {
  private readonly call = bindings()

  /** Takes 16-bit samples, mono, from a buffer or from a library's own memory. */
  encoded(samples: unknown, count: number, rate: number): Uint8Array {
    const { open, prepare, encode, flush, close } = this.call
    const encoder = open()
    try {
      for (const [set, value] of this.call.settings) set(encoder, value)
      this.call.setRate(encoder, rate)
      if (prepare(encoder) < 0) throw new Error('The MP3 encoder refuses its settings')
      const sound = Buffer.alloc(Math.ceil(count * (MP3_RATE / rate)) * 2 + 16_384)
      const size = encode(encoder, samples, samples, count, sound, sound.length)
      return sound.subarray(0, size + flush(encoder, sound.subarray(size), sound.length - size))
    } finally {
      close(encoder)
    }
  }
}

type Set = (encoder: unknown, value: number) => number

function bindings() {
  const lame = koffi.load('libmp3lame.so.0')
  const setting = (name: string): Set => lame.func(`int lame_set_${name}(void *, int)`)
  const settings: [Set, number][] = [
    [setting('out_samplerate'), MP3_RATE],
    [setting('num_channels'), 1],
    [setting('mode'), MONO],
    [setting('brate'), KILOBITS],
    [setting('quality'), FAST],
    // An index would be written last and stand first.
    [setting('bWriteVbrTag'), 0],
    [setting('disable_reservoir'), 1],
  ]
  return {
    settings,
    setRate: setting('in_samplerate'),
    open: lame.func('void *lame_init()'),
    prepare: lame.func('int lame_init_params(void *)'),
    encode: lame.func(
      'int lame_encode_buffer(void *, const void *, const void *, int, _Out_ uint8_t *, int)',
    ),
    flush: lame.func('int lame_encode_flush(void *, _Out_ uint8_t *, int)'),
    close: lame.func('int lame_close(void *)'),
  }
}
