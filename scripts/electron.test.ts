/*
 * Runs electronBinary in a child Node whose HTTPS proxy is a local server that refuses each
 * tunnel, then checks which host the child asked for and what it printed.
 */
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, it } from 'vitest'

const root = join(import.meta.dirname, '..')

// Once path.txt is there, electronBinary fetches nothing, so the proxy would never be asked.
it.skipIf(existsSync(join(root, 'node_modules/electron/path.txt')))(
  'fetches Electron through the person’s proxy, and says in one line why it doesn’t come',
  async () => {
    const asked: (string | undefined)[] = []
    const proxy = createServer().on('connect', ({ url }, socket) => {
      asked.push(url)
      socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
    })
    await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve))
    const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`
    const program = `import('./scripts/install.mjs').then((it) => it.electronBinary())`
    const child = spawn(process.execPath, ['-e', program], {
      cwd: root,
      env: { ...process.env, HTTPS_PROXY: address, ELECTRON_MIRROR: 'https://mirror.invalid/' },
    })
    let said = ''
    child.stderr.on('data', (chunk) => {
      said += chunk
    })
    // 'close' comes after stderr has ended, so `said` is whole by then; 'exit' may come while
    // output is still on its way.
    await new Promise((resolve) => child.on('close', resolve))
    proxy.close()
    expect(asked).toEqual(['mirror.invalid:443'])
    expect(said).toMatch(/^Error: mirror\.invalid can’t be reached: .+\n$/)
  },
)
