/*
 * Makes sure that the local service answers on its port, and returns its address with a way to
 * stop it. It asks for the health page first and tries to bind the port second, because a taken
 * port alone doesn't tell the service from a stranger. Only when both find nothing does it start a
 * child and ask until that answers. A stranger or a failed start ends this process with 1.
 */
import { createServer } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as pause } from 'node:timers/promises'
import { startsModels } from '../companions/service/models/folders.mjs'
import { root, say } from './install.mjs'
import { start } from './run.mjs'

const PORT = 8790
const ADDRESS = `http://127.0.0.1:${PORT}`

const answers = () =>
  Promise.race([
    fetch(`${ADDRESS}/health`).then(
      (answer) => answer.ok,
      () => false,
    ),
    // Another program may never answer.
    pause(500, false),
  ])

const isTaken = () =>
  new Promise((resolve) => {
    const server = createServer()
    // Other errors than a taken port resolve to false, so the start goes on.
    server.once('error', ({ code }) => resolve(code === 'EADDRINUSE'))
    server.listen(PORT, '127.0.0.1', () => server.close(() => resolve(false)))
  })

/** Starts the local service unless one is running already, and waits until it answers. */
export async function startService() {
  // A service that ran before isn't ours to end, so its stop does nothing.
  if (await answers()) return { address: ADDRESS, stop() {} }
  if (await isTaken()) {
    console.error(
      `Another program uses port ${PORT}, which the local service needs. End it, then start again.`,
    )
    process.exit(1)
  }
  say(`Starting the local service on ${ADDRESS}`)
  // Over the channel, the service notices when this process is gone.
  const child = start(process.execPath, [join(root, 'out/service/index.cjs'), '--port', `${PORT}`], {
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
    env: { ...process.env, RAVVEL_MODELS: startsModels() },
  })
  // All lines are read though few are passed on: a full pipe could stall the service.
  createInterface({ input: child.stdout }).on('line', (line) => {
    if (/^(?:Mail to|Language model:)/.test(line)) say(line)
  })
  // The pauses alone make 200 * 50 ms = 10 s; each unanswered question can add 500 ms.
  for (let tries = 0; tries < 200 && child.exitCode === null; tries++) {
    if (await answers()) return { address: ADDRESS, stop: () => child.kill() }
    await pause(50)
  }
  child.kill()
  console.error('The local service did not start.')
  process.exit(1)
}
