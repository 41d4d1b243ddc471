/*
 * Writes tiny ONNX models and their tables into a folder, in place of real voices. The inputs are
 * declared in full, but only lengths count: the number of letters gives the duration, and the
 * number of latent steps gives the length of the sound. Letters, style and noise change nothing in
 * what is heard, so the result is the same each time.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { onnx } from '../../models/testing/onnx'

/**
 * It stands in both shapes at the head of `voice.bin` and sets the size of the zeros behind them:
 * 2 × 10 × 4 × 4 = 320 bytes.
 */
const SPEAKERS = 10
const RATE = 44_100
/**
 * `tts.json` gives this as 24 × 6 and `STEP` as 512 × 6, so both must stay multiples of 6.
 */
const LATENT = 144
/** Samples for each step of the model. */
const STEP = 3072
const SECONDS_PER_LETTER = 0.06

/** A tone that fits a step, so that nothing is heard where the next one begins. */
const toneOf = (hz: number) => {
  // Whole turns only, so that a step ends where the next begins: 1000 Hz would need 69.66 turns in
  // 3072 samples, gets 70 and becomes about 1005 Hz.
  const turns = Math.round((hz * STEP) / RATE)
  return Array.from({ length: STEP }, (_, at) => 0.3 * Math.sin((2 * Math.PI * turns * at) / STEP))
}

/**
 * Writes a model of natural voices, 300 KB long. Whatever it says is two tones, one after the other: 60 ms for each
 * letter and some more for each text. Our made-up ears know these tones (`speech/testing/model.ts`).
 */
export function writeVoices(folder: string): void {
  const text = { text_ids: ['int64', 1, 'T'], text_mask: ['float', 1, 1, 'T'] } as const
  // `A` and `B` are left open, as no node reads the style: each speaker sounds alike.
  const style = ['float', 1, 'A', 'B'] as const
  const latent = ['float', 1, LATENT, 'L'] as const
  // The vocoder multiplies the latent by 0 and adds 1, which leaves a 1 for each step whatever the
  // noise was. Their running sum divided by their number is rounded to 0 for the first tone or 1
  // for the second. Four steps give 0.25, 0.5, 0.75 and 1, thus 0, 0, 1, 1, since a half is
  // rounded to the even number. A single step gives 1 and has the second tone only.
  const files = {
    'duration_predictor.int8.onnx': onnx({
      inputs: { text_ids: [...text.text_ids], style_dp: [...style], text_mask: [...text.text_mask] },
      outputs: { duration: ['float', 1] },
      tables: {
        each: { shape: [1], values: [SECONDS_PER_LETTER] },
        one: { shape: [1], values: [1], type: 'int64' },
      },
      nodes: [
        ['ReduceSum', ['text_mask'], ['length']],
        ['Reshape', ['length', 'one'], ['flat']],
        ['Mul', ['flat', 'each'], ['duration']],
      ],
    }),
    'text_encoder.int8.onnx': onnx({
      inputs: { text_ids: [...text.text_ids], style_ttl: [...style], text_mask: [...text.text_mask] },
      outputs: { text_emb: ['float', 1, 1, 'T'] },
      nodes: [['Identity', ['text_mask'], ['text_emb']]],
    }),
    'vector_estimator.int8.onnx': onnx({
      inputs: {
        noisy_latent: [...latent],
        text_emb: ['float', 1, 1, 'T'],
        style_ttl: [...style],
        latent_mask: ['float', 1, 1, 'L'],
        text_mask: [...text.text_mask],
        current_step: ['float', 1],
        total_step: ['float', 1],
      },
      outputs: { denoised_latent: [...latent] },
      nodes: [['Identity', ['noisy_latent'], ['denoised_latent']]],
    }),
    'vocoder.int8.onnx': onnx({
      inputs: { latent: [...latent] },
      outputs: { wav_tts: ['float', 1, 'N'] },
      tables: {
        tones: { shape: [2, STEP], values: [...toneOf(1000), ...toneOf(3000)] },
        nothing: { shape: [1], values: [0] },
        one: { shape: [1], values: [1] },
        inside: { shape: [1], values: [1], type: 'int64' },
        first: { shape: [1], values: [0], type: 'int64' },
        column: { shape: [2], values: [-1, 1], type: 'int64' },
        row: { shape: [2], values: [1, -1], type: 'int64' },
      },
      nodes: [
        ['ReduceSum', ['latent', 'inside'], ['steps'], { keepdims: 0 }],
        ['Mul', ['steps', 'nothing'], ['zeros']],
        ['Add', ['zeros', 'one'], ['ones']],
        ['Reshape', ['ones', 'column'], ['each']],
        // Where in the sound a step is, from 0 to 1.
        ['CumSum', ['each', 'first'], ['number']],
        ['ReduceSum', ['each'], ['all']],
        ['Div', ['number', 'all'], ['share']],
        ['Round', ['share'], ['isLate']],
        ['Sub', ['each', 'isLate'], ['isEarly']],
        ['Concat', ['isEarly', 'isLate'], ['which'], { axis: 1 }],
        ['MatMul', ['which', 'tones'], ['sounds']],
        ['Reshape', ['sounds', 'row'], ['wav_tts']],
      ],
    }),
    'tts.json': JSON.stringify({
      ae: { sample_rate: RATE, base_chunk_size: STEP / 6, chunk_compress_factor: 1 },
      ttl: {
        latent_dim: LATENT / 6,
        chunk_compress_factor: 6,
        text_encoder: { n_langs: 0, lang_emb_dim: 0 },
      },
    }),
    'unicode_indexer.bin': new Uint8Array(Int32Array.from({ length: 65_536 }, (_, at) => at % 1000).buffer),
    'voice.bin': Buffer.concat([
      new Uint8Array(BigInt64Array.from([SPEAKERS, 2, 2, SPEAKERS, 2, 2].map(BigInt)).buffer),
      Buffer.alloc(2 * SPEAKERS * 4 * 4),
    ]),
  }
  // A folder that is already there is no error, and files of the same names are written over.
  mkdirSync(folder, { recursive: true })
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content)
}
