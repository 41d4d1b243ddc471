import { chmodSync, mkdirSync } from 'node:fs'
import { app } from 'electron'
import { APP_ID } from '../../shared/build'
import { type Launch, readLaunch } from '../launch/launch'
import { useReleaseDefaults } from '../settings'
import { haunt } from '../windows/ghost-windows'

/** Set in a build that carries the release's name and may be driven all the same. */
declare const BUILD_FOR_TESTS: string | undefined

/** Reads what kind of run this is, and tells the platform. */
export function settleLaunch(): Launch {
  const { env, platform } = process
  const launch = readLaunch({
    env,
    platform,
    argv: process.argv,
    execPath: process.execPath,
    packaged: app.isPackaged,
    storeEdition: process.mas === true,
    builtForTests: typeof BUILD_FOR_TESTS === 'string',
    appDataDir: app.getPath('appData'),
  })
  // A released copy can't be driven, whoever looks at the variable.
  if (!launch.testing) delete env.RAVVEL_TEST_CONTROL
  app.setName(launch.appName)
  try {
    // The platform refuses a folder that isn't there yet.
    mkdirSync(launch.dataDir, { recursive: true, mode: 0o700 })
    // Whoever made it, its list of files is nobody else's to read.
    chmodSync(launch.dataDir, 0o700)
  } catch {
    // The store fails on it, too, where the person hears of it.
  }
  app.setPath('userData', launch.dataDir)
  // Windows shows the notifications of programs that say who they are.
  if (platform === 'win32') app.setAppUserModelId(APP_ID)

  if (launch.ghostWindows) haunt()
  if (launch.headless) hideFromTheSystem(launch)
  if (launch.testing) {
    app.commandLine.appendSwitch('enable-precise-memory-info')
    app.commandLine.appendSwitch('js-flags', '--expose-gc')
  }
  if (launch.releaseDefaults) useReleaseDefaults(platform)
  return launch
}

function hideFromTheSystem({ smokeReport }: Launch): void {
  app.commandLine.appendSwitch('use-mock-keychain')
  if (process.platform !== 'darwin') return
  process.env.RAVVEL_OFFSCREEN = '1'
  try {
    app.setActivationPolicy(smokeReport ? 'prohibited' : 'accessory')
  } catch {
    // The windows stay hidden all the same.
  }
}
