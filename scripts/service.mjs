import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { startsModels } from '../companions/service/models/folders.mjs'
import { root, say } from './install.mjs'
import { start } from './run.mjs'

const ADDRESS = 'http://127.0.0.1:8790'

const answers = () =>
  fetch(`${ADDRESS}/health`, { signal: AbortSignal.timeout(500) }).then(
    (answer) => answer.ok,
    () => false,
  )

/** Starts the local service unless one is running already, and waits until it answers. */
export async function startService() {
  if (await answers()) return { address: ADDRESS, stop() {} }
  say(`Starting the local service on ${ADDRESS}`)
  // Over the channel, the service notices when this process is gone.
  const child = start(process.execPath, [join(root, 'out/service/index.cjs')], {
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
    env: { ...process.env, RAVVEL_MODELS: startsModels() },
  })
  createInterface({ input: child.stdout }).on('line', (line) => {
    if (/^(?:Mail to|Language model:)/.test(line)) say(line)
  })
  for (let tries = 0; tries < 200 && child.exitCode === null; tries++) {
    if (await answers()) return { address: ADDRESS, stop: () => child.kill() }
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
  child.kill()
  console.error('The local service did not start.')
  process.exit(1)
}
