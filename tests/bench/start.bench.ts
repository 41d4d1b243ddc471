// How long a start takes, what each of its steps costs, and what the application uses when nobody uses it.
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { missingPrograms, VirtualDesktop } from '../../companions/helper/testing'
import { TestService } from '../../companions/service/accounts/testing'
import { ROOT, type RunningApp, type StartOptions, startApp } from '../control'
import type { Figure } from './figure'

/**
 * The source as text, in which stepsOf looks up the names of the functions it finds in a profile.
 */
const SPINE = readFileSync(join(ROOT, 'src/main/index.ts'), 'utf8')
const STEP_MS = 20
const IDLE_S = 60
/** After a start, the engines settle and tidy up their memory for more than a minute. */
const SETTLE_S = 90

/** What these steps spend their time on is the platform's or the system's. */
const NOT_OURS: Record<string, string> = {
  findCoreModule: 'loads the database engine',
  openBar: 'makes a window',
  openFirstWindow: 'makes a window',
  openTray: 'asks the desktop',
  startHelper: 'starts a process',
}

export async function run(): Promise<Figure[]> {
  // Without the programs the virtual desktop needs there are no figures, rather than a failure.
  if (missingPrograms().length > 0) return []
  const desktop = await VirtualDesktop.start()
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-bench-'))
  // The data folder is shared by the first start and the later ones made with these options, so
  // those find the database already there.
  const options: StartOptions = { desktop, testing: false, dataDir: join(folder, 'data') }
  try {
    // The first start creates the database.
    const first = await startApp({ ...options, settings: {} })
    await first.logged(/hotkey tap active/, 30_000)
    await first.quit()
    // These run strictly one after the other, and each quits its application before the next
    // begins. Two at once would compete for the processor and spoil each other's times.
    return [
      ...(await timeStart(options)),
      ...(await timeStart({ ...options, env: { RAVVEL_LOCALE: 'ja' } }, ', in Japanese')),
      ...(await firstPages(desktop)),
      ...(await costOfSteps(options, folder)),
      await idleLoad(desktop),
    ]
  } finally {
    await desktop.close()
    rmSync(folder, { recursive: true, force: true })
  }
}

async function timeStart(options: StartOptions, how = ''): Promise<Figure[]> {
  const app = await startApp(options)
  // Looks every 2 ms from within the main process and takes a visible window narrower than 600 as
  // the bar. The uptime counts from the start of the process, so the time before this script
  // arrived is included.
  const barAfter = await app.inMain<number>(`
    const isBar = (window) => window.getSize()[0] < 600
    const shown = () => electron.BrowserWindow.getAllWindows().some((it) => isBar(it) && it.isVisible())
    while (!shown()) await new Promise((resolve) => setTimeout(resolve, 2))
    return process.uptime() * 1000`)
  await app.logged(/hotkey tap active/, 30_000)
  const helper = app.processes().find((pid) => commandOf(pid).includes('helper'))
  // Both starts are counted from the boot of the system, so their difference is how much later the
  // helper began. It is only as fine as one clock tick. Without a helper the value is NaN.
  const helperAfter = helper ? startOf(helper) - startOf(app.process.pid!) : Number.NaN
  await app.quit()
  return [
    { name: `From process start to the bar on screen${how}`, value: barAfter, unit: 'ms' },
    { name: `From process start to the helper’s own${how}`, value: helperAfter, unit: 'ms' },
  ]
}

/** A newcomer waits no longer for the first run than others for Home. */
async function firstPages(desktop: VirtualDesktop): Promise<Figure[]> {
  // Infinity lets the first measured time win in Math.min.
  const times = { app: Number.POSITIVE_INFINITY, setup: Number.POSITIVE_INFINITY }
  // Keeps the best of three rounds for each window, which leaves out delays that have nothing to
  // do with the page. Every measurement gets an application of its own.
  for (let round = 0; round < 3; round++) {
    for (const window of ['app', 'setup'] as const) {
      const app = await startApp({ desktop })
      await app.logged(/hotkey tap active/, 30_000)
      await (window === 'app' ? app.openApp('home') : app.openSetup())
      const firstPaint = `performance.getEntriesByName('first-contentful-paint')[0]?.startTime`
      // The entry is undefined until the page has painted, hence the wait. Its time counts from
      // the page's own navigation, so the start of the application isn't in it.
      times[window] = Math.min(times[window], await app.waitFor<number>(window, firstPaint))
      await app.quit()
    }
  }
  return [
    { name: 'From the loading of the page to Home', value: times.app, unit: 'ms' },
    {
      name: 'From the loading of the page to the first run',
      value: times.setup,
      unit: 'ms',
      target: 'as soon as Home, within 50 ms',
      ok: times.setup <= times.app + 50,
    },
  ]
}

/**
 * The part of a V8 CPU profile that is needed here. Nodes form a call tree through the ids in
 * children. Each sample is the id of the node that was running, and the delta at the same index is
 * its time in microseconds.
 */
interface Profile {
  nodes: Array<{
    id: number
    callFrame: { functionName: string; url: string; lineNumber: number }
    children?: number[]
  }>
  samples: number[]
  timeDeltas: number[]
}

