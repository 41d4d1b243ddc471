import { cpSync, existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join, relative, resolve } from 'node:path'
import { fetchPackages } from './foreign-packages.mjs'
import { root, say } from './install.mjs'

/** As the packager numbers them. */
const PROCESSORS = ['ia32', 'x64', 'arm', 'arm64']

/** What the packager runs before each package. */
export async function beforePack({ electronPlatformName, arch, packager }) {
  // On Linux, the helper runs on the application's own program; the packager has one setting for all systems.
  packager.config.electronFuses.runAsNode = electronPlatformName === 'linux'
  checkFiles(packager.platformSpecificBuildOptions)
  await fetchDatabase(packager.platform.nodeName, PROCESSORS[arch])
}

/**
 * The packager only warns of what is missing, and people would get an application without its helper. It also takes
 * every path for one in this folder, those that the environment names included.
 */
function checkFiles({ extraFiles = [], extraResources = [] }) {
  const isMissing = ({ from }) => {
    const [, name] = /^\$\{env\.(\w+)\}$/.exec(from) ?? []
    if (!name) return !existsSync(join(root, from))
    const path = process.env[name]
    if (path) process.env[name] = relative(root, resolve(root, path))
    return !path || !existsSync(resolve(root, path))
  }
  const missing = [...extraFiles, ...extraResources].filter(isMissing)
  if (missing.length === 0) return
  throw new Error(`Not packed, since this is missing: ${missing.map(({ from }) => from).join(', ')}`)
}

/**
 * The database's compiled part for the system that is packed for: npm brings those of this computer alone, and `files`
 * leaves out all others.
 */
async function fetchDatabase(os, cpu) {
  const { packages } = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8'))
  const path = Object.keys(packages).find(
    (it) => it.startsWith(`node_modules/@libsql/${os}-${cpu}`) && !it.includes('musl'),
  )
  if (!path) throw new Error(`Not packed, since there is no database for ${os} on ${cpu}`)
  process.env.LIBSQL_PART = basename(path)
  if (existsSync(join(root, path))) return
  say(`Fetching the database for ${os}`)
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-database-'))
  await fetchPackages(folder, { os, cpu }, [`${path.replace('node_modules/', '')}@${packages[path].version}`])
  cpSync(join(folder, path), join(root, path), { recursive: true })
  rmSync(folder, { recursive: true })
}
