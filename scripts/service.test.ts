/*
 * Runs the service's start in a process of its own, since it ends that process when a stranger has
 * the port, and checks what it says and its exit code.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, it } from 'vitest'

it('says which port another program uses, and what to do', async ({ skip }) => {
  // Closing each connection makes the health request fail at once, while the port stays taken.
  const other = createServer((socket) => socket.destroy())
  const failed = await new Promise((resolve) => {
    other.once('error', resolve).listen(8790, '127.0.0.1', () => resolve(null))
  })
  // Somebody uses Ravvel on this computer.
  if (failed) return skip()
  const module = JSON.stringify(join(import.meta.dirname, 'service.mjs'))
  const code = `(await import(${module})).startService()`
  const start = spawn(process.execPath, ['--input-type=module', '--eval', code])
  // Both are awaited together, as the exit could pass unheard while the text is still being read.
  const [said, [status]] = await Promise.all([text(start.stderr), once(start, 'exit')])
  other.close()
  expect(said).toBe(
    'Another program uses port 8790, which the local service needs. End it, then start again.\n',
  )
  expect(status).toBe(1)
})
