import { bytes, number } from '../../models/testing/protobuf'

/** How large a model is: its numbers for each word, its layers and its vocabulary. */
const TINY = { width: 16, inner: 16, encoders: 1, decoders: 1, pieces: 128 }
const FULL = { width: 384, inner: 1536, encoders: 6, decoders: 4, pieces: 32_000 }

interface Made {
  /** What it says over and over, whatever it reads. */
  word: string
  /** As large and as slow as a real one, which knows these words whole. */
  knows?: string[]
}

/** The files of a model in the format of the real ones. One of 13 KB does for most tests. */
export function translationModel({
  word,
  knows,
}: Made): Record<'model' | 'vocab', Buffer> & { lex?: Buffer } {
  const size = knows ? FULL : TINY
  const letters = Array.from({ length: LETTERS }, (_, at) => String.fromCharCode(33 + at))
  const known = [...letters, ...(knows ?? []).map((it) => `▁${it}`)]
  return {
    model: network(size),
    vocab: vocabulary(word, known, size.pieces),
    ...(knows && { lex: likelyWords(size.pieces) }),
  }
}

const [UNKNOWN, END, WORD] = [0, 1, 2]
const [NORMAL, UNKNOWN_TYPE, CONTROL] = [1, 2, 3]
const LETTERS = 94

/** A SentencePiece model. Whoever knows a word whole prefers it to its letters. */
function vocabulary(word: string, known: string[], count: number): Buffer {
  const piece = (text: string, score: number, type: number) =>
    bytes(1, [bytes(1, text), float(2, score), number(3, type)])
  const rest = Array.from({ length: count - known.length - 3 }, (_, at) => `\ue000${at}`)
  return Buffer.concat([
    piece('<unk>', 0, UNKNOWN_TYPE),
    piece('</s>', 0, CONTROL),
    piece(`▁${word}`, -5, NORMAL),
    ...[...known, ...rest].map((it) => piece(it, it.startsWith('▁') ? -5 : -50, NORMAL)),
    bytes(2, [number(3, 1), number(40, UNKNOWN), number(42, END)]),
    bytes(3, [bytes(1, 'identity')]),
  ])
}

const float = (field: number, value: number): Buffer => {
  const written = Buffer.alloc(5, (field << 3) | 5)
  written.writeFloatLE(value, 1)
  return written
}

interface Item {
  name: string
  type: number
  shape: [number, number] | [number]
  data: Buffer
}

const [BYTES, FLOATS, TEXT] = [0x4101, 0x404, 0x101]

/** Marian's binary format: all sizes, all names, all shapes, then the data. */
function network({ width, inner, encoders, decoders, pieces }: typeof TINY): Buffer {
  const items: Item[] = []
  const floats = (name: string, count: number, valueAt: (at: number) => number) => {
    const values = Float32Array.from({ length: count }, (_, at) => valueAt(at))
    items.push({ name, type: FLOATS, shape: [1, count], data: Buffer.from(values.buffer) })
  }
  /** Bytes, and behind them the number by which they were multiplied. */
  const weights = (name: string, rows: number, columns: number) => {
    const count = rows * columns
    const data = Buffer.alloc(count + 4)
    for (let at = 0; at < count; at++) data[at] = (at * 2_654_435_761) >>> 24
    data.writeFloatLE(400, count)
    items.push({ name, type: BYTES, shape: [rows, columns], data })
  }
  const layer = (name: string, rows: number, columns: number, bias?: string) => {
    weights(name, rows, columns)
    floats(`${name}_QuantMultA`, 1, () => 20)
    if (bias) floats(bias, columns, () => 0)
  }
  const norm = (name: string) => {
    floats(`${name}_ln_scale`, width, () => 1)
    floats(`${name}_ln_bias`, width, () => 0)
  }
  const attention = (name: string) => {
    for (const part of 'qkvo') layer(`${name}_W${part}`, width, width, `${name}_b${part}`)
    norm(`${name}_Wo`)
  }
  const feedForward = (name: string) => {
    layer(`${name}_W1`, width, inner, `${name}_b1`)
    layer(`${name}_W2`, inner, width, `${name}_b2`)
    norm(`${name}_ffn`)
  }

  const settings = {
    'dim-emb': width,
    'transformer-heads': 8,
    'enc-depth': encoders,
    'dec-depth': decoders,
    'transformer-dim-ffn': inner,
  }
  const yaml = Buffer.from(
    Object.entries(settings)
      .map(([key, value]) => `${key}: ${value}\n`)
      .join(''),
  )
  items.push({ name: 'special:model.yml', type: TEXT, shape: [yaml.length], data: yaml })
  weights('Wemb', pieces, width)
  floats('none_QuantMultA', 1, () => 20)
  floats('decoder_ff_logit_out_b', pieces, (at) => (at === WORD ? 1e6 : 0))
  for (let at = 1; at <= encoders; at++) {
    attention(`encoder_l${at}_self`)
    feedForward(`encoder_l${at}_ffn`)
  }
  for (let at = 1; at <= decoders; at++) {
    layer(`decoder_l${at}_rnn_W`, width, width)
    layer(`decoder_l${at}_rnn_Wf`, width, width, `decoder_l${at}_rnn_bf`)
    norm(`decoder_l${at}_rnn_ffn`)
    attention(`decoder_l${at}_context`)
    feedForward(`decoder_l${at}_ffn`)
  }
  const names = items.map(({ name }) => Buffer.from(`${name}\0`))
  return Buffer.concat([
    longs(1, items.length),
    ...items.map(({ type, shape, data }, at) => longs(names[at]!.length, type, shape.length, data.length)),
    ...names,
    ...items.map(({ shape }) => Buffer.from(Int32Array.from(shape).buffer)),
    longs(0),
    ...items.map(({ data }) => data),
  ])
}

const LIKELY = 100
const LIKELY_MARK = 0xf11a48d5013417f5n

/** For each word those that it may become, so that a real model doesn't weigh all others. */
function likelyWords(pieces: number): Buffer {
  const places = Array.from({ length: pieces + 1 }, (_, at) => at * LIKELY)
  const words = Uint32Array.from({ length: pieces * LIKELY }, (_, at) =>
    at % LIKELY === 0 ? WORD : (at * 31) % pieces,
  )
  for (const at of places) words.subarray(at, at + LIKELY).sort()
  return Buffer.concat([
    Buffer.from(BigUint64Array.of(LIKELY_MARK).buffer),
    longs(0, LIKELY, LIKELY, places.length, words.length, ...places),
    Buffer.from(words.buffer),
  ])
}

const longs = (...values: number[]): Buffer => Buffer.from(BigUint64Array.from(values, BigInt).buffer)
