import { type Found, Manuscript } from './manuscript'

/** The encodings that a document or one of its fonts names by number. */
const CODE_PAGES: Record<number, string> = {
  ...{ 932: 'shift_jis', 936: 'gbk', 949: 'euc-kr', 950: 'big5', 10000: 'macintosh', 65001: 'utf-8' },
  ...{ 874: 'windows-874', 866: 'ibm866' },
}
const FONT_CODE_PAGES: Record<number, number> = {
  ...{ 77: 10000, 128: 932, 129: 949, 134: 936, 136: 950, 161: 1253, 162: 1254, 163: 1258 },
  ...{ 177: 1255, 178: 1256, 186: 1257, 204: 1251, 222: 874, 238: 1250 },
}

/** It is to be used with `stream`: in one go, some versions of Node take windows-1252 for ISO 8859-1. */
const decoderFor = (codePage: number) => {
  try {
    return new TextDecoder(CODE_PAGES[codePage] ?? `windows-${codePage}`)
  } catch {
    return new TextDecoder('windows-1252')
  }
}

const SIGNS: Record<string, string> = {
  ...{ tab: ' ', line: ' ', cell: ' ', emdash: '—', endash: '–', bullet: '•', emspace: ' ', enspace: ' ' },
  ...{ lquote: '‘', rquote: '’', ldblquote: '“', rdblquote: '”', '~': '\u00a0', _: '-' },
}

/** Groups whose words stand beside the text, or are no words at all. */
const SILENT = new Set(
  'colortbl stylesheet pict object header headerl headerr headerf footer footerl footerr footerf footnote annotation fldinst themedata datastore listtable listoverridetable rsidtbl generator xmlnstbl latentstyles operator company category keywords comment doccomm subject'.split(
    ' ',
  ),
)

interface Group {
  /** Where its words go. */
  to: 'text' | 'title' | 'author' | 'fonts' | 'nowhere'
  font: number
  /** How many plain characters stand after one that is given by its number. */
  plainAfter: number
}

/** `\word12 `, `\'e4`, `\*` or another sign, a brace, or text. */
const TOKENS = /\\(?:([a-z]+)(-?\d+)? ?|'([0-9a-f]{2})|([\s\S]))|([{}])|([^\\{}\r\n]+)/gi

export function readRtf(file: Uint8Array): Found {
  const source = Buffer.from(file).toString('latin1')
  const book = new Manuscript()
  const fonts = new Map<number, number>()
  const groups: Group[] = []
  let group: Group = { to: 'text', font: -1, plainAfter: 1 }
  let codePage = 1252
  let bytes: number[] = []
  let line = ''
  let outline: number | null = null
  let skip = 0

  const write = (text: string) => {
    if (group.to === 'text') line += text
    else if (group.to === 'title' || group.to === 'author') book[group.to] += text
  }
  /** Signs of some languages take two bytes, so that bytes are gathered before they are read. */
  const settle = () => {
    if (bytes.length === 0) return
    const text = decoderFor(fonts.get(group.font) ?? codePage).decode(new Uint8Array(bytes), { stream: true })
    bytes = []
    write(text)
  }
  const endParagraph = () => {
    if (outline !== null && outline < 3 && line.trim()) book.heading(line, outline)
    book.add(line)
    line = ''
  }

  const control = (word: string, value: number | undefined) => {
    if (word in SIGNS) return write(SIGNS[word]!)
    if (SILENT.has(word)) group.to = 'nowhere'
    switch (word) {
      case 'par':
      case 'sect':
      case 'page':
      case 'row':
        if (group.to === 'text') endParagraph()
        break
      case 'pard':
        outline = null
        break
      case 'outlinelevel':
        outline = value ?? null
        break
      case 'u':
        write(String.fromCharCode((value ?? 0) & 0xffff))
        skip = group.plainAfter
        break
      case 'uc':
        group.plainAfter = value ?? 1
        break
      case 'ansicpg':
        codePage = value ?? codePage
        break
      case 'mac':
        codePage = 10000
        break
      case 'f':
        group.font = value ?? -1
        break
      case 'fcharset':
        if (group.to === 'fonts' && value && FONT_CODE_PAGES[value])
          fonts.set(group.font, FONT_CODE_PAGES[value])
        break
      case 'bin':
        TOKENS.lastIndex += value ?? 0
        break
      case 'fonttbl':
        group.to = 'fonts'
        break
      case 'info':
        group.to = 'nowhere'
        break
      case 'title':
      case 'author':
        group.to = word
    }
  }

  TOKENS.lastIndex = 0
  for (let token = TOKENS.exec(source); token; token = TOKENS.exec(source)) {
    const [, word, value, hex, sign, brace, text] = token
    if (hex) {
      if (skip > 0) skip--
      else bytes.push(Number.parseInt(hex, 16))
      continue
    }
    if (text && skip < text.length) {
      for (const byte of Buffer.from(text.slice(skip), 'latin1')) bytes.push(byte)
      skip = 0
      continue
    }
    if (text) {
      skip -= text.length
      continue
    }
    settle()
    if (brace === '{') groups.push({ ...group })
    else if (brace === '}') group = groups.pop() ?? group
    else if (word) control(word, value === undefined ? undefined : Number(value))
    // A group that begins so may be left out by whoever doesn't know it.
    else if (sign === '*') group.to = 'nowhere'
    else if (sign === '\n' || sign === '\r') endParagraph()
    else if (sign && sign !== '-') write(SIGNS[sign] ?? sign)
    if (brace) skip = 0
  }
  settle()
  endParagraph()
  book.title = book.title.trim()
  return book.found('rtf')
}
