import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import koffi from 'koffi'
import { PAUSE_MS, type Phrase } from './ear'
import { EVERYDAY } from './everyday'
import { languageModel } from './language-model'

/** Where Debian's package `pocketsphinx-en-us` puts its English model. */
const MODEL = '/usr/share/pocketsphinx/model/en-us'

const OPTIONS = {
  '-hmm': `${MODEL}/en-us`,
  '-dict': `${MODEL}/cmudict-en-us.dict`,
  '-logfn': '/dev/null',
  // Its last pass over the words costs time at the very end and made more mistakes than it mended.
  '-bestpath': 'no',
  // Half the work, and the same words.
  '-maxhmmpf': '5000',
  '-maxwpf': '20',
}

/**
 * How much everyday phrases count next to the general model. The recogniser raises probabilities to a high power
 * before it adds them up, so this is far less of a whisper than it looks.
 */
const EVERYDAY_WEIGHT = 0.001

/** The recogniser itself. Its calls take as long as they compute, so it belongs into a process of its own. */
export class Sphinx {
  private readonly call = bindings()
  private readonly decoder: unknown

  constructor() {
    const { parseOptions, optionTable, init } = this.call
    if (!existsSync(MODEL)) throw new Error(`there is no speech model in ${MODEL}`)
    const options = ['sphinx', ...Object.entries(OPTIONS).flat()]
    const config = parseOptions(null, optionTable(), options.length, options, 1)
    this.decoder = init(config)
    if (!this.decoder || !this.learnLanguage(config)) {
      throw new Error(`the speech model in ${MODEL} can’t be read`)
    }
  }

  private learnLanguage(config: unknown): boolean {
    const { logTable, readModel, mixModels, setModel, useModel } = this.call
    const folder = mkdtempSync(join(tmpdir(), 'ravvel-speech-'))
    try {
      const everyday = join(folder, 'everyday.arpa')
      writeFileSync(everyday, languageModel(EVERYDAY))
      const files = [`${MODEL}/en-us.lm.bin`, everyday]
      const models = files.map((file) => readModel(config, file, 0, logTable(this.decoder)))
      if (models.includes(null)) return false
      const weights = [1 - EVERYDAY_WEIGHT, EVERYDAY_WEIGHT]
      const mix = mixModels(config, models, ['general', 'everyday'], weights, models.length)
      return setModel(this.decoder, 'mix', mix) === 0 && useModel(this.decoder, 'mix') === 0
    } finally {
      rmSync(folder, { recursive: true })
    }
  }

  begin(): void {
    this.call.startUtterance(this.decoder)
  }

  /** Takes 16 kHz samples, and answers whether the last of them were speech. */
  hear(samples: Uint8Array): boolean {
    this.call.processRaw(this.decoder, samples, samples.length >> 1, 0, 0)
    return this.call.inSpeech(this.decoder) !== 0
  }

  /** What was said since the beginning, as far as it can tell. */
  get text(): string {
    return this.call.hypothesis(this.decoder, [0]) ?? ''
  }

  /** Understands a whole phrase, which it does better than one that is still going on. */
  read(samples: Uint8Array): Phrase[] {
    this.begin()
    this.call.processRaw(this.decoder, samples, samples.length >> 1, 0, 1)
    return this.end()
  }

  end(): Phrase[] {
    this.call.endUtterance(this.decoder)
    const phrases: Phrase[] = []
    let words: string[] = []
    // Silence before the first word is left out of what the library counts, so times begin with that word.
    let first: number | undefined
    let startMs = 0
    let endMs = 0
    const phrase = (pauseMs: number): Phrase => ({ text: words.join(' '), pauseMs, startMs, endMs })
    for (const { word, atMs, ms } of this.segments()) {
      if (isSilence(word)) {
        if (words.length === 0 || (ms < BREATH_MS && word !== NEW_SENTENCE)) continue
        const pauseMs = word === NEW_SENTENCE ? Math.max(ms, PAUSE_MS) : ms
        phrases.push(phrase(pauseMs))
        words = []
      } else if (!isNoise(word)) {
        first ??= atMs
        if (words.length === 0) startMs = atMs - first
        endMs = atMs - first + ms
        words.push(word.replace(/\(\d+\)$/, ''))
      }
    }
    return words.length > 0 ? [...phrases, phrase(0)] : phrases
  }

  /** Every word and silence, with its place and length. */
  private *segments(): Generator<{ word: string; atMs: number; ms: number }> {
    const { firstSegment, nextSegment, wordOf, framesOf } = this.call
    for (let at = firstSegment(this.decoder, [0]); at; at = nextSegment(at)) {
      const [first, last] = [[0], [0]]
      framesOf(at, first, last)
      yield { word: wordOf(at), atMs: first[0]! * FRAME_MS, ms: (last[0]! - first[0]! + 1) * FRAME_MS }
    }
  }
}

const FRAME_MS = 10
/** A shorter silence lies between any two words. */
const BREATH_MS = 40
/** Heard where the language model expects a new sentence, however short the silence is. */
const NEW_SENTENCE = '<s>'

const isSilence = (word: string): boolean => [NEW_SENTENCE, '</s>', '<sil>'].includes(word)
/** Laughter, coughs and the like, as the model names them. */
const isNoise = (word: string): boolean => /^[[+]/.test(word)

function bindings() {
  const base = koffi.load('libsphinxbase.so.3')
  const sphinx = koffi.load('libpocketsphinx.so.3')
  return {
    optionTable: sphinx.func('void *ps_args()'),
    parseOptions: base.func('void *cmd_ln_parse_r(void *, void *, int32_t, const char **, int32_t)'),
    init: sphinx.func('void *ps_init(void *)'),
    logTable: sphinx.func('void *ps_get_logmath(void *)'),
    readModel: base.func('void *ngram_model_read(void *, const char *, int, void *)'),
    mixModels: base.func(
      'void *ngram_model_set_init(void *, void **, const char **, const float *, int32_t)',
    ),
    setModel: sphinx.func('int ps_set_lm(void *, const char *, void *)'),
    useModel: sphinx.func('int ps_set_search(void *, const char *)'),
    startUtterance: sphinx.func('int ps_start_utt(void *)'),
    processRaw: sphinx.func('int ps_process_raw(void *, const void *, size_t, int, int)'),
    inSpeech: sphinx.func('uint8_t ps_get_in_speech(void *)'),
    endUtterance: sphinx.func('int ps_end_utt(void *)'),
    firstSegment: sphinx.func('void *ps_seg_iter(void *, _Out_ int32_t *)'),
    nextSegment: sphinx.func('void *ps_seg_next(void *)'),
    wordOf: sphinx.func('const char *ps_seg_word(void *)'),
    framesOf: sphinx.func('void ps_seg_frames(void *, _Out_ int *, _Out_ int *)'),
    hypothesis: sphinx.func('const char *ps_get_hyp(void *, _Out_ int32_t *)') as (
      decoder: unknown,
      score: number[],
    ) => string | null,
  }
}
