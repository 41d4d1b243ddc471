// A program that reads all that was copied, when a key is pressed next: too early for whom the key is meant. It opens the
// clipboard without a window, so nobody learns who it is. How often it has read stands in a file: node.exe reader.cjs
// KOFFI FILE
const { writeFileSync } = require('node:fs')

const [, , koffiFile, countFile] = process.argv

const loaded = { exports: {} }
process.dlopen(loaded, koffiFile)
const user32 = loaded.exports.load('user32.dll')
const GetClipboardSequenceNumber = user32.func('uint32 GetClipboardSequenceNumber()')
const OpenClipboard = user32.func('int OpenClipboard(void *window)')
const CloseClipboard = user32.func('int CloseClipboard()')
const EnumClipboardFormats = user32.func('uint32 EnumClipboardFormats(uint32 format)')
const GetClipboardData = user32.func('void *GetClipboardData(uint32 format)')
const GetLastInputInfo = user32.func('int GetLastInputInfo(void *about)')

const lastInput = () => {
  const about = Buffer.from([8, 0, 0, 0, 0, 0, 0, 0])
  GetLastInputInfo(about)
  return about.readUInt32LE(4)
}

let copied = GetClipboardSequenceNumber()
/** Before the last copy: on a busy computer, the key that follows may be older than what we know of that. */
let inputBefore = lastInput()
let hasRead = true
let reads = 0
writeFileSync(countFile, '0')
setInterval(() => {
  if (copied !== GetClipboardSequenceNumber()) {
    copied = GetClipboardSequenceNumber()
    hasRead = false
  } else if (hasRead) {
    inputBefore = lastInput()
  } else if (lastInput() !== inputBefore && OpenClipboard(null)) {
    for (let format = EnumClipboardFormats(0); format; format = EnumClipboardFormats(format))
      GetClipboardData(format)
    CloseClipboard()
    copied = GetClipboardSequenceNumber()
    hasRead = true
    writeFileSync(countFile, String(++reads))
  }
}, 1)
