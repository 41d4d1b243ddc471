import { existsSync, readFileSync, statSync } from 'node:fs'
import Module, { createRequire, register } from 'node:module'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

/**
 * `node launch.cjs [main script or application folder] [arguments…]` runs an application's main process in Node,
 * with this host answering for the module `electron`.
 */
async function launch(): Promise<void> {
  const target = path.resolve(process.argv[2] ?? '.')
  const application = findApplication(target)
  process.argv.splice(1, 2, target)
  const resources = path.join(__dirname, '..')
  Object.assign(process, { type: 'browser', defaultApp: true, resourcesPath: resources })
  Object.assign(process.versions, { electron: '45.0.0', chrome: '0' })

  const host = require(path.join(__dirname, 'index.cjs'))
  provideElectron(host)
  if (application.name) host.app.setName(application.name)
  await (application.main.endsWith('.mjs')
    ? import(pathToFileURL(application.main).href)
    : createRequire(application.main)(application.main))
  await host.app.start()
}

function findApplication(target: string): { main: string; name?: string } {
  const folder = statSync(target).isDirectory() ? target : path.dirname(target)
  const description = nearestPackage(folder)
  const main = folder === target ? path.join(folder, description.main ?? 'index.js') : target
  return { main, name: description.productName ?? description.name }
}

function nearestPackage(folder: string): { main?: string; name?: string; productName?: string } {
  const file = path.join(folder, 'package.json')
  if (existsSync(file)) return JSON.parse(readFileSync(file, 'utf8'))
  const parent = path.dirname(folder)
  return parent === folder ? {} : nearestPackage(parent)
}

function provideElectron(host: object): void {
  const loader = Module as unknown as { _load: (id: string, ...rest: unknown[]) => unknown }
  const load = loader._load
  loader._load = (id, ...rest) => (/^electron(\/main|\/common)?$/.test(id) ? host : load(id, ...rest))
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
