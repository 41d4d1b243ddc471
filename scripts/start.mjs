// One command from a fresh checkout to the running application.
import './full-disk.mjs'
import { join } from 'node:path'
import {
  checkDatabase,
  checkNode,
  electronBinary,
  installPackages,
  installPrograms,
  root,
  say,
} from './install.mjs'
import { run, runtime } from './run.mjs'
import { installSpeechModel } from './small-speech-model.mjs'

checkNode()
installPackages()
checkDatabase()
const electron = await electronBinary()
if (!electron && process.platform === 'linux')
  say('Going on without Electron’s own program, in Chromium; the next start tries again')
// Without Electron, windows are X's, which not every Wayland desktop shows.
const display =
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || (electron && process.env.WAYLAND_DISPLAY))
installPrograms({ electron, display })
await installSpeechModel()

const { buildAll } = await import('./build.mjs')
const started = performance.now()
if (await buildAll({ ifChanged: true }))
  say(`Built in ${((performance.now() - started) / 1000).toFixed(1)} s`)

if (process.platform === 'win32') await (await import('./windows-helper.mjs')).buildWindowsHelper()

if (!display) {
  say('No display here: Ravvel shows itself on a virtual one')
  process.exit(await run(process.execPath, [join(root, 'out/tests/demo.cjs')]))
}

const { startService } = await import('./service.mjs')
const service = await startService()
say('Opening Ravvel; Ctrl+C ends it')
const { fetchModels } = await import('./models.mjs')
void fetchModels()
const [program, ...first] = runtime(electron)
// Google and Apple don't know this computer's service, so it plays their pages itself.
const env = { ...process.env, RAVVEL_SIGN_IN_PAGES: service.address }
const code = await run(program, [...first, ...process.argv.slice(2)], { env })
service.stop()
process.exit(code)
