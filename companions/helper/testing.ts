import { type ChildProcess, execFile, type SpawnOptions, spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { accessSync, constants, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as pause } from 'node:timers/promises'
import { promisify } from 'node:util'

const run = promisify(execFile)

const PROGRAMS = [
  'Xvfb',
  'openbox',
  'xdotool',
  'pulseaudio',
  'parec',
  'pactl',
  'paplay',
  'dbus-daemon',
  'flite',
]

/** Which of the programs that a virtual desktop needs are not installed here. */
export function missingPrograms(also: string[] = []): string[] {
  const folders = (process.env.PATH ?? '').split(delimiter)
  return [...PROGRAMS, ...also].filter(
    (program) => !folders.some((folder) => isExecutable(join(folder, program))),
  )
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** Starts a program that ends with this process, however that comes to its end. */
export function spawnBeside(program: string, args: string[], options: SpawnOptions): ChildProcess {
  return spawn('setpriv', ['--pdeathsig', 'TERM', program, ...args], options)
}

/**
 * What the sound server is told: "speaker" plays the computer's sound, and what is played into "mouth" comes out of the
 * microphone "mic". Without `norewinds` these virtual devices hand over their sound in bursts of two seconds.
 */
const DEVICES = `
load-module module-null-sink sink_name=speaker norewinds=1 sink_properties=device.description=Speaker
load-module module-null-sink sink_name=mouth norewinds=1 sink_properties=device.description=Mouth
load-module module-remap-source source_name=mic master=mouth.monitor source_properties=device.description=Microphone
set-default-sink speaker
set-default-source mic
`

/** A desktop of its own for a test: display, window manager, microphone, loudspeaker, session bus. */
export class VirtualDesktop {
  private constructor(
    readonly folder: string,
    /** Programs started with this environment are on this desktop. */
    readonly env: NodeJS.ProcessEnv,
    private readonly processes: ChildProcess[],
  ) {}

  /** `openScreen` gives it another display than one of X, `openSound` another sound server than PulseAudio. */
  static async start(openScreen = openX, openSound = openPulseAudio): Promise<VirtualDesktop> {
    const folder = mkdtempSync(join(tmpdir(), 'ravvel-desktop-'))
    const runtime = join(folder, 'run')
    mkdirSync(runtime, { mode: 0o700 })
    const { WAYLAND_DISPLAY: _, DBUS_SESSION_BUS_ADDRESS: __, DISPLAY: ___, ...inherited } = process.env
    const env: NodeJS.ProcessEnv = {
      ...inherited,
      HOME: folder,
      XDG_RUNTIME_DIR: runtime,
      RAVVEL_COMPOSITED: '1',
    }
    const desktop = new VirtualDesktop(folder, env, [])
    try {
      await desktop.furnish(openScreen, openSound)
    } catch (error) {
      await desktop.close()
      throw error
    }
    return desktop
  }

  private async furnish(openScreen: typeof openX, openSound: typeof openPulseAudio): Promise<void> {
    const { env, folder } = this
    const address = `--address=unix:path=${join(folder, 'bus')}`
    const bus = this.spawn('dbus-daemon', ['--session', '--nofork', '--print-address=1', address])
    env.DBUS_SESSION_BUS_ADDRESS = await firstLine(bus)
    await Promise.all([openScreen(this), openSound(this).then(() => this.plugInDevices())])
  }

  private async plugInDevices(): Promise<void> {
    for (const command of DEVICES.trim().split('\n')) await this.run('pactl', ...command.split(' '))
  }

  /** Starts a program on this desktop; it ends with the desktop. */
  spawn(program: string, args: string[], env: NodeJS.ProcessEnv = {}): ChildProcess {
    const options: SpawnOptions = { env: { ...this.env, ...env }, stdio: ['pipe', 'pipe', 'ignore'] }
    const child = spawnBeside(program, args, options)
    child.on('error', () => {})
    this.processes.push(child)
    return child
  }

  /** Runs a program on this desktop to its end; answers what it prints. One that hangs is ended. */
  async run(program: string, ...args: string[]): Promise<string> {
    const { stdout } = await run(program, args, { env: this.env, timeout: 20_000 })
    return stdout.trim()
  }

  /** Says something into the microphone; resolves when it has been said. */
  async speak(words: string, voice = 'awb'): Promise<void> {
    const recording = join(this.folder, 'words.wav')
    await run('flite', ['-voice', voice, '-t', words, recording])
    await this.run('paplay', '--device=mouth', recording)
  }

  async unplugMicrophone(): Promise<void> {
    await this.run('pactl', 'unload-module', 'module-remap-source')
  }

  async plugInMicrophone(): Promise<void> {
    await this.run('pactl', 'load-module', 'module-remap-source', 'source_name=mic', 'master=mouth.monitor')
  }

  /** Waits until a window with this title has the keyboard. */
  async windowInFront(title: string): Promise<void> {
    await until(`the window "${title}"`, async () => {
      const inFront = await this.run('xdotool', 'getactivewindow', 'getwindowname')
      if (inFront !== title) throw new Error(`"${inFront}" is in front`)
    })
  }

  async close(): Promise<void> {
    const ended = this.processes.map(
      (child) =>
        new Promise((resolve) => {
          if (child.exitCode !== null || child.signalCode !== null || !child.pid) resolve(null)
          else child.on('exit', resolve).kill('SIGKILL')
        }),
    )
    await Promise.all(ended)
    const number = this.env.DISPLAY?.slice(1)
    for (const left of [`.X${number}-lock`, `.X11-unix/X${number}`])
      rmSync(join('/tmp', left), { force: true })
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 })
  }
}

