import { lstatSync, mkdirSync, rmSync } from 'node:fs'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { dirname } from 'node:path'
import { messageOf } from '../message-of'

export type TestHandler = (command: string, args: Record<string, unknown>) => unknown

/**
 * Listens for the commands of automated runs: one JSON object a line, both ways. Answers come when they are ready,
 * so callers match them by `__id`.
 */
export async function startTestControl(
  path: string,
  handle: TestHandler,
  log: (line: string) => void,
): Promise<Server> {
  const isPipe = path.startsWith('\\\\')
  if (!isPipe) {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
    await removeStaleSocket(path)
  }
  const server = createServer((socket) => converse(socket, handle))
  // The socket comes into being within `listen`, and nobody else may ever reach it.
  const mask = process.umask(0o177)
  try {
    server.listen(path)
  } finally {
    process.umask(mask)
  }
  await new Promise<void>((resolve, reject) => server.once('listening', resolve).once('error', reject))
  log(`test control listening on ${path}`)
  return server
}

/** An earlier run may have left its socket; one that still answers, or any other file, stays. */
async function removeStaleSocket(path: string): Promise<void> {
  if (!lstatSync(path, { throwIfNoEntry: false })?.isSocket()) return
  const answers = await new Promise<boolean>((resolve) => {
    const probe = connect(path, () => resolve(true)).on('error', () => resolve(false))
    probe.once('connect', () => probe.destroy())
  })
  if (!answers) rmSync(path, { force: true })
}

function converse(socket: Socket, handle: TestHandler): void {
  let rest = ''
  socket.setEncoding('utf8')
  socket.on('error', () => {})
  socket.on('data', (text) => {
    const lines = (rest + text).split('\n')
    rest = lines.pop()!
    for (const line of lines) void answer(line, handle).then((reply) => socket.write(`${reply}\n`))
  })
}

async function answer(line: string, handle: TestHandler): Promise<string> {
  let id: unknown = null
  try {
    const { __id, __cmd, ...args } = JSON.parse(line)
    id = __id ?? null
    return JSON.stringify({ __id: id, ok: true, result: await handle(String(__cmd), args) })
  } catch (error) {
    return JSON.stringify({ __id: id, ok: false, error: messageOf(error) })
  }
}
