/**
 * What travels between the main process and a page, as one binary frame: the length of a JSON text, the text,
 * then the bytes of every buffer in it. Carries what the platform's own channels carry (a structured clone
 * without cycles); JSON alone would lose bytes, dates and `undefined`.
 */
export function encode(value: unknown): Uint8Array<ArrayBuffer> {
  const buffers: Uint8Array[] = []
  const text = new TextEncoder().encode(JSON.stringify(pack(value, buffers)))
  // The sum starts with the 4 bytes that hold the length. A text of 20 bytes with buffers of 3 and
  // 5 makes a frame of 32, the buffers beginning at 24 and 27.
  const size = buffers.reduce((sum, buffer) => sum + buffer.byteLength, 4 + text.byteLength)
  const frame = new Uint8Array(size)
  new DataView(frame.buffer).setUint32(0, text.byteLength)
  frame.set(text, 4)
  let at = 4 + text.byteLength
  for (const buffer of buffers) {
    frame.set(buffer, at)
    at += buffer.byteLength
  }
  return frame
}

/**
 * The frame may be a view into a larger buffer, so positions in the underlying memory count from
 * `byteOffset`. Buffers carry no position of their own: each request takes the next `size` bytes,
 * so `unpack` must ask in the order in which `pack` pushed them.
 */
export function decode(frame: Uint8Array): unknown {
  const length = new DataView(frame.buffer, frame.byteOffset).getUint32(0)
  const text = new TextDecoder().decode(frame.subarray(4, 4 + length))
  let at = 4 + length
  return unpack(JSON.parse(text), (size) => {
    at += size
    const end = frame.byteOffset + at
    // Slicing copies the bytes to a buffer that starts at 0. A view such as `Float64Array` throws
    // on an offset that isn't a multiple of its element size.
    return frame.buffer.slice(end - size, end) as ArrayBuffer
  })
}

/** A value that JSON can't hold stands as `{ $: [kind, …] }`. */
type Tagged = { $: [kind: string, ...rest: unknown[]] }

const VIEWS = {
  Uint8Array,
  Uint8ClampedArray,
  Int8Array,
  Uint16Array,
  Int16Array,
  Uint32Array,
  Int32Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
}

function pack(value: unknown, buffers: Uint8Array[]): unknown {
  const inner = (item: unknown) => pack(item, buffers)
  const bytes = (kind: string, buffer: Uint8Array): Tagged => {
    buffers.push(buffer)
    return { $: [kind, buffer.byteLength] }
  }
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return value
  if (value === undefined) return { $: ['undefined'] }
  // `JSON.stringify` would turn NaN and the infinities into null.
  if (typeof value === 'number') return Number.isFinite(value) ? value : { $: ['number', String(value)] }
  if (typeof value === 'bigint') return { $: ['bigint', String(value)] }
  if (typeof value !== 'object') throw new Error('An object could not be cloned.')
  // Unlike `map`, `Array.from` visits holes too, so they arrive as `undefined` rather than null.
  if (Array.isArray(value)) return Array.from(value, inner)
  if (ArrayBuffer.isView(value)) {
    // Views without an entry in `VIEWS`, such as `Buffer` and `DataView`, arrive as plain
    // `Uint8Array`. Only the part that the view covers is sent.
    const kind = Object.keys(VIEWS).find((name) => name === value.constructor.name) ?? 'Uint8Array'
    return bytes(kind, new Uint8Array(value.buffer, value.byteOffset, value.byteLength))
  }
  if (value instanceof ArrayBuffer) return bytes('ArrayBuffer', new Uint8Array(value))
  // The time goes through `inner` because an invalid date has NaN for it.
  if (value instanceof Date) return { $: ['date', inner(value.getTime())] }
  if (value instanceof Map) return { $: ['map', inner([...value])] }
  if (value instanceof Set) return { $: ['set', inner([...value])] }
  if (value instanceof Error) return { $: ['error', value.name, value.message, value.stack] }
  const entries = Object.entries(value).map(([key, item]) => [key, inner(item)])
  // An object with a `$` key of its own would be taken for a tag, so `{ $: 1 }` travels as `{ $:
  // ['object', [['$', 1]]] }`.
  return '$' in value ? { $: ['object', entries] } : Object.fromEntries(entries)
}

function unpack(value: unknown, bytes: (size: number) => ArrayBuffer): unknown {
  const inner = (item: unknown) => unpack(item, bytes)
  const fields = (entries: [string, unknown][]) =>
    Object.fromEntries(entries.map(([key, item]) => [key, inner(item)]))
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map(inner)
  if (!('$' in value)) return fields(Object.entries(value))
  const [kind, ...rest] = (value as Tagged).$
  const first = rest[0] as never
  switch (kind) {
    case 'undefined':
      return undefined
    case 'number':
      return Number(first)
    case 'bigint':
      return BigInt(first)
    case 'date':
      return new Date(inner(first) as number)
    case 'map':
      return new Map(inner(first) as [unknown, unknown][])
    case 'set':
      return new Set(inner(first) as unknown[])
    case 'object':
      return fields(first)
    case 'error':
      // The result is a plain `Error` whatever its class was; name and stack are the sender's.
      return Object.assign(new Error(rest[1] as string), { name: first, stack: rest[2] })
    case 'ArrayBuffer':
      return bytes(first)
    default:
      // What is left are the names in `VIEWS`; a kind added to `pack` needs its own case above.
      return new VIEWS[kind as keyof typeof VIEWS](bytes(first))
  }
}
