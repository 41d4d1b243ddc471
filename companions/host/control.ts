import { chmodSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import { createInterface } from 'node:readline'
import { trays } from './tray'

/**
 * Lets an automated run into the main process, as a debugger would: it reads what a person would see of trays and
 * menus, clicks in them, and answers dialogs by putting its own function in their place. Each line is
 * `{ "run": "…" }`, the body of a function that is given `electron` and `trays`; the answer is `{ "value" }` or
 * `{ "error" }`. Off unless the environment names the socket.
 */
export function openControl(socket: string): void {
  rmSync(socket, { force: true })
  const server = createServer((connection) => {
    connection.on('error', () => {})
    createInterface({ input: connection }).on('line', async (line) => {
      const answer = await evaluate(line).catch((error) => ({ error: String(error) }))
      connection.write(`${JSON.stringify(answer)}\n`)
    })
  })
  server.listen(socket, () => chmodSync(socket, 0o600)).unref()
}

async function evaluate(line: string): Promise<{ value: unknown }> {
  const { run } = JSON.parse(line) as { run: string }
  const body = new Function('electron', 'trays', 'require', `return (async () => { ${run} })()`)
  return { value: await body(require('electron'), [...trays], require) }
}
