/*
 * Holds the packaging configuration against the code that relies on it. electron-builder.yml is
 * parsed once on loading, and the tests compare it with the application's own constants and path
 * functions, run its beforePack hook on adjusted targets and search the built bundles. The bundle
 * and Wayland tests read from out, so a build has to come first. The hook gets the same
 * configuration object that the tests read, so what it changes stays visible to them.
 */
import { existsSync, readFileSync } from 'node:fs'
import { builtinModules, createRequire } from 'node:module'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { FILES } from '../companions/helper/linux/wayland/install'
import { resolveHelperBinary, resolveTrayIconPath } from '../src/main/helper/paths'
import { isOwnLink } from '../src/main/launch/launch-arguments'
import { APP_ID, releaseFeedUrlForPlatform } from '../src/shared/build'

interface Target {
  publish: { provider: string; url: string }
  extraResources: Array<{ from: string; to: string }>
  extraFiles?: Array<{ from: string; to: string }>
  icon?: string
}

interface Configuration {
  appId: string
  deb: { fpm: string[] }
  files: string[]
  icon: string
  electronFuses: Record<string, boolean>
  beforePack: string
  protocols: Array<{ schemes: string[] }>
  appImage: { artifactName: string }
  mac: Target
  win: Target
  linux: Target
}

const root = join(__dirname, '..')
/**
 * The cast describes just the keys used here, and nothing checks them at run time. A key missing
 * from the YAML shows up as undefined in a test.
 */
const { load } = createRequire(__filename)('js-yaml') as { load(text: string): Configuration }
/** What packages look for, and go without: faster WebSockets, and colours in a terminal. */
const OPTIONAL = ['bufferutil', 'utf-8-validate', 'supports-color']
const configuration = load(readFileSync(join(root, 'electron-builder.yml'), 'utf8'))
const { mac, win, linux } = configuration

// Also takes back what the hook itself writes into a stubbed variable, since vitest restores the
// value from before the first stub.
afterEach(() => vi.unstubAllEnvs())

it('answers our links', () => {
  const [{ schemes }] = configuration.protocols as [{ schemes: string[] }]
  // Demands exactly two schemes; a third would fail even if isOwnLink accepts it.
  expect(schemes.map((scheme) => isOwnLink(`${scheme}://note/1`))).toEqual([true, true])
})

it('stays the file that opens at login when it updates', () => {
  // The updater gives the new version's name to every file that has a version in its own.
  expect(configuration.appImage.artifactName).not.toContain('version')
})

it('has the name that the application tells Windows', () => {
  expect(configuration.appId).toBe(APP_ID)
})

it('takes updates from where they are published', () => {
  for (const [platform, target] of Object.entries({ darwin: mac, win32: win, linux })) {
    expect(target.publish).toEqual({ provider: 'generic', url: releaseFeedUrlForPlatform(platform) })
  }
})

it('puts the helper and the icons where the application looks for them', () => {
  const place = { packaged: true, appDir: '/app', homeDir: '/home', resourcesDir: '/Resources' }
  // Turns each target into the paths it has once installed: a resource with the `to` of `icons`
  // lands at /Resources/icons, an extra file at the root.
  const landing = (target: Target) => [
    ...target.extraResources.map(({ to }) => `/Resources/${to}`),
    ...(target.extraFiles ?? []).map(({ to }) => `/${to}`),
  ]
  expect(landing(mac)).toContain(resolveHelperBinary({ ...place, platform: 'darwin' }))
  expect(landing(win)).toContain(resolveHelperBinary({ ...place, platform: 'win32' }))
  expect(landing(linux)).toContain(resolveHelperBinary({ ...place, platform: 'linux' }))
  expect(landing(linux)).toContain('/Resources/icons')
  expect(resolveTrayIconPath({ ...place, platform: 'linux', resourcesDir: join(root, 'assets') })).toBe(
    join(root, 'assets/icons/32x32.png'),
  )
})

const pack = async (electronPlatformName: string, target: Target) => {
  const { beforePack } = await import(join(root, configuration.beforePack))
  const platform = { nodeName: electronPlatformName }
  const packager = { config: configuration, platform, platformSpecificBuildOptions: target }
  await beforePack({ electronPlatformName, arch: 1, packager })
}

