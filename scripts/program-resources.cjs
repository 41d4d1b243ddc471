const ICON = 3
const ICONS = 14
const VERSION = 16

const utf16 = (text) => Buffer.from(`${text}\0`, 'utf16le')
/** Each part begins at a multiple of four. */
const aligned = (parts) => Buffer.concat(parts.flatMap((part) => [part, Buffer.alloc(-part.length & 3)]))

/** A part of what Windows reads of a version: three numbers, a name, a value, and the parts within. */
function block(name, value, within = []) {
  const isText = typeof value === 'string'
  const content = isText ? utf16(value) : value
  const whole = aligned([Buffer.concat([Buffer.alloc(6), utf16(name)]), content, ...within])
  whole.writeUInt16LE(whole.length, 0)
  whole.writeUInt16LE(isText ? content.length / 2 : content.length, 2)
  whole.writeUInt16LE(isText ? 1 : 0, 4)
  return whole
}

/** English, in Unicode. */
const LANGUAGE = 0x0409
const CHARACTERS = 0x04b0

function version(number, texts) {
  const [major, minor, patch] = number.split('.').map(Number)
  const numbers = [major * 0x10000 + minor, patch * 0x10000]
  // For Windows NT, a program.
  const facts = [0xfeef04bd, 0x10000, ...numbers, ...numbers, 0x3f, 0, 0x40004, 1, 0, 0, 0]
  const none = Buffer.alloc(0)
  const strings = Object.entries(texts).map(([name, text]) => block(name, text))
  return block('VS_VERSION_INFO', Buffer.from(Uint32Array.from(facts).buffer), [
    block('StringFileInfo', none, [block('040904B0', none, strings)]),
    block('VarFileInfo', none, [
      block('Translation', Buffer.from(Uint16Array.of(LANGUAGE, CHARACTERS).buffer)),
    ]),
  ])
}

/** A file of icons has a list of where each one is; a program's list has their numbers instead. */
function icons(file) {
  const count = file.readUInt16LE(4)
  const entries = Array.from({ length: count }, (_, place) => file.subarray(6 + 16 * place, 22 + 16 * place))
  const list = entries.flatMap((entry, place) => [
    entry.subarray(0, 12),
    Buffer.from(Uint16Array.of(place + 1).buffer),
  ])
  const images = entries.map((entry, place) => {
    const [size, start] = [entry.readUInt32LE(8), entry.readUInt32LE(12)]
    return { type: ICON, id: place + 1, data: file.subarray(start, start + size) }
  })
  return [...images, { type: ICONS, id: 1, data: Buffer.concat([file.subarray(0, 6), ...list]) }]
}

/** What Windows shows of a program: its name and publisher, its version and its icon. They take the place of Node's. */
exports.resourcesOf = ({ productName, version: number, icon }) => {
  const texts = {
    CompanyName: productName,
    FileDescription: productName,
    FileVersion: number,
    ProductName: productName,
    ProductVersion: number,
  }
  const language = LANGUAGE
  return [{ type: VERSION, id: 1, data: version(number, texts) }, ...icons(icon)].map((it) => ({
    ...it,
    language,
  }))
}