/** Left to choose, several Xvfb that start together take the same display, and lose their clients to each other. */
export const anyDisplay = () => `:${randomInt(100, 30_000)}`

/** Starts what serves PulseAudio's clients, and waits for it. Now and then, one gives up as it starts. */
async function serveSound(desktop: VirtualDesktop, program: string, how: string[] = []): Promise<void> {
  let server = desktop.spawn(program, how)
  await until(program, () => {
    if (server.exitCode !== null || server.signalCode !== null) server = desktop.spawn(program, how)
    return desktop.run('pactl', 'get-default-source')
  })
}

function openPulseAudio(desktop: VirtualDesktop): Promise<void> {
  const forUs = '--load=module-native-protocol-unix auth-anonymous=1'
  const how = ['-n', forUs, '--daemonize=no', '--exit-idle-time=-1', '--use-pid-file=no']
  return serveSound(desktop, 'pulseaudio', how)
}

/** What most desktops have in its place. */
export async function openPipeWire(desktop: VirtualDesktop): Promise<void> {
  desktop.spawn('pipewire', [])
  await until('PipeWire', () => accessSync(join(desktop.env.XDG_RUNTIME_DIR!, 'pipewire-0')))
  desktop.spawn('wireplumber', [])
  await serveSound(desktop, 'pipewire-pulse')
}

async function openX(desktop: VirtualDesktop): Promise<void> {
  const { env } = desktop
  await until('a display', async () => {
    env.DISPLAY = anyDisplay()
    // Without the last switch, the server begins anew whenever nobody is connected, and throws out who is just coming.
    const how = ['-screen', '0', '1280x800x24', '-nolisten', 'tcp', '-noreset']
    await firstLine(desktop.spawn('Xvfb', [env.DISPLAY, '-displayfd', '1', ...how]))
  })
  desktop.spawn('openbox', [])
  await until('the window manager', () => desktop.run('xdotool', 'get_desktop'))
}

type Line = Record<string, unknown> & { event: string }

/** A running helper, spoken to in its own protocol. */
export class HelperProcess {
  /** Everything it has said of its own accord. */
  readonly events: Line[] = []
  private readonly answers = new Map<string, (line: Line) => void>()
  private calls = 0

  constructor(readonly process: ChildProcess) {
    createInterface({ input: process.stdout! }).on('line', (text) => {
      const line = JSON.parse(text) as Line
      const answer = this.answers.get(String(line.id))
      this.answers.delete(String(line.id))
      if (answer) answer(line)
      else this.events.push(line)
    })
  }

  /** Sends a command and answers its answer, which may be an error. */
  call(cmd: string, fields: Record<string, unknown> = {}): Promise<Line> {
    const id = String(fields.id ?? ++this.calls)
    return new Promise((resolve) => {
      this.answers.set(id, resolve)
      this.process.stdin!.write(`${JSON.stringify({ cmd, ...fields, id })}\n`)
    })
  }

  /** Waits for an event that has not been waited for yet. */
  async next(event: string): Promise<Line> {
    return until(`the event ${event}`, () => {
      const place = this.events.findIndex((line) => line.event === event)
      if (place < 0) throw new Error(`only ${[...new Set(this.events.map((line) => line.event))]} came`)
      return this.events.splice(place, 1)[0]!
    })
  }

  async end(): Promise<void> {
    const ended = new Promise((resolve) => this.process.on('exit', resolve))
    this.process.stdin!.end()
    await ended
  }
}

/** Tries something until it succeeds. */
export async function until<T>(what: string, attempt: () => T | Promise<T>, ms = 60_000): Promise<T> {
  const end = Date.now() + ms
  for (;;) {
    try {
      return await attempt()
    } catch (error) {
      if (Date.now() > end) throw new Error(`waited ${ms} ms for ${what}: ${String(error)}`)
      await pause(25)
    }
  }
}

export async function firstLine(child: ChildProcess): Promise<string> {
  for await (const line of createInterface({ input: child.stdout! })) return line
  throw new Error('the program ended without a word')
}