/** Reads from a profile for how long each function that the spine calls kept everything else waiting. */
async function costOfSteps(options: StartOptions, folder: string): Promise<Figure[]> {
  const profiles = join(folder, 'profiles')
  // The interval is in microseconds, so a sample is taken about every 0.2 ms.
  const execArgv = ['--cpu-prof', `--cpu-prof-dir=${profiles}`, '--cpu-prof-interval=200']
  const app = await startApp({ ...options, execArgv })
  await app.logged(/hotkey tap active/, 30_000)
  // Node writes the profile when the process exits, so the folder can be read only after this.
  await app.quit()
  const costs = new Map<string, number>()
  for (const file of readdirSync(profiles)) {
    const profile = JSON.parse(readFileSync(join(profiles, file), 'utf8')) as Profile
    // There can be several profiles in the folder; the times of a step are added up over them.
    for (const [step, ms] of stepsOf(profile)) costs.set(step, (costs.get(step) ?? 0) + ms)
  }
  return [...costs]
    .filter(([, ms]) => ms >= 1)
    .sort((one, other) => other[1] - one[1])
    .map(([step, ms]) => {
      // An excused step is still listed, but has no target and so can't fail the run.
      const excuse = NOT_OURS[step]
      if (excuse) return { name: `Step ${step}, which ${excuse}`, value: ms, unit: 'ms' }
      return { name: `Step ${step}`, value: ms, unit: 'ms', target: `${STEP_MS} ms`, ok: ms <= STEP_MS }
    })
}

/**
 * Gives the milliseconds of each step, including what it calls. Five samples of 200 µs in a node
 * make 1 ms of its own; with 2 ms in a child, its total is 3 ms.
 */
function stepsOf({ nodes, samples, timeDeltas }: Profile): Map<string, number> {
  const own = new Map<number, number>()
  for (const [at, id] of samples.entries()) own.set(id, (own.get(id) ?? 0) + timeDeltas[at]! / 1000)
  const byId = new Map(nodes.map((node) => [node.id, node]))
  const total = (id: number): number =>
    (own.get(id) ?? 0) + (byId.get(id)?.children ?? []).reduce((sum, child) => sum + total(child), 0)

  const steps = new Map<string, number>()
  // Line numbers in a profile count from 0, so besides start this matches functions that begin on
  // the first line of the built file, such as the wrapper around the module.
  const isSpine = ({ functionName, url, lineNumber }: Profile['nodes'][number]['callFrame']) =>
    url.endsWith('/out/main/index.cjs') && (functionName === 'start' || lineNumber === 0)
  for (const node of nodes.filter(({ callFrame }) => isSpine(callFrame))) {
    // Direct children are enough, since total already brings in everything below them.
    for (const child of node.children ?? []) {
      const { functionName } = byId.get(child)!.callFrame
      // The name must stand in the source after a space and before a parenthesis: "await openBar("
      // counts, "it.openBar(" doesn't.
      if (!SPINE.includes(` ${functionName}(`)) continue
      // The same function can have several nodes, one for each place in the tree, so their times
      // are added.
      steps.set(functionName, (steps.get(functionName) ?? 0) + total(child))
    }
  }
  return steps
}

/** As on most days: somebody is signed in, sync is on, Home is open, and nobody touches anything. */
async function idleLoad(desktop: VirtualDesktop): Promise<Figure> {
  const service = await TestService.start()
  const app = await startApp({ desktop, fake: false, settings: { serviceUrl: service.address } })
  await app.openApp('home')
  await app.eval(
    'app',
    `ravvel.account.emailStart('amy@example.com')
    .then(({ devCode }) => ravvel.account.emailVerify('amy@example.com', devCode))`,
  )
  // Signing in sets off work of its own; the settling time starts once sync has.
  await app.logged(/sync started/)
  await pause(SETTLE_S * 1000)
  const before = cpuSeconds(app)
  await pause(IDLE_S * 1000)
  // The processor time is a running total, so only the difference counts: 0.3 s within 60 s is 0.5
  // % and passes, 0.6 s is 1 % and doesn't.
  const percent = ((cpuSeconds(app) - before) / IDLE_S) * 100
  await app.quit()
  await service.close()
  return {
    name: `Idle for ${IDLE_S} s, signed in: main process, pages and helper`,
    value: percent,
    unit: '% of a core',
    target: 'under 1 %',
    ok: percent < 1,
  }
}

/**
 * Milliseconds in one clock tick, the unit of the times in /proc: 100 ticks a second make 10 ms.
 */
const tick = 1000 / Number(execFileSync('getconf', ['CLK_TCK'], { encoding: 'utf8' }))

const commandOf = (pid: number): string => readFileSync(`/proc/${pid}/cmdline`, 'utf8')
/**
 * The second field is the program's name in parentheses, which may itself hold spaces or
 * parentheses, so the split begins after the last one. Index 0 is then the third field of the
 * file, a letter that becomes NaN.
 */
const statOf = (pid: number): number[] => {
  const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
  return stat
    .slice(stat.lastIndexOf(')') + 2)
    .split(' ')
    .map(Number)
}
/**
 * Index 19 is field 22, the start of the process in ticks since boot.
 */
const startOf = (pid: number): number => statOf(pid)[19]! * tick
/**
 * Indexes 11 and 12 are the ticks spent in user and in system mode. With ticks of 10 ms, 30 and 20
 * of them make 0.5 s.
 */
const cpuSeconds = (app: RunningApp): number =>
  app
    .processes()
    .map(statOf)
    .reduce((sum, stat) => sum + ((stat[11]! + stat[12]!) * tick) / 1000, 0)
