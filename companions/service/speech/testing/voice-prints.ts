import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { onnx } from '../../models/testing/onnx'

const BANDS = 80
/** So many of them together make one number of a print. */
const WIDTH = 4
/** How loud all voices are in each of these wider bands, next to the average. */
const COMMON = [
  0.3, 2, 1.9, 1.3, -0.1, -0.9, -1.1, -0.8, -0.8, -0.7, -0.6, -0.4, 0.8, 0.9, 1.2, 0.8, -0.5, -1.2, -1.2,
  -0.7,
]

/**
 * Writes a model of 7 KB that knows a voice by its average spectrum, less what all voices have in common. Prints of one
 * synthetic voice are then as alike as those of one person are to a real model, and those of two as different.
 */
export function writePrintModel(path: string): void {
  const size = COMMON.length
  const ears = COMMON.flatMap((_, part) =>
    Array.from(
      { length: BANDS },
      (_, band) => (Math.floor(band / WIDTH) === part ? 1 / WIDTH : 0) - 1 / BANDS,
    ),
  )
  const model = onnx({
    inputs: { audio_signal: ['float', 'N', BANDS, 'T'], length: ['int64', 'N'] },
    outputs: { logits: ['float', 'N', size], embs: ['float', 'N', size] },
    tables: {
      ears: { shape: [size, BANDS, 1], values: ears },
      common: { shape: [size], values: COMMON.map((it) => -it) },
    },
    nodes: [
      ['Conv', ['audio_signal', 'ears', 'common'], ['heard'], { kernel_shape: [1] }],
      ['ReduceMean', ['heard'], ['embs'], { axes: [2], keepdims: 0 }],
      ['Identity', ['embs'], ['logits']],
    ],
    metadata: {
      framework: 'nemo',
      language: 'English',
      output_dim: size,
      feat_dim: BANDS,
      sample_rate: 16_000,
      window_size_ms: 25,
      window_stride_ms: 10,
      window_type: 'hann',
      feature_normalize_type: '',
    },
  })
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, model)
}
