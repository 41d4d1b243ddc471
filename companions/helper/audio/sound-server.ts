import { execFile, spawn } from 'node:child_process'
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
export type Change = 'server' | 'source-output'

/**
 * Tells of changes in the sound server for as long as the process runs. The shell reads from us and ends the listening
 * program when we are gone, however we went: by itself that program would only notice at the next change.
 */
export function watchSoundServer(changed: (what: Change) => void): void {
  // The shell closes its own output, so that ours ends when the sound server does.
  const watcher = spawn('sh', ['-c', 'pactl subscribe & exec >&-; read -r _; kill $!'], {
    stdio: ['pipe', 'pipe', 'ignore'],
    env: { ...process.env, LC_ALL: 'C' },
  })
  watcher.on('error', () => {})
  createInterface({ input: watcher.stdout })
    .on('line', (line) => {
      const [, what] = /^Event '\w+' on (server|source-output) /.exec(line) ?? []
      if (what) changed(what as Change)
    })
    .on('close', () => {
      watcher.stdin.end()
      setTimeout(() => watchSoundServer(changed), RETRY_MS)
    })
}
