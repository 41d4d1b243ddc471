// Puts a program's blob into a copy of Node, where that looks for it, and makes that program ours:
// node join-helper.cjs KOFFI NODE BLOB PROGRAM
const { readFileSync, writeFileSync } = require('node:fs')
const { join } = require('node:path')
const { resourcesOf } = require('./program-resources.cjs')

const [, , koffiFile, node, blob, program] = process.argv

const loaded = { exports: {} }
process.dlopen(loaded, koffiFile)
const kernel32 = loaded.exports.load('kernel32.dll')
const BeginUpdateResourceW = kernel32.func('void *BeginUpdateResourceW(str16 file, int clear)')
const UPDATE = '(void *update, uintptr kind, %s name, uint16 language, void *data, uint32 length)'
const UpdateNamed = kernel32.func(`int UpdateResourceW${UPDATE.replace('%s', 'str16')}`)
const UpdateNumbered = kernel32.func(`int UpdateResourceW${UPDATE.replace('%s', 'uintptr')}`)
const EndUpdateResourceW = kernel32.func('int EndUpdateResourceW(void *update, int discard)')

const RAW_DATA = 10
const NAME = 'NODE_SEA_BLOB'
/** Node looks for a blob only when the digit after these words is a 1. */
const SWITCH = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2:'

const content = readFileSync(node)
content[content.indexOf(SWITCH) + SWITCH.length] = '1'.charCodeAt(0)
writeFileSync(program, content)

const root = join(__dirname, '..')
const icon = readFileSync(join(root, 'assets/icon.ico'))
const resources = resourcesOf({ ...JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')), icon })

const data = readFileSync(blob)
const update = BeginUpdateResourceW(program, 0)
const isDone =
  UpdateNamed(update, RAW_DATA, NAME, 0, data, data.length) &&
  resources.every((it) => UpdateNumbered(update, it.type, it.id, it.language, it.data, it.data.length)) &&
  EndUpdateResourceW(update, 0)
if (!isDone) throw new Error(`Windows did not take ${blob} into ${program}`)
