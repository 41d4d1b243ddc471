/*
 * Builds the host and runs the test application in it as a child process. The folder from
 * buildHost goes to start, whose result follows the application through its printed lines and
 * through code sent over a control socket. The socket's path and the data folder reach the child
 * as environment variables. cleanUp removes folders afterwards.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { connect, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createInterface } from 'node:readline'
import { build } from 'esbuild'

const host = path.join(import.meta.dirname, '..')
const app = path.join(import.meta.dirname, 'app/main.cjs')

/** Bundles the host as it stands into a folder of its own, beside the packages that it needs. */
export async function buildHost(): Promise<string> {
  const out = path.join(host, '../../out')
  mkdirSync(out, { recursive: true })
  // A fresh name for each build, so that runs side by side don't overwrite each other's bundles.
  const outdir = mkdtempSync(path.join(out, 'host-test-'))
  const common = { bundle: true, outdir, logLevel: 'error' } as const
  await Promise.all([
    build({
      ...common,
      entryPoints: [path.join(host, 'index.ts'), path.join(host, 'launch.ts')],
      platform: 'node',
      outExtension: { '.js': '.cjs' },
      external: ['electron', 'x11'],
    }),
    build({ ...common, entryPoints: { page: path.join(host, 'page/index.ts') } }),
  ])
  return outdir
}

export interface Running {
  data: string
  process: ChildProcess
  /** What the application has written, line by line. */
  lines: string[]
  /** Waits for a line that contains the text. */
  line(text: string): Promise<string>
  /** Runs the body of a function in the main process. */
  run<Answer>(code: string): Promise<Answer>
  /**
   * The exit code, or null when a signal ended the process.
   */
  ended: Promise<number | null>
}

/**
 * Without `data` each start gets a folder of its own; two starts that are given the same one share
 * it, as a second launch would. `env` is applied last and can override the variables set here.
 */
export async function start(
  folder: string,
  { data = mkdtempSync(path.join(tmpdir(), 'host-data-')), env = {}, args = [] as string[] } = {},
): Promise<Running> {
  const control = `${data}.control`
  const child = spawn(process.execPath, [path.join(folder, 'launch.cjs'), app, ...args], {
    env: { ...process.env, TEST_DATA: data, RAVVEL_HOST_CONTROL: control, XDG_STATE_HOME: data, ...env },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const lines: string[] = []
  const waiting = new Set<() => void>()
  createInterface({ input: child.stdout }).on('line', (line) => {
    lines.push(line)
    for (const check of waiting) check()
  })
  // Lines already written count too, so the call may come after the line; one that never comes
  // leaves the promise pending.
  const line = (text: string) =>
    new Promise<string>((resolve) => {
      const check = () => {
        const found = lines.find((it) => it.includes(text))
        if (found === undefined) return
        waiting.delete(check)
        resolve(found)
      }
      waiting.add(check)
      check()
    })
  const ended = new Promise<number | null>((resolve) => child.once('exit', resolve))
  let socket: Socket | undefined
  // Sends one line of JSON and reads until the answer ends in a newline. Answers carry no number,
  // so await one call before making the next. The connection opens at the first call and is kept.
  const run = async <Answer>(code: string): Promise<Answer> => {
    socket ??= connect(control)
    socket.write(`${JSON.stringify({ run: code })}\n`)
    const answer = await new Promise<{ value: Answer; error?: string }>((resolve) => {
      let text = ''
      const read = (chunk: Buffer) => {
        text += chunk
        if (!text.endsWith('\n')) return
        socket!.off('data', read)
        resolve(JSON.parse(text))
      }
      socket!.on('data', read)
    })
    if (answer.error) throw new Error(answer.error)
    return answer.value
  }
  return { data, process: child, lines, line, run, ended }
}

/**
 * `force` passes over folders that are already gone; the retries help while an ending process
 * still holds or fills one.
 */
export function cleanUp(...folders: string[]): void {
  for (const folder of folders) rmSync(folder, { recursive: true, force: true, maxRetries: 20 })
}
