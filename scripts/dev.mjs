// For people who work on pages: they reload as their files change; the main process starts again when its own do.
import { spawn } from 'node:child_process'
import { watch } from 'node:fs'
import { join } from 'node:path'
import { createServer } from 'vite'
import { buildAll } from './build.mjs'
import { checkNode, electronBinary, installPackages, root, runtime, say } from './install.mjs'
import { startService } from './service.mjs'

checkNode()
installPackages()
await buildAll()
const server = await createServer({ configFile: join(root, 'vite.config.ts') })
await server.listen()
const address = `http://localhost:${server.config.server.port}`
say(`Pages at ${address}/app/, every piece of the interface at ${address}/gallery/`)
const service = await startService()

const [program, ...first] = runtime(electronBinary())
let child
function open() {
  child = spawn(program, [...first, ...process.argv.slice(2)], {
    stdio: 'inherit',
    env: { ...process.env, RAVVEL_RENDERER_URL: address },
  })
}
async function stop(code) {
  service.stop()
  await server.close()
  process.exit(code)
}
open()

let waiting
for (const folder of ['src/main', 'src/shared', 'src/bridge', 'packages']) {
  watch(join(root, folder), { recursive: true }, () => {
    clearTimeout(waiting)
    waiting = setTimeout(async () => {
      say('Starting the main process again')
      await buildAll({ only: 'main' })
      await buildAll({ only: 'bridge' })
      child.once('exit', open)
      child.kill()
    }, 300)
  })
}
process.on('SIGINT', () => {
  child.kill()
  stop(0)
})
