// A program that reads all that was copied, when a key is pressed next: too early for whom the key is meant. With a
// window it says who it is, as most clipboard managers do: node.exe reader.cjs KOFFI READY [window]
const { writeFileSync } = require('node:fs')

const [, , koffiFile, readyFile, as] = process.argv

const loaded = { exports: {} }
process.dlopen(loaded, koffiFile)
const user32 = loaded.exports.load('user32.dll')
const GetClipboardSequenceNumber = user32.func('uint32 GetClipboardSequenceNumber()')
const OpenClipboard = user32.func('int OpenClipboard(void *window)')
const CloseClipboard = user32.func('int CloseClipboard()')
const EnumClipboardFormats = user32.func('uint32 EnumClipboardFormats(uint32 format)')
const GetClipboardData = user32.func('void *GetClipboardData(uint32 format)')
const GetLastInputInfo = user32.func('int GetLastInputInfo(void *about)')
const CreateWindowExW = user32.func(
  'void *CreateWindowExW(uint32 extra, str16 kind, str16 title, uint32 style, int x, int y, int width, int height, intptr parent, void *menu, void *module, void *about)',
)

const window = as ? CreateWindowExW(0, 'Static', 'Reader', 0, 0, 0, 0, 0, -3, null, null, null) : null
const lastInput = () => {
  const about = Buffer.from([8, 0, 0, 0, 0, 0, 0, 0])
  GetLastInputInfo(about)
  return about.readUInt32LE(4)
}

let copied = GetClipboardSequenceNumber()
let inputThen = 0
let hasRead = true
writeFileSync(readyFile, '')
setInterval(() => {
  if (copied !== GetClipboardSequenceNumber()) {
    copied = GetClipboardSequenceNumber()
    inputThen = lastInput()
    hasRead = false
  } else if (!hasRead && lastInput() !== inputThen && OpenClipboard(window)) {
    for (let format = EnumClipboardFormats(0); format; format = EnumClipboardFormats(format))
      GetClipboardData(format)
    CloseClipboard()
    copied = GetClipboardSequenceNumber()
    hasRead = true
  }
}, 1)
