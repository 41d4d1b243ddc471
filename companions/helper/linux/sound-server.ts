import { execFile, spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { createInterface } from 'node:readline'
import { promisify } from 'node:util'
import { Refusal } from '../lines'

const run = promisify(execFile)

/** Asks the sound server a question; its program speaks for PulseAudio and PipeWire alike. */
export async function askSoundServer<T>(...question: string[]): Promise<T> {
  const options = { maxBuffer: 1 << 24, timeout: 3000 }
  const answer = await run('pactl', ['--format=json', ...question], options).catch(() => {
    throw new Refusal('noSoundServer', 'the sound server does not answer')
  })
  return JSON.parse(answer.stdout) as T
}

const RETRY_MS = 30_000

/** What can change: the defaults ("server"), and the streams that applications record ("source-output"). */
type Change = 'server' | 'source-output'

const changes = new EventEmitter<Record<Change, []>>()
let isWatched = false

export function onSoundServer(change: Change, listener: () => void): () => void {
  changes.on(change, listener)
  if (!isWatched) watchSoundServer()
  isWatched = true
  return () => changes.off(change, listener)
}

/**
 * Hears of changes in the sound server for as long as the process runs. The shell reads from us and ends the listening
 * program when we are gone, however we went: by itself that program would only notice at the next change.
 */
function watchSoundServer(): void {
  // The shell closes its own output, so that ours ends when the sound server does.
  const watcher = spawn('sh', ['-c', 'pactl subscribe & exec >&-; read -r _; kill $!'], {
    stdio: ['pipe', 'pipe', 'ignore'],
    env: { ...process.env, LC_ALL: 'C' },
  })
  watcher.on('error', () => {})
  createInterface({ input: watcher.stdout })
    .on('line', (line) => {
      const [, what] = /^Event '\w+' on (server|source-output) /.exec(line) ?? []
      if (what) changes.emit(what as Change)
    })
    .on('close', () => {
      watcher.stdin.end()
      setTimeout(watchSoundServer, RETRY_MS)
    })
}
