import koffi from 'koffi'
import type { Guide } from './heard'
import type { Encode, Heard, SpokenWord } from './library'

const SYNCHRONOUS = 2
const UTF8 = 1
const BY_CHARACTERS = 1
const END_OF_LIST = 0
const WORD = 1

/** Debian's `espeak-ng`: many languages, in voices that are computed. */
export class Espeak {
  private readonly call = bindings()
  private readonly rate: number
  private sound: Uint8Array[] = []
  private heard: { start: number; end: number; fromMs: number }[] = []

  constructor() {
    this.rate = this.call.init(SYNCHRONOUS, 0, null, 0)
    if (this.rate < 0) throw new Error('espeak-ng has no data')
    this.call.onSound(koffi.register(this.take, koffi.pointer('EspeakSound')))
  }

  say(text: string, speaker: string, encode: Encode): Heard {
    const { samples, rate, words } = this.speak(text, speaker)
    return { mp3: encode(samples, samples.length, rate), words }
  }

  speak(text: string, speaker: string): Guide {
    this.sound = []
    this.heard = []
    this.call.choose(speaker)
    // It counts whole characters, where a text counts halves: two blanks stand for one outside the common plane.
    const plain = text.replace(/[\ud800-\udfff]/g, ' ')
    const size = Buffer.byteLength(plain) + 1
    this.call.synthesize(plain, size, 0, BY_CHARACTERS, 0, UTF8, null, null)
    const { buffer, byteOffset, length } = Buffer.concat(this.sound)
    const samples = new Int16Array(buffer, byteOffset, length >> 1)
    return { samples, rate: this.rate, words: this.words(samples.length / (this.rate / 1000)) }
  }

  /** Called while it speaks, with the next samples and the words that begin in them. */
  private readonly take = (samples: unknown, count: number, events: unknown): number => {
    if (samples && count > 0)
      this.sound.push((koffi.decode(samples, koffi.array('uint8', count * 2, 'Typed')) as Uint8Array).slice())
    for (let at = 0; ; at += koffi.sizeof('EspeakEvent')) {
      const event = koffi.decode(events, at, 'EspeakEvent') as Event
      if (event.type === END_OF_LIST) return 0
      // The end of a clause is told as a word of no length, anywhere.
      if (event.type !== WORD || event.length === 0) continue
      const start = event.position - 1
      // A number is told once for each word in which it is said.
      if (this.heard.at(-1)?.start === start) continue
      this.heard.push({ start, end: start + event.length, fromMs: event.ms })
    }
  }

  /** A word is told when it begins, and ends where the next one does. */
  private words(durationMs: number): SpokenWord[] {
    return this.heard.map((word, at) => ({
      ...word,
      toMs: Math.max(word.fromMs, Math.round(this.heard[at + 1]?.fromMs ?? durationMs)),
    }))
  }
}

interface Event {
  type: number
  position: number
  length: number
  ms: number
}

function bindings() {
  const espeak = koffi.load('libespeak-ng.so.1')
  koffi.struct('EspeakEvent', {
    type: 'int',
    id: 'unsigned int',
    position: 'int',
    length: 'int',
    ms: 'int',
    sample: 'int',
    data: 'void *',
    more: 'uint64_t',
  })
  koffi.proto('int EspeakSound(void *samples, int count, void *events)')
  return {
    init: espeak.func('int espeak_Initialize(int, int, const char *, int)'),
    onSound: espeak.func('void espeak_SetSynthCallback(EspeakSound *)'),
    choose: espeak.func('int espeak_SetVoiceByName(const char *)'),
    synthesize: espeak.func(
      'int espeak_Synth(const char *, size_t, unsigned int, int, unsigned int, unsigned int, void *, void *)',
    ),
  }
}
