/*
 * Turns a plain description of a small network into the bytes of an ONNX model. `onnx` nests
 * fields made by `bytes` and `number`: inner messages are built first as lists of buffers, and
 * each outer field joins and measures them. The first argument of those calls is a field number of
 * the ONNX schema, so a changed number silently moves a value into another field.
 */
import { bytes, number } from './protobuf'

/** Just enough of the ONNX format to write a network of a few nodes. Its files are protocol buffers. */
export interface Network {
  inputs: Record<string, Value>
  outputs: Record<string, Value>
  tables?: Record<string, Table>
  nodes: Node[]
  metadata?: Record<string, string | number>
}

/**
 * `['float', 1, 'T']` is a float tensor with a first length of 1 and a second one that is only
 * named, so it may differ from run to run.
 */
type Value = [type: keyof typeof TYPES, ...shape: (number | string)[]]
type Table = { shape: number[]; values: number[]; type?: 'int64' }
type Node = [
  operator: string,
  inputs: string[],
  outputs: string[],
  attributes?: Record<string, number | number[]>,
]

const TYPES = { float: 1, int32: 6, int64: 7 }

export function onnx({ inputs, outputs, tables = {}, nodes, metadata = {} }: Network): Buffer {
  const graph = [
    ...nodes.map(([operator, from, to, attributes = {}]) =>
      bytes(1, [
        ...from.map((name) => bytes(1, name)),
        ...to.map((name) => bytes(2, name)),
        bytes(4, operator),
        ...Object.entries(attributes).map(([name, value]) => bytes(5, attribute(name, value))),
      ]),
    ),
    bytes(2, 'graph'),
    ...Object.entries(tables).map(([name, table]) => bytes(5, tensor(name, table))),
    ...Object.entries(inputs).map(([name, value]) => bytes(11, described(name, value))),
    ...Object.entries(outputs).map(([name, value]) => bytes(12, described(name, value))),
  ]
  return Buffer.concat([
    number(1, 8),
    bytes(7, graph),
    bytes(8, [bytes(1, ''), number(2, 17)]),
    ...Object.entries(metadata).map(([key, value]) => bytes(14, [bytes(1, key), bytes(2, String(value))])),
  ])
}

/**
 * Attributes are written as whole numbers, alone or as a list; the last field tells a reader which
 * of the two it gets.
 */
const attribute = (name: string, value: number | number[]): Buffer[] =>
  typeof value === 'number'
    ? [bytes(1, name), number(3, value), number(20, 2)]
    : [bytes(1, name), ...value.map((it) => number(8, it)), number(20, 7)]

/**
 * The values go in as raw memory, so their width must fit the declared type: eight bytes each for
 * `int64`, four for the float that a table without a type gets.
 */
const tensor = (name: string, { shape, values, type }: Table): Buffer[] => [
  ...shape.map((length) => number(1, length)),
  number(2, TYPES[type ?? 'float']),
  bytes(8, name),
  bytes(9, Buffer.from((type ? BigInt64Array.from(values, BigInt) : Float32Array.from(values)).buffer)),
]

const described = (name: string, [type, ...shape]: Value): Buffer[] => {
  const lengths = shape.map((it) => bytes(1, [typeof it === 'number' ? number(1, it) : bytes(2, it)]))
  return [bytes(1, name), bytes(2, [bytes(1, [number(1, TYPES[type]), bytes(2, lengths)])])]
}
