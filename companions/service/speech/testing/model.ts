/*
 * Builds a tiny streaming transducer by hand, as three ONNX graphs and a token list, and makes the
 * sound it can hear. The encoder scores each word by the loudness of its tone's band, the decoder
 * punishes a repeated word, and the joiner adds both. All parts share one numbering: words in
 * pairs, a pair for each language, and the blank last.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { onnx } from '../../models/testing/onnx'

const BANDS = 8
/** Frames of the sound that make one step. */
const STEP = 8
/** The bands in which the two tones lie, in Hz. */
const TONES = { 1000: 2, 3000: 5 }
/**
 * Added to a score, this puts a word far below the blank.
 */
const NEVER = -1000

/**
 * Writes a speech model of 2 KB. It hears two tones, and has a word for each in every language it is given; without a
 * language it speaks the first.
 */
export function writeModel(folder: string, languages: Record<string, [string, string]>): void {
  // The position in this list is a word's id: even ids belong to the first tone, odd ones to the
  // second. Two languages give ids 0 to 3 and the blank 4, so `size` is 5.
  const words = Object.values(languages).flat()
  const size = words.length + 1
  const tags = Object.keys(languages)
  // Values lie row by row: with 8 columns, value 9 is row 1, column 1. The last dimension of 1
  // serves as kernel width in `ears`, and stretches over all steps in `spoken`.
  const grid = (rows: number, columns: number, value: (row: number, column: number) => number) => ({
    shape: [rows, columns, 1],
    values: Array.from({ length: rows * columns }, (_, at) => value(Math.floor(at / columns), at % columns)),
  })
  const bands = Object.values(TONES)
  const cache = ['float', 'N', 1, 1, 1] as const
  // Hands a state on unchanged, under the name of the matching output.
  const keep = (name: string): [string, string[], string[]] => ['Identity', [name], [`${name}_next`]]

  // The blank has no band and scores -1 whatever sounds, so a word wins once its band's average
  // over a step rises above that. `spoken` then sinks the words of other languages: for row 1, ids
  // 2 and 3 keep their score.
  const encoder = onnx({
    inputs: {
      audio_signal: ['float', 'N', BANDS, 'T'],
      length: ['int64', 'N'],
      cache_last_channel: [...cache],
      cache_last_time: [...cache],
      cache_last_channel_len: ['int64', 'N'],
      prompt_index: ['int64', 'N'],
    },
    outputs: {
      scores: ['float', 'N', size, 'S'],
      steps: ['int64', 'N'],
      cache_last_channel_next: [...cache],
      cache_last_time_next: [...cache],
      cache_last_channel_len_next: ['int64', 'N'],
    },
    tables: {
      ears: grid(size, BANDS, (word, band) => (word < words.length && bands[word % 2] === band ? 1 : 0)),
      blank: { shape: [size], values: [...words.map(() => 0), -1] },
      spoken: grid(tags.length, size, (tag, word) =>
        word === words.length || word >> 1 === tag ? 0 : NEVER,
      ),
      step: { shape: [1], values: [STEP], type: 'int64' },
    },
    nodes: [
      ['AveragePool', ['audio_signal'], ['sound'], { kernel_shape: [STEP], strides: [STEP] }],
      ['Conv', ['sound', 'ears', 'blank'], ['heard'], { kernel_shape: [1] }],
      ['Gather', ['spoken', 'prompt_index'], ['language'], { axis: 0 }],
      ['Add', ['heard', 'language'], ['scores']],
      ['Div', ['length', 'step'], ['steps']],
      keep('cache_last_channel'),
      keep('cache_last_time'),
      keep('cache_last_channel_len'),
    ],
    metadata: {
      vocab_size: words.length,
      window_size: STEP,
      chunk_shift: STEP,
      subsampling_factor: STEP,
      normalize_type: 'NA',
      pred_rnn_layers: 1,
      pred_hidden: 1,
      ...Object.fromEntries(
        ['channel', 'time'].flatMap((name) => [1, 2, 3].map((it) => [`cache_last_${name}_dim${it}`, 1])),
      ),
      prompt_dictionary: JSON.stringify(Object.fromEntries(tags.map((tag, row) => [tag, row]))),
      auto_prompt_id: 0,
    },
  })

  // `after` has a row for each last token. The row comes out as N × 1 × size and is turned to N ×
  // size × 1, the shape the joiner adds to one step of the encoder.
  const decoder = onnx({
    inputs: {
      token: ['int32', 'N', 1],
      length: ['int32', 'N'],
      first: ['float', 1, 'N', 1],
      second: ['float', 1, 'N', 1],
    },
    outputs: {
      column: ['float', 'N', size, 1],
      length_next: ['int32', 'N'],
      first_next: ['float', 1, 'N', 1],
      second_next: ['float', 1, 'N', 1],
    },
    // No word follows itself: a tone is longer than a step.
    tables: {
      after: {
        shape: [size, size],
        values: grid(size, size, (last, next) => (last === next && last < words.length ? NEVER : 0)).values,
      },
    },
    nodes: [
      ['Gather', ['after', 'token'], ['row'], { axis: 0 }],
      ['Transpose', ['row'], ['column'], { perm: [0, 2, 1] }],
      keep('length'),
      keep('first'),
      keep('second'),
    ],
  })

  const joiner = onnx({
    inputs: { heard: ['float', 'N', size, 1], after: ['float', 'N', size, 1] },
    outputs: { logits: ['float', 'N', 1, size] },
    nodes: [
      ['Add', ['heard', 'after'], ['sum']],
      ['Transpose', ['sum'], ['logits'], { perm: [0, 2, 1] }],
    ],
  })

  mkdirSync(folder, { recursive: true })
  // The ids must follow the order of the score rows, with the blank at `words.length`.
  const tokens = [...words, '<blk>'].map((word, id) => `${word} ${id}\n`).join('')
  const files = {
    'encoder.onnx': encoder,
    'decoder.onnx': decoder,
    'joiner.onnx': joiner,
    'tokens.txt': tokens,
  }
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content)
}

/** Both tones one after the other, with a little silence around them: 16 kHz samples, 16 bits. */
export function twoTones(): Buffer {
  // At 0 Hz the sine is 0, which gives the silence: three times 200 ms, and 500 ms for each tone,
  // 1.6 seconds in all.
  const parts = [0, 1000, 0, 3000, 0].flatMap((hz) =>
    Array.from({ length: hz ? 8000 : 3200 }, (_, at) =>
      Math.round(12_000 * Math.sin((2 * Math.PI * hz * at) / 16_000)),
    ),
  )
  // Passes the memory beneath the array, as `Buffer.from` on the array itself would cut each
  // sample down to one byte.
  return Buffer.from(Int16Array.from(parts).buffer)
}
