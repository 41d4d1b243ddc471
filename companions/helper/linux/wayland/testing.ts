import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  chownSync,
  createReadStream,
  mkdirSync,
  openSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'
import { firstLine, until, VirtualDesktop } from '../../testing'
import { WaylandClipboard } from './clipboard'
import { WaylandConnection } from './connection'

const NOBODY = 65534
const EVENT_BYTES = 24
const KEY_EVENT = 1
const KEYMAP = 0
const KEY = 1
const MODIFIERS = 2

/** The bits by which applications are told that a modifier is down. */
const BITS: Record<number, number> = { 42: 1, 54: 1, 29: 4, 97: 4, 56: 8, 125: 64, 126: 64 }
const RIGHT_ALT = 100
const ALT = 8
const ALT_GR = 128

const keymapOf = (layout: string) => `xkb_keymap {
  xkb_keycodes { include "evdev+aliases(qwerty)" };
  xkb_types { include "complete" };
  xkb_compat { include "complete" };
  xkb_symbols { include "pc+${layout}+inet(evdev)" };
};\0`

/** A keyboard has all letters, a mouse nothing but buttons. */
const KEYS = {
  keyboard: '402000000 3803078f800d001 feffffdfffefffff fffffffffffffffe',
  mouse: '1f0000 0 0 0 0',
}

/**
 * A Wayland desktop that nobody sees. Its keyboards are named pipes, in a folder that stands for the computer's own; so
 * is the device by which the helper presses keys.
 */
export class SwayDesktop {
  private readonly devices = new Map<string, number>()
  private keyboard = 0
  private held = 0
  private rightAlt = ALT

  private constructor(
    readonly desktop: VirtualDesktop,
    private readonly connection: WaylandConnection,
  ) {}

  static async start(layout = 'de'): Promise<SwayDesktop> {
    const desktop = await VirtualDesktop.start(openSway)
    const sway = new SwayDesktop(desktop, await WaylandConnection.open(desktop.env.WAYLAND_DISPLAY))
    sway.plugIn('event0', 'keyboard')
    sway.followHelper()
    await sway.plugIntoDesktop(layout)
    return sway
  }

  plugIn(name: string, kind: keyof typeof KEYS): void {
    const { folder } = this.desktop
    const about = join(folder, 'sys/class/input', name, 'device')
    mkdirSync(join(about, 'capabilities'), { recursive: true })
    writeFileSync(join(about, 'name'), `Test ${kind}\n`)
    writeFileSync(join(about, 'capabilities/key'), `${KEYS[kind]}\n`)
    mkdirSync(join(folder, 'dev/input'), { recursive: true })
    execFileSync('mkfifo', [join(folder, 'dev/input', name)])
    this.devices.set(name, openSync(join(folder, 'dev/input', name), 'r+'))
  }

  /** Moves keys as the person does, without a pause: the desktop sees it, and so does who may read the device. */
  async move(moves: Array<[code: number, down: boolean]>, device = 'event0'): Promise<void> {
    const events = moves.map(([code, down]) => {
      const event = Buffer.alloc(2 * EVENT_BYTES)
      event.writeUInt16LE(KEY_EVENT, 16)
      event.writeUInt16LE(code, 18)
      event.writeInt32LE(down ? 1 : 0, 20)
      return event
    })
    writeSync(this.devices.get(device)!, Buffer.concat(events))
    for (const [code, down] of moves) this.show(code, down)
    await this.connection.sync()
  }

  press(code: number, device?: string): Promise<void> {
    const moves: Array<[number, boolean]> = [
      [code, true],
      [code, false],
    ]
    return this.move(moves, device)
  }

  /** Gives the desktop's keyboards another layout. */
  setLayout(layout: string): void {
    this.rightAlt = layout === 'us' ? ALT : ALT_GR
    const file = join(this.desktop.folder, 'keymap')
    writeFileSync(file, keymapOf(layout))
    const keymap = { file: openSync(file, 'r') }
    this.connection.request(this.keyboard, KEYMAP, 1, keymap, keymapOf(layout).length)
  }

  /** What the desktop would paste. */
  clipboard(): Promise<WaylandClipboard | null> {
    return WaylandClipboard.open(this.connection)
  }

  async windowInFront(title: string): Promise<void> {
    await until(`the window "${title}"`, async () => {
      const front = focusedIn(JSON.parse(await this.desktop.run('swaymsg', '-t', 'get_tree')))
      if (front !== title) throw new Error(`"${front}" is in front`)
    })
  }

