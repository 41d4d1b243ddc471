/*
 * Tests the download of a model against a server on this computer that redirects, resumes and
 * fails on demand. Each request past the redirect leaves its Range header in `ranges` and takes
 * the next handler from `faults`, or gets a good answer when none is left. The tests read from the
 * ranges what was fetched again, and from `lines` what the person was told. The server runs for
 * all tests, while the folders and the three lists are cleared before each.
 */
import { createHash, randomBytes } from 'node:crypto'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { fetchModel } from './speech-model.mjs'

const content = randomBytes(300_000)
const sha256 = createHash('sha256').update(content).digest('hex')
/**
 * Both files have the same content, so the first alone makes 300,000 of 600,000 bytes, or 50 %.
 */
const files = ['tokens.txt', 'encoder.onnx'].map((name) => ({ name, bytes: content.length, sha256 }))

const root = mkdtempSync(join(tmpdir(), 'ravvel-model-'))
const folder = join(root, 'model')
/** What happens to the next requests; the others are answered well. */
let faults: RequestListener[]
let ranges: (string | undefined)[]
let lines: string[]

const server = createServer((request, response) => {
  // Redirected requests return before they are noted, so they neither show in the ranges nor use
  // up a fault.
  if (!request.url!.startsWith('/cdn')) {
    response.writeHead(302, { Location: `/cdn${request.url}` }).end()
    return
  }
  ranges.push(request.headers.range)
  const fault = faults.shift()
  if (fault) return fault(request, response)
  // A header of bytes=100000- gives 100000 and a 206 with the rest; none gives 0 and a 200 with
  // everything.
  const start = Number(/\d+/.exec(request.headers.range ?? '0')![0])
  response.writeHead(start > 0 ? 206 : 200).end(content.subarray(start))
})

const cutOff: RequestListener = (_, response) => {
  response.writeHead(200, { 'Content-Length': content.length })
  // The 50 ms let the bytes reach the file before the break, so that the next request can ask from
  // 100,000 on.
  response.write(content.subarray(0, 100_000), () => setTimeout(() => response.destroy(), 50))
}
/**
 * The length is right and the bytes are zeros, so only the sum can tell.
 */
const spoil: RequestListener = (_, response) => void response.end(Buffer.alloc(content.length))
const answer =
  (status: number): RequestListener =>
  (_, response) =>
    void response.writeHead(status).end()

beforeAll(() => new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve)))
afterAll(() => {
  server.close()
  rmSync(root, { recursive: true })
})
beforeEach(() => {
  rmSync(folder, { recursive: true, force: true })
  rmSync(`${folder}.part`, { recursive: true, force: true })
  ;[faults, ranges, lines] = [[], [], []]
})

const address = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`
const start = (from = address(), waits = [0]) =>
  fetchModel({ address: from, files }, folder, { tell: (line) => lines.push(line), waits })
/**
 * Leaves out the announcement and the counting: a spoiled first file still counts to 50 % before
 * its sum is checked.
 */
const failures = () => lines.slice(1).filter((line) => !/\d %$/.test(line))
const isComplete = () => files.every(({ name }) => readFileSync(join(folder, name)).equals(content))

it('fetches a model through redirects, counts, and does so once', async () => {
  await start()
  expect(isComplete()).toBe(true)
  expect(lines[0]).toMatch(/set RAVVEL_SPEECH_MODEL to nothing/)
  expect(lines).toContain('Speech model: 50 %')
  await start()
  // Two requests for two files: the second start finds the folder and asks for nothing.
  expect(ranges).toEqual([undefined, undefined])
})

it('fetches only the rest after a break', async () => {
  faults = [cutOff]
  await start()
  // The first file takes two requests, the second from where the first broke off; the last is the
  // other file, whole.
  expect(ranges).toEqual([undefined, 'bytes=100000-', undefined])
  expect(isComplete()).toBe(true)
})

it('fetches only the rest when it is started again', async () => {
  faults = [cutOff]
  // Without waits the first break is final, but the part folder stays for the next start to go on
  // with.
  await start(address(), [])
  expect(existsSync(folder)).toBe(false)
  await start()
  expect(ranges).toEqual([undefined, 'bytes=100000-', undefined])
  expect(isComplete()).toBe(true)
})

// A 403 is final at once, so one is enough; a 503 is tried again after the single wait, so it
// takes two to fail. A spoiled file is removed, which lets the next start fetch it from its first
// byte.
it.each<[string, RequestListener[], RegExp]>([
  ['spoils a byte', [spoil], /arrived damaged/],
  ['refuses', [answer(403)], /answers 403/],
  ['is out of order', [answer(503), answer(503)], /answers 503/],
])('says in one line that the server %s, and begins anew at the next start', async (_, faulty, reason) => {
  faults = faulty
  await start()
  expect(existsSync(folder)).toBe(false)
  expect(failures()).toEqual([expect.stringMatching(reason)])
  await start()
  expect(isComplete()).toBe(true)
})

it('says in one line that the server is gone', async () => {
  await start('http://127.0.0.1:9')
  expect(failures()).toEqual([expect.stringMatching(/No speech model yet/)])
})
