/*
 * Measures how fast and how lightly the built helper works, on a virtual Linux desktop and, where
 * Wine is installed, as the Windows program too. Each system gets a desktop of its own, closed
 * even after a failure, and a helper that goes through the same measurements one after another.
 * Medians stand for typical delays, while lost sound is judged by its worst case.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { type Figure, median } from '../../../tests/bench/figure'
import { Display } from '../linux/x11/display'
import { HelperProcess, missingPrograms, VirtualDesktop } from '../testing'
import { hasWine, Windows } from '../windows/wine/wine'

const RIGHT_ALT = 108
const SHIFT = '62'

interface FakeInput {
  FakeInput(type: number, keycode: number, time: number, window: number, x: number, y: number): void
}

export async function run(): Promise<Figure[]> {
  const missing = missingPrograms()
  if (missing.length > 0) {
    console.warn(`  not measured: ${missing.join(', ')} not installed`)
    return []
  }
  if (!hasWine()) console.warn('  not measured for Windows: wine64 not installed')
  // The Windows run begins after the Linux desktop has closed, so the two don't compete for the
  // processor.
  return [...(await onLinux()), ...(hasWine() ? await onWindows() : [])]
}

async function onLinux(): Promise<Figure[]> {
  const desktop = await VirtualDesktop.start()
  try {
    // The path starts at the working directory, so the helper has to be built and the run started
    // from the project's root.
    const helper = await started(desktop, join(process.cwd(), 'out/helper/ravvel-helper'))
    return await figures(desktop, helper, helper.process.pid!)
  } finally {
    await desktop.close()
  }
}

/** In Wine, where two more programs pass the helper's lines on: how long they take from a key has no target here. */
async function onWindows(): Promise<Figure[]> {
  const desktop = await VirtualDesktop.start()
  try {
    const windows = await Windows.start(desktop)
    const helper = await started(desktop, windows.helper)
    // Wine hears no keys while none of its windows has them.
    windows.run('notepad')
    await windows.inFront('Untitled - Notepad')
    // The first figure is taken apart to drop its target and verdict, which hold for Linux only.
    // The tuple type of figures guarantees that there is a first one.
    const [{ name, value: ms, unit }, ...others] = await figures(desktop, helper, windows.helperPid())
    // The presses have to fall between these two questions: the first starts the timing, the
    // second fetches the times.
    await windows.ask('time')
    await desktop.run('xdotool', 'key', '--repeat', '200', '--delay', '10', SHIFT)
    const value = median(await windows.ask<number[]>('times'))
    const wait = { name: 'a key waits for the helper', value, unit: 'ms', target: 'median under 1 ms' }
    return [{ name, value: ms, unit }, ...others, { ...wait, ok: value < 1 }].map((figure) => ({
      ...figure,
      name: `Windows: ${figure.name}`,
    }))
  } finally {
    await desktop.close()
  }
}

async function started(desktop: VirtualDesktop, program: string): Promise<HelperProcess> {
  const helper = new HelperProcess(desktop.spawn(program, []))
  await helper.next('ready')
  await helper.call('setSoundEffects', { enabled: false })
  await helper.call('startHotkey')
  return helper
}

/**
 * The order counts: idle load is taken after the recordings have ended, and memory last, once the
 * helper has worked and come to rest.
 */
const figures = async (
  desktop: VirtualDesktop,
  helper: HelperProcess,
  pid: number,
): Promise<[Figure, ...Figure[]]> => [
  await keyToLine(desktop, helper),
  ...(await recording(desktop, helper)),
  await idleLoad(pid),
  { name: 'memory', value: memory(pid), unit: 'MB' },
]

/** From the moment a key moves on the display to the helper's line about it. */
async function keyToLine(desktop: VirtualDesktop, helper: HelperProcess): Promise<Figure> {
  // Display.open is given no address, so the variable has to point to the virtual desktop
  // beforehand.
  process.env.DISPLAY = desktop.env.DISPLAY
  const display = await Display.open()
  const keys = await display.extension<FakeInput>('xtest')
  const times: number[] = []
  for (let press = 0; press < 100; press++) {
    // In X, 2 is a key press and 3 a release, so 100 rounds give 200 times.
    for (const type of [2, 3]) {
      helper.events.length = 0
      // Listening starts before the key moves, or a quick answer could be missed.
      const heard = new Promise((resolve) => helper.process.stdout!.once('data', resolve))
      const movedAt = performance.now()
      keys.FakeInput(type, RIGHT_ALT, 0, display.root, 0, 0)
      await heard
      times.push(performance.now() - movedAt)
      // Any output ends the wait above. The pause lets further lines about this key pass, so that
      // they aren't taken for the answer to the next.
      await pause(3)
    }
  }
  const value = median(times)
  return { name: 'key to line', value, unit: 'ms', target: 'median under 5 ms', ok: value < 5 }
}

