/*
 * Runs fetchModels against a local HTTP server that redirects to /cdn, notes there which file and
 * range is asked for, and answers with random content or with the next handler in `faults`. A test
 * fills `faults` before it calls `start`, then compares `asked`, the lines told and the files in a
 * temporary folder. The lists are emptied before each test, and the finished folders removed,
 * since fetchModels passes over a model whose folder exists.
 */
import { createHash, randomBytes } from 'node:crypto'
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { fetchModels } from './models.mjs'

const content = randomBytes(300_000)
const sha256 = createHash('sha256').update(content).digest('hex')
const fileOf = (name: string) => ({ name, bytes: content.length, sha256 })
/**
 * Each file has the same 300,000 bytes, so large comes to 600,000 and small to 300,000; the order
 * and the percentages below rest on that.
 */
const large = { name: 'large', what: 'speech', files: ['tokens.txt', 'encoder.onnx'].map(fileOf) }
const small = { name: 'small', what: 'voices', files: [fileOf('voice.bin')] }

const root = mkdtempSync(join(tmpdir(), 'ravvel-models-'))
/** What happens to the next requests; the others are answered well. */
let faults: RequestListener[]
let asked: string[]
let lines: string[]

const server = createServer((request, response) => {
  // The redirect itself is neither noted in `asked` nor uses up a fault.
  if (!request.url!.startsWith('/cdn')) {
    response.writeHead(302, { Location: `/cdn${request.url}` }).end()
    return
  }
  const { range = 'all' } = request.headers
  asked.push(`${request.url!.split('/').at(-1)} ${range}`)
  const fault = faults.shift()
  if (fault) return fault(request, response)
  // "bytes=100000-" gives 100000, so a 206 with the last 200,000 bytes; "all" has no digits, and
  // Number(null) is 0, so everything comes with a 200.
  const start = Number(/\d+/.exec(range) ?? 0)
  response.writeHead(start > 0 ? 206 : 200).end(content.subarray(start))
})

/** The connection breaks when so much of the first file has arrived. */
const cutOff: RequestListener = async (_, response) => {
  response.writeHead(200, { 'Content-Length': content.length })
  response.write(content.subarray(0, 100_000))
  const part = join(root, 'large.part/tokens.txt')
  // The connection may break only once these bytes are on the disk, or the range asked for next
  // would not be exactly 100000.
  await vi.waitUntil(() => statSync(part, { throwIfNoEntry: false })?.size === 100_000, { timeout: 60_000 })
  response.destroy()
}
/**
 * The length is right and the bytes are wrong, so only the hash can tell.
 */
const spoil: RequestListener = (_, response) => void response.end(Buffer.alloc(content.length))
const answer =
  (status: number, body = ''): RequestListener =>
  (_, response) =>
    void response.writeHead(status, { 'Content-Length': body.length }).end(body)

beforeAll(() => new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve)))
afterAll(() => {
  server.close()
  rmSync(root, { recursive: true })
})
beforeEach(() => {
  for (const name of ['large', 'large.part', 'small'])
    rmSync(join(root, name), { recursive: true, force: true })
  ;[faults, asked, lines] = [[], [], []]
})

const address = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`
const start = ({ models = [large], from = address(), into = root, waits = [0] } = {}) =>
  fetchModels(
    models.map((model) => ({ ...model, address: from })),
    into,
    { tell: (line) => lines.push(line), waits },
  )
const isComplete = ({ name, files }: typeof large) =>
  files.every((file) => readFileSync(join(root, name, file.name)).equals(content))

it('fetches models through redirects, the smallest first, counts, and does so once', async () => {
  await start({ models: [large, small] })
  expect([large, small].every(isComplete)).toBe(true)
  expect(lines[0]).toMatch(/^Fetching voices and speech \(1 MB\).* set RAVVEL_MODELS to nothing/)
  // Told at the first count from 540,000 up to 630,000 of 900,000 bytes; the end of large's first
  // file, at 600,000, lies in between.
  expect(lines).toContain('Models: 60 %')
  await start({ models: [large, small] })
  // Three requests for both starts together: the second finds the folders and asks for nothing.
  expect(asked).toEqual(['voice.bin all', 'tokens.txt all', 'encoder.onnx all'])
})

it.each<[string, number[]]>([
  ['by itself', [0]],
  ['when it is started again', []],
])('goes on after a break %s, and fetches only the rest', async (_, waits) => {
  faults = [cutOff]
  await start({ waits })
  if (waits.length === 0) {
    // A folder under the final name counts as a finished model, so a broken fetch must not leave
    // one.
    expect(existsSync(join(root, 'large'))).toBe(false)
    await start()
  }
  expect(asked).toEqual(['tokens.txt all', 'tokens.txt bytes=100000-', 'encoder.onnx all'])
  expect(isComplete(large)).toBe(true)
})

it.each<[string, RequestListener[], RegExp]>([
  ['spoils a byte', [spoil], /arrived damaged/],
  ['refuses', [answer(403)], /answers 403/],
  ['is out of order', [answer(503), answer(503)], /answers 503/],
  ['is a hotel’s, which asks who one is', [answer(200, 'Welcome'), answer(200, 'Welcome')], /else came/],
])(
  'says in one line that the server %s, goes on, and begins anew at the next start',
  async (_, faulty, reason) => {
    // What is smaller comes first.
    const models = [
      { ...large, files: large.files.slice(0, 1) },
      { ...small, files: [...small.files, fileOf('x')] },
    ]
    // Large now has 300,000 bytes against small's 600,000, so it goes first and meets the faults:
    // a single one where the failure is final, two where the one entry in `waits` brings another
    // try.
    faults = faulty
    await start({ models })
    expect(existsSync(join(root, 'large'))).toBe(false)
    expect(isComplete(small)).toBe(true)
    expect(lines.filter((line) => line.startsWith('Not here yet'))).toEqual([expect.stringMatching(reason)])
    // The faults are used up, so this start is answered well; it fetches large with both its
    // files.
    await start()
    expect(isComplete(large)).toBe(true)
  },
)

it.each<[string, Parameters<typeof start>[0]]>([
  ['the server is gone', { from: 'http://127.0.0.1:9' }],
  ['there is no such folder', { into: '/dev/null' }],
  [
    'the disk would be full afterwards',
    { models: [{ ...large, files: [{ ...fileOf('a'), bytes: Number.MAX_SAFE_INTEGER }] }] },
  ],
])('says in one line that %s', async (_, options) => {
  await start(options)
  // The first line, which announces the fetching, is told before anything is tried.
  expect(lines.slice(1)).toEqual([expect.stringMatching(/^Not here yet: speech/)])
  expect(asked).toEqual([])
})