  async close(): Promise<void> {
    this.connection.close()
    await this.desktop.close()
  }

  /** Without a keyboard of its own, the desktop gives no window the focus. */
  private async plugIntoDesktop(layout: string): Promise<void> {
    const { connection } = this
    const seat = connection.bind('wl_seat', 1)!
    const manager = connection.bind('zwp_virtual_keyboard_manager_v1', 1)!
    this.keyboard = connection.make()
    connection.request(manager, 0, seat, this.keyboard)
    this.setLayout(layout)
    await connection.sync()
  }

  /** The kernel would hand on what the helper presses. */
  private followHelper(): void {
    const file = openSync(join(this.desktop.folder, 'dev/uinput.closed'), 'r+')
    createReadStream('', { fd: file, highWaterMark: EVENT_BYTES }).on('data', (event) => {
      const data = Buffer.from(event)
      if (data.readUInt16LE(16) === KEY_EVENT) this.show(data.readUInt16LE(18), data.readInt32LE(20) === 1)
    })
  }

  private show(code: number, down: boolean): void {
    this.connection.request(this.keyboard, KEY, Math.round(performance.now()), code, down ? 1 : 0)
    const bit = code === RIGHT_ALT ? this.rightAlt : (BITS[code] ?? 0)
    this.held = down ? this.held | bit : this.held & ~bit
    if (bit) this.connection.request(this.keyboard, MODIFIERS, this.held, 0, 0, 0)
  }
}

interface Tree {
  name: string
  focused: boolean
  nodes: Tree[]
}

const focusedIn = ({ name, focused, nodes }: Tree): string | undefined =>
  focused ? name : nodes.map(focusedIn).find((it) => it !== undefined)

/** Plays the program that asks for a password: whoever calls it has given the right one. */
const PKEXEC = `#!/bin/sh
[ "$1" != --disable-internal-agent ] || shift
export DESTDIR="$(dirname "$(dirname "$0")")"
case $*  in
  sh) exec sh ;;
  /usr/libexec/ravvel-ears) exec mv "$DESTDIR/dev/uinput.closed" "$DESTDIR/dev/uinput" ;;
esac
ears=$(sed "s#/dev/input#$DESTDIR&#" "$DESTDIR$1")
shift
exec sh -c "$ears" ears "$@"
`

async function openSway(desktop: VirtualDesktop): Promise<void> {
  const { env, folder } = desktop
  const runtime = join(folder, 'sway')
  const programs = join(folder, 'bin')
  for (const made of [runtime, programs, join(folder, 'dev')]) mkdirSync(made)
  writeFileSync(join(programs, 'pkexec'), PKEXEC, { mode: 0o755 })
  // X's windows may belong to somebody else, too.
  writeFileSync(join(programs, 'xwayland'), '#!/bin/sh\nexec Xwayland -ac "$@"\n', { mode: 0o755 })
  execFileSync('mkfifo', [join(folder, 'dev/uinput.closed')])
  writeFileSync(join(runtime, 'config'), 'exec echo "$DISPLAY $WAYLAND_DISPLAY $SWAYSOCK"\n')

  const isRoot = process.getuid?.() === 0
  // Sway refuses to run for root.
  const asNobody = ['setpriv', `--reuid=${NOBODY}`, `--regid=${NOBODY}`, '--clear-groups']
  if (isRoot) {
    chmodSync(folder, 0o711)
    chownSync(runtime, NOBODY, NOBODY)
  }
  const unseen = { WLR_BACKENDS: 'headless', WLR_LIBINPUT_NO_DEVICES: '1', WLR_RENDERER: 'pixman' }
  const [program, ...args] = [...(isRoot ? asNobody : []), 'sway', '-c', join(runtime, 'config')]
  const sway = desktop.spawn(program!, args, {
    ...unseen,
    HOME: runtime,
    XDG_RUNTIME_DIR: runtime,
    WLR_XWAYLAND: join(programs, 'xwayland'),
  })
  const [display, socket, control] = (await firstLine(sway)).split(' ')
  Object.assign(env, {
    DISPLAY: display,
    WAYLAND_DISPLAY: join(runtime, socket!),
    SWAYSOCK: control,
    PATH: `${programs}:${env.PATH}`,
    RAVVEL_DEVICES_ROOT: folder,
  })
}