/** How soon the microphone is heard, what of the recording is missing, and whether the microphone closes again. */
async function recording(desktop: VirtualDesktop, helper: HelperProcess): Promise<Figure[]> {
  const starts: number[] = []
  const alone: number[] = []
  const missing: number[] = []
  const before = await listening(desktop)
  let left = 0
  for (let index = 0; index < 20; index++) {
    const path = join(desktop.folder, 'bench.wav')
    alone.push(await soundServerAlone(desktop))
    // The sound server works in steps; the starts must not keep time with them.
    await pause(100 * Math.random())
    const started = performance.now()
    await helper.call('startRecording', { path, maxSeconds: 60 })
    const heardAt = performance.now()
    starts.push(heardAt - started)
    await pause(200)
    // The sound that should be there: from the first sample to the stop, plus the tail. With 200
    // ms of pause that is 480 ms, and a file of 0.47 seconds counts as 10 ms missing. A longer
    // file counts as none.
    const spokenMs = performance.now() - heardAt + 280
    const { seconds } = await helper.call('stopRecording', { tailMs: 280 })
    missing.push(Math.max(0, spokenMs - Number(seconds) * 1000))
    // The list is compared as a whole with the one from before the first start, so a stream that
    // stays open counts again in each later round.
    if ((await listening(desktop)) !== before) left++
  }
  const lost = Math.max(...missing)
  return [
    { name: 'startRecording to the first sample', value: median(starts), unit: 'ms' },
    { name: 'the same without the helper', value: median(alone), unit: 'ms' },
    { name: 'sound missing at the end of the tail', value: lost, unit: 'ms', target: 'none', ok: lost < 1 },
    { name: 'microphones left open', value: left, unit: 'of 20', target: 'none', ok: left === 0 },
  ]
}

/** Who listens to a microphone. */
const listening = (desktop: VirtualDesktop) => desktop.run('pactl', 'list', 'short', 'source-outputs')

/**
 * The yardstick for the helper's start: a bare recorder, timed from its launch to its first data
 * after the same kind of random wait.
 */
async function soundServerAlone(desktop: VirtualDesktop): Promise<number> {
  await pause(100 * Math.random())
  const started = performance.now()
  const recorder = desktop.spawn('parec', ['--raw', '--rate=16000', '--channels=1', '--latency-msec=20'])
  await new Promise((resolve) => recorder.stdout!.once('data', resolve))
  const heardAt = performance.now()
  // Waits until the recorder is gone, so that it isn't mistaken for a microphone the helper left
  // open.
  await new Promise((resolve) => recorder.on('exit', resolve).kill())
  return heardAt - started
}

async function idleLoad(pid: number): Promise<Figure> {
  const SECONDS = 10
  // The runtime tidies its memory once, some seconds after the last work.
  await pause(5000)
  const before = cpuSeconds(pid)
  await pause(SECONDS * 1000)
  // 0.04 seconds of work in 10 seconds make 0.4 %, which is within the target.
  const value = ((cpuSeconds(pid) - before) / SECONDS) * 100
  return { name: 'idle', value, unit: '% of a core', target: 'under 0.5 %', ok: value < 0.5 }
}

/** The processor time that a process has used; Linux counts it in hundredths of a second. */
function cpuSeconds(pid: number): number {
  // The program's name stands in parentheses and may contain blanks, so counting starts behind it.
  // From there, fields 11 and 12 are the time spent in the program itself and in the kernel.
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]!.split(' ')
  return (Number(fields[11]) + Number(fields[12])) / 100
}

/**
 * Linux gives the resident memory in kB: 51200 become 50 MB.
 */
const memory = (pid: number): number =>
  Number(/^VmRSS:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1]) / 1024
