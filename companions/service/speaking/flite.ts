import koffi from 'koffi'
import type { Encode, Heard, SpokenWord } from './library'

/** Sounds that English lacks, by the letter that comes nearest. */
const NEAREST: Record<string, string> = {
  ...{ '‘': "'", '’': "'", '‚': ',', '“': '"', '”': '"', '„': '"', '–': '-', '…': '.' },
  ...{ ß: 's', æ: 'e', Æ: 'E', ø: 'o', Ø: 'O', œ: 'e', ł: 'l', Ł: 'L', đ: 'd', ı: 'i' },
}

/** The library reads ASCII alone. One plain character stands for each other one, so that every place still fits. */
function inAscii(text: string): string {
  return text.replace(/[^\x20-\x7e]/g, (character) => {
    const plain = NEAREST[character] ?? character.normalize('NFD')[0]!
    return /[\x20-\x7e]/.test(plain) ? plain : ' '
  })
}

/** Debian's `flite`: English, in voices that were recorded from people. */
export class Flite {
  private readonly call = bindings()
  private readonly voices = new Map<string, { voice: unknown; library: unknown }>()

  constructor() {
    this.call.init()
  }

  say(text: string, speaker: string, encode: Encode): Heard {
    const { synthesize, waveOf, release } = this.call
    const plain = inAscii(text)
    const spoken = synthesize(plain, this.voice(speaker))
    try {
      const { samples, count, rate } = koffi.decode(waveOf(spoken), 'FliteWave') as Wave
      return { mp3: encode(samples, count, rate), words: [...this.words(spoken, plain)] }
    } finally {
      release(spoken)
    }
  }

  private voice(speaker: string): unknown {
    let open = this.voices.get(speaker)
    if (!open) {
      const library = koffi.load(`libflite_cmu_us_${speaker}.so.1`)
      const voice = library.func(`void *register_cmu_us_${speaker}(const char *)`)(null)
      // A library that nothing holds is unloaded, with the voice in it.
      open = { voice, library }
      this.voices.set(speaker, open)
    }
    return open.voice
  }

  /** A number is one token and several words; the token has a place in the text. */
  private *words(spoken: unknown, plain: string): Generator<SpokenWord> {
    const { relation, first, next, textOf, secondsOf } = this.call
    let end = 0
    for (let token = first(relation(spoken, 'Token')); token; token = next(token)) {
      const name = textOf(token, 'name')
      const start = plain.indexOf(name, end)
      if (start < 0) continue
      end = start + name.length
      const toMs = Math.round(secondsOf(token, LAST_SOUND) * 1000)
      const fromMs = Math.round(secondsOf(token, FIRST_SOUND) * 1000)
      if (toMs > fromMs) yield { start, end, fromMs, toMs }
    }
  }
}

/** From a token to the end of the sound before its first one, and to the end of its last. */
const FIRST_SOUND = 'daughter1.R:SylStructure.daughter1.daughter1.R:Segment.p.end'
const LAST_SOUND = 'daughtern.R:SylStructure.daughtern.daughtern.R:Segment.end'

interface Wave {
  rate: number
  count: number
  samples: unknown
}

function bindings() {
  const flite = koffi.load('libflite.so.1')
  koffi.struct('FliteWave', {
    type: 'void *',
    rate: 'int',
    count: 'int',
    channels: 'int',
    samples: 'void *',
  })
  return {
    init: flite.func('int flite_init()'),
    synthesize: flite.func('void *flite_synth_text(const char *, void *)'),
    waveOf: flite.func('void *utt_wave(void *)'),
    release: flite.func('void delete_utterance(void *)'),
    relation: flite.func('void *utt_relation(void *, const char *)'),
    first: flite.func('void *relation_head(void *)'),
    next: flite.func('void *item_next(void *)'),
    textOf: flite.func('const char *item_feat_string(void *, const char *)') as (
      item: unknown,
      feature: string,
    ) => string,
    secondsOf: flite.func('float flite_ffeature_float(void *, const char *)') as (
      item: unknown,
      path: string,
    ) => number,
  }
}
