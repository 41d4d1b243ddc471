import { join, resolve } from 'node:path'
import { type AppName, detectAppName } from '../helper/app-name'

type Env = Record<string, string | undefined>

/** What the platform tells about this process before anything else runs. */
export interface Process {
  env: Env
  argv: string[]
  execPath: string
  packaged: boolean
  platform: string
  storeEdition: boolean
  /** The build is one that automated runs may drive, though it carries the release's name. */
  builtForTests: boolean
  /** The person's folder for the data of applications. */
  appDataDir: string
}

/** What kind of run this is; settled once, before anything is built. */
export interface Launch {
  appName: AppName
  dataDir: string
  packaged: boolean
  storeEdition: boolean
  /** The socket through which an automated run drives the application. */
  controlSocket: string | undefined
  testing: boolean
  /** No window ever shows. */
  headless: boolean
  /** Where a launch smoke run writes its report. */
  smokeReport: string | undefined
  testDeviceCalls: boolean
  testPerson: boolean
  fakeSpeech: boolean
  /** A new settings file speaks to the released service and takes its updates. */
  releaseDefaults: boolean
  /** The person can't point this copy at another service. */
  releaseBuild: boolean
  reports: boolean
  loginItemsManaged: boolean
  /** Windows exist but never show, take the focus or stand in the taskbar. */
  ghostWindows: boolean
  updatesInstall: boolean
}

const on = (value: string | undefined): boolean => value === '1'

export function readLaunch(process: Process): Launch {
  const { env, packaged, storeEdition } = process
  const appName = storeEdition ? 'Ravvel' : detectAppName(process)
  const released = appName === 'Ravvel'
  const controlSocket =
    released && packaged && !process.builtForTests ? undefined : env.RAVVEL_TEST_CONTROL || undefined
  const testing = controlSocket !== undefined
  const headless = on(env.RAVVEL_E2E)
  const smokeReport = headless ? env.RAVVEL_SMOKE || undefined : undefined
  return {
    appName,
    dataDir: resolve(env.RAVVEL_DATA_DIR || join(process.appDataDir, appName)),
    packaged,
    storeEdition,
    controlSocket,
    testing,
    headless,
    smokeReport,
    testDeviceCalls: testing && env.RAVVEL_TEST_DEVICE_CALLS !== '0',
    testPerson: testing && on(env.RAVVEL_TEST_SIGNED_IN),
    fakeSpeech: testing && on(env.RAVVEL_FAKE_SPEECH),
    releaseDefaults: released && !testing,
    releaseBuild: released && !testing && !headless && !on(env.RAVVEL_DEV_SETTINGS),
    reports: !smokeReport && env.RAVVEL_REPORTS !== '0',
    loginItemsManaged: packaged && !testing && !headless && env.RAVVEL_LOGIN_ITEM !== '0',
    ghostWindows: headless || (testing && on(env.RAVVEL_OFFSCREEN)),
    updatesInstall: !testing || on(env.RAVVEL_UPDATE_INSTALL),
  }
}
