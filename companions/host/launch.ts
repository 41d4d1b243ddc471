import { existsSync, readFileSync, statSync } from 'node:fs'
import Module, { createRequire, register } from 'node:module'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

/**
 * `node launch.cjs [main script or application folder] [arguments…]` runs an application's main process in Node,
 * with this host answering for the module `electron`. The environment may say more:
 *
 * - `RAVVEL_CHROMIUM`: the Chromium to use, when it isn't the one on the PATH.
 * - `RAVVEL_HOST_HEADLESS=1`: no windows although there is a display.
 * - `RAVVEL_HOST_DEBUG=1`: what pages and Chromium write goes to the standard error.
 * - `RAVVEL_HOST_CONTROL`: a socket through which an automated run reaches into the main process.
 * - `RAVVEL_HOST_KEY_RING=1`: takes the key ring that Chromium would look for as running.
 * - `RAVVEL_HOST_PACKAGED=1`, `RAVVEL_HOST_VERSION`: pose as an installed application, and as this version of it.
 */
async function launch(): Promise<void> {
  const target = path.resolve(process.argv[2] ?? '.')
  const application = findApplication(target)
  process.argv.splice(1, 2, target)
  const resources = path.join(__dirname, '..')
  Object.assign(process, {
    type: 'browser',
    defaultApp: process.env.RAVVEL_HOST_PACKAGED !== '1',
    resourcesPath: resources,
  })
  Object.assign(process.versions, { electron: '45.0.0', chrome: '0' })

  const host = require(path.join(__dirname, 'index.cjs'))
  provideElectron(host)
  host.app.describe(application.folder, application)
  if (application.main.endsWith('.mjs')) {
    provideToModules(host)
    await import(pathToFileURL(application.main).href)
  } else createRequire(application.main)(application.main)
  await host.app.start()
}

interface Application {
  folder: string
  main: string
  name?: string
  version?: string
}

function findApplication(target: string): Application {
  const isFolder = statSync(target).isDirectory()
  const folder = folderWithPackage(isFolder ? target : path.dirname(target))
  if (!folder) return { folder: path.dirname(target), main: target }
  const {
    name,
    productName,
    version,
    main = 'index.js',
  } = JSON.parse(readFileSync(path.join(folder, 'package.json'), 'utf8'))
  return { folder, main: isFolder ? path.join(folder, main) : target, name: productName ?? name, version }
}

function folderWithPackage(folder: string): string | undefined {
  if (existsSync(path.join(folder, 'package.json'))) return folder
  const parent = path.dirname(folder)
  return parent === folder ? undefined : folderWithPackage(parent)
}

function provideElectron(host: object): void {
  const loader = Module as unknown as { _load: (id: string, ...rest: unknown[]) => unknown }
  const load = loader._load
  loader._load = (id, ...rest) => (/^electron(\/main|\/common)?$/.test(id) ? host : load(id, ...rest))
}

/** ES modules find it by hooks, for which Node starts a thread. */
function provideToModules(host: object): void {
  const names = Object.keys(host)
  const source = `import { createRequire } from 'node:module'
const host = createRequire('/')('electron')
export default host
${names.map((name) => `export const ${name} = host.${name}`).join('\n')}`
  const hooks = `export const resolve = (id, context, next) =>
  /^electron(\\/main|\\/common)?$/.test(id) ? { url: ${JSON.stringify(asModule(source))}, shortCircuit: true } : next(id, context)`
  register(asModule(hooks))
}

function asModule(source: string): string {
  return `data:text/javascript,${encodeURIComponent(source)}`
}

launch().catch((error) => {
  console.error(error)
  process.exit(1)
})
