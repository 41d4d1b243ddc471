/*
 * Runs the control server on real sockets in a temporary folder that each test gets for itself.
 * The tests cover who may hold the path and how lines turn into answers. `start` keeps its server
 * in `server`, so that cleanup can close it before the folder goes.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { connect, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { startTestControl } from './server'

let folder: string
let server: Server | undefined
const start = async (path: string) => {
  server = await startTestControl(
    path,
    (name, args) => (name === 'count' ? 1n : { name, args }),
    () => {},
  )
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ravvel-control-'))
})
afterEach(() => {
  server?.close()
  rmSync(folder, { recursive: true })
})

it('takes the place of a socket that nobody listens to, and is open to its owner alone', async () => {
  const path = join(folder, 'sockets/control')
  await start(path)
  expect(statSync(join(folder, 'sockets')).mode & 0o777).toBe(0o700)
  // The umask 0o177 takes these bits from 0o777, which leaves 0o600.
  expect(statSync(path).mode & 0o777).toBe(0o600)
  await expect(
    startTestControl(
      path,
      () => {},
      () => {},
    ),
  ).rejects.toThrow('EADDRINUSE')

  // A process that is killed leaves its socket behind.
  const killed = join(folder, 'killed')
  const { execFileSync } = await import('node:child_process')
  // Python binds and exits without removing the file, whereas a Node server removes its socket
  // when it closes.
  execFileSync('python3', [
    '-c',
    `import socket; socket.socket(socket.AF_UNIX).bind(${JSON.stringify(killed)})`,
  ])
  const second = await startTestControl(
    killed,
    () => {},
    () => {},
  )
  second.close()
})

it('leaves other files alone', async () => {
  const path = join(folder, 'letter')
  writeFileSync(path, 'Dear Amy')
  await expect(start(path)).rejects.toThrow('EADDRINUSE')
  expect(readFileSync(path, 'utf8')).toBe('Dear Amy')
})

it('answers every line by itself, also one that it can’t read or whose answer it can’t write', async () => {
  const path = join(folder, 'control')
  await start(path)
  const socket = connect(path)
  // The last line gets its newline only with the next write, so its beginning has to be kept until
  // then.
  socket.write('{"__cmd":"sing","song":1,"__id":7}\nnonsense\n{"__cmd":"count","__id":9}\n{"__id":8}')
  socket.write('\n')
  const answers = []
  for await (const line of createInterface({ input: socket })) {
    // The socket stays open, so the loop must end itself after the fourth answer.
    if (answers.push(JSON.parse(line)) === 4) break
  }
  socket.destroy()
  const expected = [
    { __id: 7, ok: true, result: { name: 'sing', args: { song: 1 } } },
    { __id: null, ok: false, error: expect.stringContaining('JSON') },
    { __id: 9, ok: false, error: expect.stringContaining('BigInt') },
    { __id: 8, ok: true, result: { name: 'undefined', args: {} } },
  ]
  // Answers may come in any order, so only their presence is compared.
  expect(answers).toEqual(expect.arrayContaining(expected))
})
