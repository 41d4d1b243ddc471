// Puts a program's blob into a copy of Node, where that looks for it: node join-helper.cjs KOFFI NODE BLOB PROGRAM
const { readFileSync, writeFileSync } = require('node:fs')

const [, , koffiFile, node, blob, program] = process.argv

const loaded = { exports: {} }
process.dlopen(loaded, koffiFile)
const kernel32 = loaded.exports.load('kernel32.dll')
const BeginUpdateResourceW = kernel32.func('void *BeginUpdateResourceW(str16 file, int clear)')
const UpdateResourceW = kernel32.func(
  'int UpdateResourceW(void *update, uintptr kind, str16 name, uint16 language, void *data, uint32 length)',
)
const EndUpdateResourceW = kernel32.func('int EndUpdateResourceW(void *update, int discard)')

const RAW_DATA = 10
const NAME = 'NODE_SEA_BLOB'
/** Node looks for a blob only when the digit after these words is a 1. */
const SWITCH = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2:'

const content = readFileSync(node)
content[content.indexOf(SWITCH) + SWITCH.length] = '1'.charCodeAt(0)
writeFileSync(program, content)

const data = readFileSync(blob)
const update = BeginUpdateResourceW(program, 0)
const isDone = UpdateResourceW(update, RAW_DATA, NAME, 0, data, data.length) && EndUpdateResourceW(update, 0)
if (!isDone) throw new Error(`Windows did not take ${blob} into ${program}`)
