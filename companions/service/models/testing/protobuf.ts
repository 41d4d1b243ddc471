/** A field of a protocol buffer that holds a whole number. */
export const number = (field: number, value: number): Buffer =>
  Buffer.from([...varint(field << 3), ...varint(value)])

/** A field that holds a text, or fields of its own. */
export function bytes(field: number, content: string | Buffer | Buffer[]): Buffer {
  const body = Array.isArray(content) ? Buffer.concat(content) : Buffer.from(content)
  return Buffer.concat([Buffer.from([...varint((field << 3) | 2), ...varint(body.length)]), body])
}

function varint(value: number): number[] {
  return value < 128 ? [value] : [(value & 127) | 128, ...varint(value >>> 7)]
}
