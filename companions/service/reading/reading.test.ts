import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { refusalOf } from '@ravvel/contract/errors'
import { FILE_NAME_HEADER, type ListenDraft } from '@ravvel/contract/listen'
import type {
  ListenBook,
  ListenBookSearch,
  ListenBookSection,
  ListenFileDraft,
  ListenMark,
  ListenUpload,
} from '@ravvel/contract/listen-books'
import { strToU8 as text, type Zippable, zipSync } from 'fflate'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { SpeakingService } from '../../../tests/service'
import { readRtf } from './rtf'

const folder = mkdtempSync(join(tmpdir(), 'ravvel-reading-'))
let service: SpeakingService
let headers: Record<string, string>

beforeAll(async () => {
  service = await SpeakingService.start()
  const { accessToken } = await call<{ accessToken: string }>('POST /test/sign-in', {
    email: 'a@example.com',
  })
  headers = { Authorization: `Bearer ${accessToken}` }
})
afterAll(async () => {
  await service.close()
  rmSync(folder, { recursive: true })
})

async function call<T>(signature: string, body?: unknown, more?: Record<string, string>): Promise<T> {
  const [method = '', path] = signature.split(' ')
  const raw = body instanceof Uint8Array
  const answer = await fetch(service.address + path, {
    method,
    headers: { ...headers, ...more },
    body: raw ? new Uint8Array(body) : JSON.stringify(body),
  })
  if (!answer.ok) throw await refusalOf(answer)
  return answer.json() as Promise<T>
}

const add = (name: string, file: Uint8Array) =>
  call<ListenFileDraft>('POST /v1/listen/files', file, { [FILE_NAME_HEADER]: encodeURIComponent(name) })
const link = (url: string) => call<ListenDraft>('POST /v1/listen/items', { source: 'link', url })

const PARAGRAPHS = [
  'The oldest bridge of the valley stands at the end of the village.',
  'Nobody knows who built it.',
  'In spring the water comes up to the first stones, “even in März”.',
]
const [first, second, third] = PARAGRAPHS
const WHOLE = ['The Bridge', first, second, 'The River', third].join('\n\n')

const PAGE = `<html><head><title>The Old Bridge</title></head><body><h1>The Bridge</h1><p>The <b>old</b>est${first!.slice(10)}</p>
  <p>${second}</p><h1>The River</h1><p>${third}</p></body></html>`

const zip = (files: Record<string, string | Uint8Array>): Uint8Array =>
  zipSync(
    Object.fromEntries(
      Object.entries(files).map(([name, it]) => [name, typeof it === 'string' ? text(it) : it]),
    ) as Zippable,
  )

const FACTS = '<dc:title>The Old Bridge</dc:title><dc:creator>Jane Doe</dc:creator>'

function epub(more: Record<string, string> = {}): Uint8Array {
  const [one, two] = PAGE.split('<h1>The River')
  return zip({
    mimetype: 'application/epub+zip',
    'META-INF/container.xml':
      '<container><rootfiles><rootfile full-path="OPS/book.opf"/></rootfiles></container>',
    'OPS/book.opf': `<package xmlns:dc="d"><metadata>${FACTS}</metadata><manifest>
      <item id="nav" href="nav.xhtml" properties="nav"/><item id="b" href="the%20river.xhtml"/><item id="a" href="a.xhtml"/>
      </manifest><spine><itemref idref="a"/><itemref idref="b"/></spine></package>`,
    'OPS/nav.xhtml': `<html><body><nav epub:type="toc"><ol><li><a href="a.xhtml">The Bridge</a></li>
      <li><a href="the%20river.xhtml#r">The River</a></li></ol></nav></body></html>`,
    'OPS/a.xhtml': `${one}</body></html>`,
    'OPS/the river.xhtml': `<html><body><h1 id="r">The River${two}`,
    ...more,
  })
}

