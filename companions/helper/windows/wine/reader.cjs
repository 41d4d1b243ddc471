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
/** From before the last copy: on a busy computer, we may learn of that only after the key that follows. */
let inputBefore = lastInput()
let hasRead = true
let reads = 0
writeFileSync(countFile, '0')
setInterval(() => {
  // Asked first: while nothing has been copied since, this is from before the next copy.
  const input = lastInput()
  if (copied !== GetClipboardSequenceNumber()) {
    copied = GetClipboardSequenceNumber()
    hasRead = false
  } else if (hasRead) {
    inputBefore = input
  } else if (input !== inputBefore && OpenClipboard(null)) {
    for (let format = EnumClipboardFormats(0); format; format = EnumClipboardFormats(format))
      GetClipboardData(format)
    copied = GetClipboardSequenceNumber()
    CloseClipboard()
    hasRead = true
    writeFileSync(countFile, String(++reads))
  }
}, 1)
