/*
 * Tests the Windows resources that are built for a program: its version texts and its icons. The
 * resources are built once from the real icon file, and both tests pick theirs by type number. The
 * version block is read back by a small recursive parser, and the icon list is compared with the
 * icons that it points to.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { expect, it } from 'vitest'

interface Resource {
  type: number
  id: number
  data: Buffer
}

const { resourcesOf } = createRequire(__filename)('./program-resources.cjs')
const icon = readFileSync(join(__dirname, '../assets/icon.ico'))
const resources: Resource[] = resourcesOf({ productName: 'Ravvel', version: '2.10.3', icon })
const find = (type: number) => resources.filter((it) => it.type === type)

/** Reads the texts of a version as Windows does, from block to block. */
function textsIn(data: Buffer): string[] {
  const [length, size, isText] = [0, 2, 4].map((place) => data.readUInt16LE(place)) as [
    number,
    number,
    number,
  ]
  let end = 6
  while (data.readUInt16LE(end) !== 0) end += 2
  const name = data.toString('utf16le', 6, end)
  // Skips the name's two-byte zero and rounds up to a multiple of four: CompanyName ends at 28, so
  // its value starts at 33 & ~3 = 32.
  const start = (end + 2 + 3) & ~3
  // The size of a text counts UTF-16 units with the closing zero: 7 for Ravvel, so 2 * 7 - 2 = 12
  // bytes.
  if (isText) return [`${name}: ${data.toString('utf16le', start, start + 2 * size - 2)}`]
  const texts = []
  // A block's own length leaves out the padding after it, so each step is rounded up to four.
  for (let at = (start + size + 3) & ~3; at < length; at += (data.readUInt16LE(at) + 3) & ~3)
    texts.push(...textsIn(data.subarray(at)))
  return texts
}

it('says whose program it is', () => {
  const [version] = find(16) as [Resource]
  expect(textsIn(version.data)).toEqual([
    'CompanyName: Ravvel',
    'FileDescription: Ravvel',
    'FileVersion: 2.10.3',
    'ProductName: Ravvel',
    'ProductVersion: 2.10.3',
  ])
})

it('finds each icon by the number that the list has for it', () => {
  const [list] = find(14) as [Resource]
  const sizes = find(3).map(({ id, data }) => [id, data.length])
  const listed = sizes.map((_, place) => {
    // After a head of 6 bytes, each entry takes 14, so the second begins at 20.
    const entry = list.data.subarray(6 + 14 * place)
    return [entry.readUInt16LE(12), entry.readUInt32LE(8)]
  })
  expect(listed).toEqual(sizes)
  expect(list.data.readUInt16LE(4)).toBe(sizes.length)
})