/** A Word document with further paragraphs before the text, and further parts. */
function word(before = '', more: Record<string, string> = {}): Uint8Array {
  const paragraph = (it: string, style = '') =>
    `<w:p><w:pPr>${style && `<w:pStyle w:val="${style}"/>`}</w:pPr><w:r><w:t>${it}</w:t></w:r></w:p>`
  const body = WHOLE.split('\n\n').map((it) => paragraph(it, it.length < 12 ? 'Heading1' : ''))
  const office = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/officeDocument'
  return zip({
    '[Content_Types].xml': `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">
      <Default Extension="xml" ContentType="application/xml"/></Types>`,
    '_rels/.rels': `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">
      <Relationship Id="r" Type="${office}" Target="word/document.xml"/></Relationships>`,
    'docProps/core.xml': `<cp:coreProperties xmlns:cp="c" xmlns:dc="d">${FACTS}</cp:coreProperties>`,
    'word/document.xml': `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">
      <w:body>${before}${body.join('')}</w:body></w:document>`,
    ...more,
  })
}

const openDocument = (): Uint8Array =>
  zip({
    'content.xml': `<office:document-content xmlns:office="o" xmlns:text="t"><office:body><office:text>${WHOLE.split(
      '\n\n',
    )
      .map((it) =>
        it.length < 12 ? `<text:h text:outline-level="1">${it}</text:h>` : `<text:p>${it}</text:p>`,
      )
      .join('')}</office:text></office:body></office:document-content>`,
    'meta.xml': `<m>${FACTS}</m>`,
  })

const RTF = String.raw`{\rtf1\ansi\ansicpg1252{\fonttbl{\f0 Times;}}{\info{\title The Old Bridge}{\author Jane Doe}}
\pard\outlinelevel0 The Bridge\par\pard The {\b old}est bridge of the valley stands at the end of
 the village.\par Nobody knows who built it.\par\pard\outlinelevel0 The River\par\pard
In spring the water comes up to the first stones, \'93even in M\'e4rz\u8221 "\u46 .\par{\*\private hidden}}`

it('reads a paragraph of any length', () => {
  const paragraph = 'word '.repeat(50_000).trim()
  expect(readRtf(text(`{\\rtf1 ${paragraph}}`)).text).toBe(paragraph)
})

