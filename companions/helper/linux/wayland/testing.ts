/*
 * Runs a hidden sway desktop for tests and plays a person at its keyboard and mouse. Starting it
 * launches sway, connects to the socket that sway reports, and then creates a virtual keyboard and
 * pointer on its seat, which every later key or pointer request addresses. A key movement goes two
 * ways, to the played devices and to sway's virtual keyboard, and one modifier mask is kept for
 * all of them.
 */
import { chmodSync, chownSync, mkdirSync, openSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { firstLine, openPipeWire, until, VirtualDesktop } from '../../testing'
import { WaylandClipboard } from './clipboard'
import { WaylandConnection } from './connection'
import { type Move, TestDevices } from './testing-devices'

const NOBODY = 65534
const KEYMAP = 0
const KEY = 1
const MODIFIERS = 2
const MOVE_TO = 1
const FRAME = 4
const SCREEN = [1280, 720]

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

/** A Wayland desktop that nobody sees, on a computer whose devices are played, too. */
export class SwayDesktop {
  readonly devices: TestDevices
  private keyboard = 0
  private pointer = 0
  private held = 0
  private rightAlt = ALT

  private constructor(
    readonly desktop: VirtualDesktop,
    private readonly connection: WaylandConnection,
  ) {
    this.devices = new TestDevices(desktop.folder, (code, down) => this.show(code, down))
    this.devices.plugIn('event0', 'keyboard')
    Object.assign(desktop.env, this.devices.env)
  }

  static async start(layout = 'de'): Promise<SwayDesktop> {
    const desktop = await VirtualDesktop.start(openSway, openPipeWire)
    // The socket's path is in the environment only once openSway has finished, so the connection
    // has to come second.
    const sway = new SwayDesktop(desktop, await WaylandConnection.open(desktop.env.WAYLAND_DISPLAY))
    await sway.plugIntoDesktop(layout)
    return sway
  }

  /** Moves keys as the person does, without a pause: the desktop sees it, and so does who may read the device. */
  async move(moves: Move[], device?: string): Promise<void> {
    this.devices.move(moves, device)
    for (const [code, down] of moves) this.show(code, down)
    await this.connection.sync()
  }

  press(code: number, device?: string): Promise<void> {
    // Down and up go out as one batch, with a single sync after both.
    return this.move(
      [true, false].map((down): Move => [code, down]),
      device,
    )
  }

  /** Puts the pointer somewhere, in one leap. */
  async point(x: number, y: number): Promise<void> {
    // The position counts relative to SCREEN: x 640 of 1280 is the middle, whatever size the
    // output has.
    this.connection.request(this.pointer, MOVE_TO, Math.round(performance.now()), x, y, ...SCREEN)
    this.connection.request(this.pointer, FRAME)
    await this.connection.sync()
  }

  /** Gives the desktop's keyboards another layout. */
  setLayout(layout: string): void {
    this.rightAlt = layout === 'us' ? ALT : ALT_GR
    const file = join(this.desktop.folder, 'keymap')
    writeFileSync(file, keymapOf(layout))
    const keymap = { file: openSync(file, 'r') }
    // The size has to include the closing NUL, which keymapOf already appends. Characters equal
    // bytes here as long as the layout's name is ASCII.
    this.connection.request(this.keyboard, KEYMAP, 1, keymap, keymapOf(layout).length)
  }

  /** What the desktop would paste. */
  clipboard(): Promise<WaylandClipboard | null> {
    return WaylandClipboard.open(this.connection, () => Promise.reject(new Error('the test presses no keys')))
  }

  async windowInFront(title: string): Promise<void> {
    await until(`the window "${title}"`, async () => {
      // A window that isn't in front yet throws, which names the one that is.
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
    // The keymap must arrive before the first key: the protocol treats a key on a virtual keyboard
    // without one as an error.
    this.setLayout(layout)
    const pointers = connection.bind('zwlr_virtual_pointer_manager_v1', 1)!
    this.pointer = connection.make()
    connection.request(pointers, 0, seat, this.pointer)
    await connection.sync()
  }

  private show(code: number, down: boolean): void {
    this.connection.request(this.keyboard, KEY, Math.round(performance.now()), code, down ? 1 : 0)
    const bit = code === RIGHT_ALT ? this.rightAlt : (BITS[code] ?? 0)
    // Shift down (42) makes the mask 1, Ctrl down (29) makes it 5, and Shift up leaves 4. Keys
    // that are no modifiers have bit 0 and change nothing.
    this.held = down ? this.held | bit : this.held & ~bit
    if (bit) this.connection.request(this.keyboard, MODIFIERS, this.held, 0, 0, 0)
  }
}

interface Tree {
  name: string
  focused: boolean
  nodes: Tree[]
}

/**
 * Searches depth first and gives the name of the first focused node, or undefined when nothing has
 * the focus.
 */
const focusedIn = ({ name, focused, nodes }: Tree): string | undefined =>
  focused ? name : nodes.map(focusedIn).find((it) => it !== undefined)

async function openSway(desktop: VirtualDesktop): Promise<void> {
  const { env, folder } = desktop
  const runtime = join(folder, 'sway')
  const programs = join(folder, 'bin')
  for (const made of [runtime, programs]) mkdirSync(made)
  // X's windows may belong to somebody else, too.
  writeFileSync(join(programs, 'xwayland'), '#!/bin/sh\nexec Xwayland -ac "$@"\n', { mode: 0o755 })
  writeFileSync(join(runtime, 'config'), 'exec echo "$DISPLAY $WAYLAND_DISPLAY $SWAYSOCK"\n')

  const isRoot = process.getuid?.() === 0
  // Sway refuses to run for root.
  const asNobody = ['setpriv', `--reuid=${NOBODY}`, `--regid=${NOBODY}`, '--clear-groups']
  if (isRoot) {
    // The other user may now pass through the folder without listing it, and owns the runtime
    // folder, where sway must create its socket.
    chmodSync(folder, 0o711)
    chownSync(runtime, NOBODY, NOBODY)
  }
  const unseen = { WLR_BACKENDS: 'headless', WLR_LIBINPUT_NO_DEVICES: '1', WLR_RENDERER: 'pixman' }
  // For root the program is setpriv, with sway and its config at the end of the arguments; for
  // anybody else it is sway itself.
  const [program, ...args] = [...(isRoot ? asNobody : []), 'sway', '-c', join(runtime, 'config')]
  const sway = desktop.spawn(program!, args, {
    ...unseen,
    HOME: runtime,
    XDG_RUNTIME_DIR: runtime,
    WLR_XWAYLAND: join(programs, 'xwayland'),
  })
  // The config's echo prints these three once sway is up, so this line also tells that it is
  // ready. Joined with the runtime folder, the socket becomes an absolute path, which clients can
  // open without sharing sway's XDG_RUNTIME_DIR.
  const [display, socket, control] = (await firstLine(sway)).split(' ')
  Object.assign(env, {
    DISPLAY: display,
    WAYLAND_DISPLAY: join(runtime, socket!),
    SWAYSOCK: control,
  })
}
