// For people who work on pages: they reload as their files change; the main process starts again when its own do.
import { watch } from 'node:fs'
import { join } from 'node:path'
import { checkNode, electronBinary, installPackages, installPrograms, root, say } from './install.mjs'
import { askToEnd, exitOf, onEnd, runtime, start } from './run.mjs'
import { installSpeechModel } from './small-speech-model.mjs'

checkNode()
installPackages()
const electron = await electronBinary()
installPrograms({ electron, display: true })
await installSpeechModel()

/**
 * Imported only now: a static import would be resolved before `installPackages` has run.
 */
const { createServer } = await import('vite')
const { buildAll, buildBundles } = await import('./build.mjs')
await buildAll({ ifChanged: true })
const server = await createServer({ configFile: join(root, 'vite.config.ts') })
await server.listen()
const address = server.resolvedUrls.local[0]
say(`Pages at ${address}app/, every piece of the interface at ${address}gallery/`)
const { startService } = await import('./service.mjs')
const service = await startService()

const [program, ...first] = runtime(electron)
const env = { ...process.env, RAVVEL_RENDERER_URL: address, RAVVEL_SIGN_IN_PAGES: service.address }
/**
 * Whether the loop below starts another child once the current one has ended.
 */
let again = true
let child
onEnd((signal) => {
  again = false
  askToEnd(child, signal)
})

/**
 * Each change resets the timer, so a burst gives one restart: saves at 0 and 200 ms lead to a
 * build at 500 ms.
 */
const CHANGES_MS = 300
let waiting
for (const folder of ['src/main', 'src/shared', 'src/bridge', 'packages']) {
  watch(join(root, folder), { recursive: true }, () => {
    clearTimeout(waiting)
    waiting = setTimeout(startAgain, CHANGES_MS)
  })
}

/**
 * Both bundles are built while the old process still runs; if either build fails, that process
 * isn't asked to end.
 */
async function startAgain() {
  try {
    await buildBundles('main')
    await buildBundles('bridge')
  } catch {
    return say('This doesn’t build yet; the application goes on as it was')
  }
  say('Starting the main process again')
  // Must be set before the child is asked to end, since the loop reads it once that child has
  // exited.
  again = true
  askToEnd(child)
}

let code = 0
while (again) {
  // Cleared before each start, so an application that quits by itself ends the loop, and its exit
  // code becomes this script's.
  again = false
  child = start(program, [...first, ...process.argv.slice(2)], { env })
  code = await exitOf(child)
}
service.stop()
await server.close()
process.exit(code)