it('isn’t packed without its helper, its database and what that needs, which the packager would only warn of', async () => {
  vi.stubEnv('RAVVEL_HELPER', '/nowhere/ravvel-helper')
  // Undefined removes the variable, so a machine that has it set gets the same failure.
  vi.stubEnv('RAVVEL_VCRUNTIME', undefined)
  await expect(pack('darwin', mac)).rejects.toThrow('RAVVEL_HELPER')
  await expect(pack('win32', win)).rejects.toThrow('RAVVEL_VCRUNTIME')
  await expect(pack('freebsd', linux)).rejects.toThrow('no database for freebsd')
})

it('takes files from where the environment names them', async () => {
  // The running Node binary stands in as a helper that exists, so the hook gets past that check
  // and fails at the database. By then it has made the variable relative: with the project in
  // /work/app, /usr/bin/node has to become ../../usr/bin/node, or joining would give
  // /work/app/usr/bin/node.
  vi.stubEnv('RAVVEL_HELPER', process.execPath)
  await expect(pack('freebsd', { ...mac, extraResources: [] })).rejects.toThrow('no database')
  // The packager adds every path to the project's.
  expect(join(root, process.env.RAVVEL_HELPER!)).toBe(process.execPath)
})

it('runs no code but its own; on Linux alone, its program also runs the helper', async () => {
  const fuses = []
  for (const name of ['linux', 'darwin', 'win32']) {
    // A rejection is ignored, because the fuse just has to be set by the time the hook settles.
    // Linux goes first, so the later false values show that the hook switches the shared fuse
    // back.
    await pack(name, { ...linux, extraResources: [{ from: 'nothing', to: '' }] }).catch(() => {})
    fuses.push(configuration.electronFuses.runAsNode)
  }
  expect(fuses).toEqual([true, false, false])
})

it('takes along the packages that its bundles load', () => {
  const bundles = ['main', 'core'].map((name) => readFileSync(join(root, 'out', name, 'index.cjs'), 'utf8'))
  // Matches double-quoted names without dots or colons, so relative paths and `node:` names are
  // passed over.
  const loaded = bundles.flatMap((code) => [...code.matchAll(/require\("([\w@/-]+)"\)/g)].map((it) => it[1]!))
  // Without this, a pattern that matches nothing would let the last check pass on an empty list.
  expect(loaded).toContain('libsql')
  const { dependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
  const given = [...builtinModules, 'electron', ...Object.keys(dependencies), ...OPTIONAL]
  expect(loaded.filter((name) => !given.includes(name))).toEqual([])
})

it('brings what hears and presses the keys on Wayland, and the package behind it', () => {
  expect(configuration.deb.fpm).toEqual(FILES.map(({ file, to }) => `out/helper/installed/${file}=${to}`))
  for (const name of ['node_modules', 'installed']) {
    expect(linux.extraResources).toContainEqual({ from: `out/helper/${name}`, to: name })
  }
  // Node looks through the parent folders too, so a koffi missing here could be found in the
  // project's own packages. Comparing the whole path rules that out.
  const helper = createRequire(join(root, 'out/helper/index.cjs'))
  expect(helper.resolve('koffi')).toBe(join(root, 'out/helper/node_modules/koffi/index.cjs'))
  expect(helper('koffi').load(null)).toBeTruthy()
})

// Paths outside assets are left out, as some, like out/helper, exist only after a build. The last
// check reads the width, which a PNG keeps at byte 16.
it('names only files that exist', () => {
  const sources = [mac, win, linux].flatMap(({ extraResources, icon }) => [
    ...extraResources.map(({ from }) => from),
    ...(icon ? [icon] : []),
  ])
  const ours = [configuration.icon, ...sources].filter((path) => path.startsWith('assets/'))
  expect(ours.filter((path) => !existsSync(join(root, path)))).toEqual([])
  // The stores of all three systems want a picture of at least 512 points.
  expect(readFileSync(join(root, configuration.icon)).readUInt32BE(16)).toBe(1024)
})