/** A PDF with Helvetica alone, a list of lines for each page, and an outline. */
function pdf(pages: string[][], outline: [title: string, page: number][] = []): Uint8Array {
  const objects: string[] = []
  const add = (it: string) => objects.push(it)
  const [firstPage, firstEntry] = [5, 5 + pages.length * 2]
  const entries = outline.length
  add('<</Type/Catalog/Pages 2 0 R/Outlines 4 0 R>>')
  add(
    `<</Type/Pages/Count ${pages.length}/Kids[${pages.map((_, at) => `${firstPage + at * 2} 0 R`).join(' ')}]>>`,
  )
  add('<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>')
  add(entries ? `<</First ${firstEntry} 0 R/Last ${firstEntry + entries - 1} 0 R/Count ${entries}>>` : '<<>>')
  for (const lines of pages) {
    const shown = lines.map((line) => `(${line.replace(/[()\\]/g, '\\$&')})'`).join('\n')
    const contents = `BT /F 12 Tf 16 TL 60 760 Td\n${shown}\nET`
    add(
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Resources<</Font<</F 3 0 R>>>>/Contents ${objects.length + 2} 0 R>>`,
    )
    add(`<</Length ${contents.length}>>stream\n${contents}\nendstream`)
  }
  for (const [at, [title, page]] of outline.entries()) {
    const next = at < entries - 1 ? `/Next ${firstEntry + at + 1} 0 R` : ''
    add(`<</Title(${title})/Parent 4 0 R/Dest[${firstPage + page * 2} 0 R/Fit]${next}>>`)
  }
  const whole = objects.map((it, at) => `${at + 1} 0 obj\n${it}\nendobj\n`).join('')
  return Buffer.from(`%PDF-1.4\n${whole}trailer<</Root 1 0 R>>`, 'latin1')
}

const BRIDGE_PDF = pdf(
  [
    ['The Bridge', '', first!, '', second!],
    ['The River', '', 'In spring the water comes up to the first stones, \x93even in M\xe4rz\x94.'],
  ],
  [
    ['The Bridge', 0],
    ['The River', 1],
  ],
)

function photo(type: 'png' | 'heic'): Uint8Array {
  const path = join(folder, 'page')
  writeFileSync(`${path}.pdf`, BRIDGE_PDF)
  execFileSync('pdftoppm', ['-png', '-r', '150', '-f', '1', '-singlefile', `${path}.pdf`, path])
  if (type === 'heic') execFileSync('heif-enc', [`${path}.png`, '-o', `${path}.heic`], { stdio: 'ignore' })
  return readFileSync(`${path}.${type}`)
}

const fixture = (name: string) => readFileSync(join(import.meta.dirname, 'fixtures', name))

it.each<[name: string, file: () => Uint8Array, author?: string]>([
  ['bridge.epub', epub, 'Jane Doe'],
  ['bridge.mobi', () => fixture('bridge.mobi'), 'Jane Doe'],
  ['bridge.azw3', () => fixture('bridge.azw3'), 'Jane Doe'],
  ['bridge.docx', () => word(), 'Jane Doe'],
  ['bridge.odt', openDocument, 'Jane Doe'],
  ['bridge.rtf', () => text(RTF, true), 'Jane Doe'],
  ['bridge.html', () => text(PAGE)],
  ['bridge.md', () => text(`# The Bridge\n${first}\n\n*${second}*\n# The River\n${third}`)],
  ['bridge.pdf', () => BRIDGE_PDF],
])('reads %s with its chapters', async (name, file, author = '') => {
  const { book, text, chunks } = await add(name, file())
  expect(text).toBe(WHOLE)
  expect(book.author).toBe(author)
  const river = WHOLE.indexOf('The River')
  expect(book.chapters).toEqual([
    { title: 'The Bridge', start: 0, end: river, depth: 0 },
    { title: 'The River', start: river, end: WHOLE.length, depth: 0 },
  ])
  expect(chunks.map(({ start }) => start)).toEqual([0, river])
})

it('reads a PDF without its headers, page numbers and table of contents, which cut no sentence in two', async () => {
  const dots = '. '.repeat(20)
  const pages = [
    ['The Old Bridge'],
    ['Contents', '', `1 The Bridge ${dots}1`, `2 The River ${dots}3`, `2.1 Its Fish ${dots}3`, '', 'ii'],
    ['1 The Bridge', '', 'In spring the water comes up to the', '', '1'],
    ['Chapter 1: The Bridge 2', '', 'first stones.', '', 'Menu: soup . . . . . 4', '', 'The River is near.'],
    ['2 The River', '', 'It has two banks.', '', '3'],
  ]
  const outline: [string, number][] = [
    ['The Bridge', 2],
    ['The River', 4],
  ]
  const { book, text } = await add('bridge.pdf', pdf(pages, outline))
  expect(text.split('\n\n')).toEqual([
    'The Old Bridge',
    '1 The Bridge',
    'In spring the water comes up to the first stones.',
    'Menu: soup . . . . . 4',
    'The River is near.',
    '2 The River',
    'It has two banks.',
  ])
  expect(book.chapters.map(({ start }) => text.slice(start, start + 9))).toEqual(['1 The Bri', '2 The Riv'])
})

it('keeps what stands above a table of contents, and between dates that look like its entries', async () => {
  const dots = '. '.repeat(20)
  const dates = ['September 2011', 'October 2011', 'March 2012']
  const pages = [
    [
      'The Old Bridge',
      '',
      'This is about its stones.',
      '',
      ...dates.map((it, at) => `${at + 1} ${it} ${dots}${at + 1}`),
    ],
    dates.flatMap((it, at) => [
      `${it.replace(' ', ' '.repeat(30))}`,
      '',
      `${first}`,
      '',
      `Change ${at}.`,
      '',
      'It holds.',
      '',
      'It is safe.',
      '',
    ]),
  ]
  const { text } = await add(
    'changes.pdf',
    pdf(
      pages,
      dates.map((it) => [it, 1]),
    ),
  )
  expect(text.split('\n\n').slice(0, 2)).toEqual(['The Old Bridge', 'This is about its stones.'])
  expect(text.match(/Change \d/g)).toEqual(['Change 0', 'Change 1', 'Change 2'])
})

/** With links to its chapters, to notes, and for changing a part of it. */
const LINKED = `<h1>The Bridge<span>[<a href="/w?action=edit&part=1">edit</a> | <a href="/w?action=edit">edit all</a>]</span></h1>
  <ol><li><a href="#r">The River</a><ol><li><a href="#f">Its Fish</a></li></ol></li><li><a href="#n">Notes</a></li></ol>
  <p>It is made of stone.<sup><a href="#n1">[1]</a></sup> One arch is 9<sup>2</sup> feet wide,
  see <a href="#r">The River</a>, <a href="#f">Its Fish</a> and <a href="#n">Notes</a>.</p>`
const UNLINKED =
  'The Bridge\n\nIt is made of stone. One arch is 92 feet wide, see The River, Its Fish and Notes.'

const wordLink = (to: string, text: string) =>
  `<w:p><w:hyperlink w:anchor="_Toc${to}"><w:r><w:t>${text}</w:t></w:r></w:hyperlink></w:p>`
const wordNote = `<w:p><w:r><w:t>It stands.</w:t></w:r><w:r><w:footnoteReference w:id="2"/></w:r></w:p>`

it.each<[name: string, file: () => Uint8Array, read: string]>([
  [
    'page.html',
    () =>
      text(`<html><body><div role="dialog">We value your privacy.</div><nav><a href="/">News</a></nav>${LINKED}
        ${`<p>${first}</p>`.repeat(9)}<blockquote>It holds.<footer>The mayor</footer></blockquote>
        <aside>Share this</aside><footer>All rights reserved.</footer></body></html>`),
    [UNLINKED, ...Array(9).fill(first), 'It holds.', 'The mayor'].join('\n\n'),
  ],
  ['dialog.html', () => text(`<html><body><dialog open>${first}</dialog></body></html>`), first!],
  [
    'bridge.epub',
    () =>
      epub({
        'OPS/a.xhtml': `<html><body>${LINKED.replaceAll('#r', 'the%20river.xhtml')}
          <p>It holds<a epub:type="noteref" href="b.xhtml">2</a>.</p></body></html>`,
      }),
    [UNLINKED, 'It holds.', 'The River', third].join('\n\n'),
  ],
  [
    'bridge.docx',
    () =>
      word(
        wordLink('1', 'The Bridge 1') + wordLink('2', 'The River 2') + wordLink('3', 'Notes 3') + wordNote,
        {
          'word/footnotes.xml': `<w:footnotes xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">
          <w:footnote w:id="2"><w:p><w:r><w:t>So far.</w:t></w:r></w:p></w:footnote></w:footnotes>`,
        },
      ),
    ['It stands.', WHOLE, 'So far.'].join('\n\n'),
  ],
])(
  'reads %s without what stands around it, its table of contents and the marks of its notes',
  async (name, file, read) => {
    expect((await add(name, file())).text).toBe(read)
  },
)

it('reads Chinese without a blank where a line of its PDF ends', async () => {
  // The letters of its lines stand for signs.
  const signs =
    '/CIDInit begincmap 1 begincodespacerange <00> <ff> endcodespacerange 1 beginbfrange <61> <7a> <6751> endbfrange endcmap'
  const file = Buffer.from(pdf([['abcdefghijklmnop', 'qrstuvwxyzabcdef', 'ghij']])).toString('latin1')
  const chinese = file
    .replace('/Encoding/WinAnsiEncoding', '/ToUnicode 99 0 R')
    .replace('trailer', `99 0 obj\n<</Length ${signs.length}>>stream\n${signs}\nendstream\nendobj\ntrailer`)
  expect((await add('chinese.pdf', Buffer.from(chinese, 'latin1'))).text).toMatch(/^\p{Script=Han}{36}$/u)
})

it('finds the chapters of a PDF that forbids copying', async () => {
  const { book } = await add('closed.pdf', fixture('closed.pdf'))
  expect(book.chapters.map(({ title }) => title)).toEqual(['The Bridge', 'The River'])
})

it.each(['png', 'heic'] as const)('reads a photo of a page as %s', async (type) => {
  const { text } = await add(`photo.${type}`, photo(type))
  expect(text).toContain('bridge of the valley stands at the end of the village')
})

it('reads a text file as its language was once written', async () => {
  const polish = 'Każdej wiosny woda podnosi się tak wysoko, że zakrywa pierwsze przęsło.'
  const file = execFileSync('iconv', ['-f', 'utf-8', '-t', 'windows-1250'], { input: polish })
  expect((await add('old.txt', file)).text).toBe(polish)
})

it('joins the lines of a text file where a program broke them', async () => {
  const lines = [
    'This line was broken by a program that wanted it to be',
    'shorter than it was.',
    '',
    'Milk',
    'Bread',
  ]
  const { text: read, title } = await add('My list.txt', text(lines.join('\n')))
  expect([title, read]).toEqual(['My list', `${lines[0]} ${lines[1]}\n\nMilk\n\nBread`])
})

/** A ZIP that tells of a file of four gigabytes. */
function bomb(): Uint8Array {
  const file = Buffer.from(epub())
  const entries = [...file.toString('latin1').matchAll(/PK\x01\x02/g)]
  for (const { index } of entries) file.writeUInt32LE(0xfffffff0, index + 24)
  return file
}

const PROTECTED = `<encryption><enc:CipherReference URI="OPS/a.xhtml"/></encryption>`

describe('a file that can’t be read is refused with its reason:', () => {
  it.each<[what: string, file: () => Uint8Array, reason: string]>([
    ['empty', () => new Uint8Array(), 'not_readable'],
    ['no text at all', () => new Uint8Array(5000).map((_, at) => at * 7), 'not_readable'],
    ['a damaged ZIP', () => epub().subarray(0, 900), 'not_readable'],
    ['a damaged PDF', () => text('%PDF-1.4 and nothing else'), 'not_readable'],
    ['a damaged Kindle book', () => fixture('bridge.mobi').subarray(0, 2000), 'not_readable'],
    ['a copy-protected book', () => epub({ 'META-INF/encryption.xml': PROTECTED }), 'drm'],
    ['scanned pages', () => pdf([[], []]), 'no_text'],
    ['a ZIP that unpacks to more than a book', bomb, 'not_readable'],
    ['50,000 tags inside each other', () => text(`<html>${'<div>'.repeat(50_000)}word`), 'not_readable'],
  ])('%s', async (_, file, reason) => {
    await expect(add('file', file())).rejects.toMatchObject({ reason })
    expect((await fetch(`${service.address}/health`)).ok).toBe(true)
  })
})

describe('a link', () => {
  let site: Server
  let origin: string
  const pages: Record<string, [type: string, body: string | Uint8Array]> = {
    '/article': [
      'text/html',
      `<html><head><title>Bridges</title>
        <link rel="icon" href="https://example.com/icon.svg" type="image/svg+xml">
        <link rel="icon" href="https://example.com/icon.png"></head><body>
      <ul>${'<li><a href="/">Something else</a></li>'.repeat(60)}</ul><article><div>An <acronym>UFO</acronym> is <u>not</u> a bridge.</div>${`<p>${first}, so they say.</p>`.repeat(9)}</article></body></html>`,
    ],
    '/file': ['application/pdf', BRIDGE_PDF],
    '/empty': ['text/html', '<html></html>'],
  }

  beforeAll(async () => {
    site = createServer((request, response) => {
      const path = request.url ?? ''
      if (path.startsWith('/to?')) return response.writeHead(302, { Location: path.slice(4) }).end()
      if (path === '/endless') {
        const more = () => {
          while (response.write('word '.repeat(10_000)));
        }
        response.on('drain', more)
        return more()
      }
      const [type, body] = pages[path] ?? []
      response.writeHead(type ? 200 : 404, { 'Content-Type': type ?? 'text/plain' }).end(body)
    })
    await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
    origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
    await call('POST /test/sites', { origin })
  })
  afterAll(() => {
    site.closeAllConnections()
    site.close()
  })

  it('gives the article of its page, or its file', async () => {
    const article = await link(`${origin}/to?/article`)
    expect(article).toMatchObject({
      title: 'Bridges',
      kind: 'article',
      sourceUrl: `${origin}/article`,
      faviconUrl: 'https://example.com/icon.png',
    })
    expect(article.text.split('\n\n')).toHaveLength(10)
    expect(article.text).toMatch(/^An UFO is not a bridge\.\n/)
    expect((await link(`${origin}/file`)).text).toBe(WHOLE)
  })

  it.each([
    ['a computer of this network', () => 'http://192.168.1.1/', 'url_blocked'],
    ['this computer by another number', () => 'http://2130706433/', 'url_blocked'],
    ['this computer by its name', () => origin.replace('127.0.0.1', 'localhost'), 'url_blocked'],
    ['a redirect to it', () => `${origin}/to?http://[::1]/`, 'url_blocked'],
    ['a redirect to a file', () => `${origin}/to?file:///etc/passwd`, 'url_scheme'],
    ['a circle', () => `${origin}/to?/to?/to?/to?/to?/to?/to?/to?/to?/to?/article`, 'fetch_failed'],
    ['no page', () => `${origin}/none`, 'fetch_failed'],
    ['an endless page', () => `${origin}/endless`, 'not_readable'],
    ['an empty page', () => `${origin}/empty`, 'not_readable'],
  ])('is refused when it leads to %s', async (_, url, reason) => {
    await expect(link(url())).rejects.toMatchObject({ reason })
  })
})

describe('a book', () => {
  it('begins before a long PDF is read to its end, and its sections stay where they are', async () => {
    const numbers = Array.from({ length: 450 }, (_, at) => at + 1)
    const pages = numbers.map((it) => [
      'A Long Book',
      '',
      `${'Word '.repeat(it % 9)}${it}.`,
      '',
      `Page ${it}`,
    ])
    const { book, text: beginning } = await add('long.pdf', pdf(pages))
    expect(book.processing).toBe(true)
    let whole = book
    while (whole.processing) {
      await new Promise((resolve) => setTimeout(resolve, 100))
      whole = await call<ListenBook>(`GET /v1/listen/books/${book.id}`)
    }
    expect(whole.sections.slice(0, book.sections.length)).toEqual(book.sections)
    const read = await Promise.all(
      whole.sections.map((_, at) =>
        call<ListenBookSection>(`GET /v1/listen/books/${book.id}/sections/${at}`),
      ),
    )
    expect(read[0]!.text).toBe(beginning)
    const all = read.map((it) => it.text).join('')
    expect(all).toHaveLength(whole.chars)
    expect(all.match(/\d+/g)?.map(Number)).toEqual(numbers)
    const { start, chunks } = read.at(-1)!
    expect(all.slice(chunks[0]!.start, chunks[0]!.end)).toBe(
      read.at(-1)!.text.slice(0, chunks[0]!.end - start),
    )
  })

  it('is made of a text that is too long for a row, is searched, and goes with its marks', async () => {
    const long = `${`${first} `.repeat(2000)}\n\nThe café was closed.`
    const draft = await call<ListenFileDraft>('POST /v1/listen/items', { source: 'text', text: long })
    const { id } = draft.book
    expect(draft.sourceUrl).toBe(`ravvel:book/txt/${id}`)
    const search = (query: string) =>
      call<ListenBookSearch>(`GET /v1/listen/books/${id}/search?q=${encodeURIComponent(query)}`)
    const { hits } = await search('CAFE was')
    expect(hits.map(({ start, end }) => long.slice(start, end))).toEqual(['café was'])
    expect(hits[0]!.snippet.slice(hits[0]!.at)).toMatch(/^café was/)
    expect(await search('village')).toMatchObject({ hits: { length: 200 }, more: true })

    const mark = { itemId: 'item', kind: 'bookmark', start: 5, end: 5 }
    const added = await call<ListenMark>('POST /v1/listen/marks', mark)
    expect(await call('GET /v1/listen/marks?item=item')).toEqual({ marks: [added] })
    await call(`DELETE /v1/listen/books/${id}?item=item`)
    expect(await call('GET /v1/listen/marks?item=item')).toEqual({ marks: [] })
    await expect(search('village')).rejects.toMatchObject({ status: 404 })
  })

  it('comes in parts, in any order', async () => {
    const file = Buffer.concat([text('%'), text(`${'a'.repeat(99)}\n`.repeat(90_000)), text('The end.')])
    const size = file.length
    const upload = await call<ListenUpload>('POST /v1/listen/uploads', { name: 'large.txt', size })
    const { id, uploadId, partBytes, parts } = upload
    const sent = []
    for (let part = parts; part > 0; part--) {
      const bytes = file.subarray((part - 1) * partBytes, part * partBytes)
      sent.push(await call(`PUT /v1/listen/uploads/${id}/parts/${part}?uploadId=${uploadId}`, bytes))
    }
    const end = { uploadId, name: 'large.txt', parts: sent }
    const { book } = await call<ListenFileDraft>(`POST /v1/listen/uploads/${id}/complete`, end)
    expect(book.title).toBe('large')
    const { hits } = await call<ListenBookSearch>(`GET /v1/listen/books/${book.id}/search?q=the+end`)
    expect(hits[0]!.end).toBe(book.chars - 1)
  })
})
