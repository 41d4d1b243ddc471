/*
 * Joins two views of one desktop: X for the windows it knows, the accessibility bus for the rest.
 * The sign of a window's id decides who answers: above 0 it is X's, below 0 it comes from the bus
 * or is unknown. The clipboard is chosen once, on opening, but the hands are chosen at each use,
 * as `root` may open later. Whatever needs the bus goes through `accessibility`, which also starts
 * following the windows when the bus first appears.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { Refusal } from '../../lines'
import type { Clipboard, Desktop, Field, Frame, Hands, Window } from '../../system'
import type { Accessibility, DescribedWindow } from '../accessibility'
import { executableOf } from '../processes'
import { areOneProgram, sandboxOf } from '../sandbox'
import type { XDesktop } from '../x11/desktop'
import { windowOf } from '../x11/windows'
import { sharedWithX, WaylandClipboard } from './clipboard'
import { WaylandConnection } from './connection'
import { WaylandHands } from './hands'
import type { WaylandKeys } from './keys'
import type { RootKeys } from './root-keys'

/** A window whose application tells nothing, as most terminals. */
const UNKNOWN: Window = { id: -1, title: '', kind: '', isTerminal: false }

const MENU_MS = 1000
const LOOK_MS = 20
const ESCAPE_KEY = 9

/**
 * A desktop where X has only some of the windows. It answers for those; about the others, whose ids are below 0, their
 * applications tell by the accessibility bus.
 */
export class WaylandDesktop implements Desktop {
  private followed: Accessibility | null = null
  /** Where something was marked last. */
  private markedIn = 0

  private constructor(
    private readonly x: XDesktop,
    private readonly connection: WaylandConnection | null,
    readonly clipboard: Clipboard,
    private readonly root: RootKeys,
    private readonly ownHands: Hands,
  ) {}

  static async open(x: XDesktop, keys: WaylandKeys, root: RootKeys): Promise<WaylandDesktop> {
    const connection = await WaylandConnection.open().catch(() => null)
    // Without a connection, or without the protocol, this is null and the clipboard of X takes
    // over.
    const clipboard = connection && (await WaylandClipboard.open(connection, () => keys.layout()))
    const hands = new WaylandHands(root, keys)
    const desktop = new WaylandDesktop(x, connection, clipboard ?? sharedWithX(x), root, hands)
    clipboard?.onMarked(async () => {
      // The event doesn't tell where something was marked, so the window in front at that moment
      // is taken for it.
      desktop.markedIn = await desktop.frontWindowId()
    })
    await desktop.accessibility()
    return desktop
  }

  /** Without the person's permission, only X's windows can be written into. */
  get hands(): Hands {
    return this.root.isOpen ? this.ownHands : this.x.hands
  }

  async frontWindow(): Promise<Window> {
    const ofX = await this.x.frontWindow()
    if (ofX) return ofX
    const active = await (await this.accessibility())?.activeWindow()
    return active ? windowFrom(active) : UNKNOWN
  }

  async frontWindowId(): Promise<number> {
    const active = (await this.accessibility())?.activeNumber
    // X answers 0 when none of its windows is in front; then the bus is asked, and -1 is left if
    // it knows none either.
    return (await this.x.frontWindowId()) || (active ? idOf(active) : UNKNOWN.id)
  }

  async windows(): Promise<Window[]> {
    const ofX = await this.x.windows()
    const all = (await (await this.accessibility())?.windows()) ?? []
    const others = await Promise.all(
      all.map(async (window) => {
        // A program in X may show up on the bus as well. It is compared by process or sandbox, and
        // the bus's window is dropped so that it isn't listed twice.
        const areSame = ofX.map(({ app }) => app && areOneProgram(window.pid, app.pid))
        return (await Promise.all(areSame)).includes(true) ? null : windowFrom(window)
      }),
    )
    return [...others.filter((window) => window !== null), ...ofX]
  }

  async frameOf(window: Window): Promise<Frame> {
    if (window.id > 0) return this.x.frameOf(window)
    throw new Refusal('unsupported', 'only the desktop knows where this window stands')
  }

  /** No application may bring another one to the front; whoever asks looks whether it came. */
  async activateWindow(id: number): Promise<void> {
    if (id > 0) await this.x.activateWindow(id)
  }

  async takesText(window: Window): Promise<boolean> {
    if (window.id > 0) return this.x.takesText()
    if (!(await this.root.press())) return false
    // An open menu would take the keys meant for the text. With 0 ms there is still one look, but
    // no waiting for a menu to come.
    await this.closeMenu(0)
    return true
  }

  /** Closes a menu that is open, or opens in the next moment. */
  async closeMenu(ms = MENU_MS): Promise<void> {
    const end = performance.now() + ms
    // Looks first and checks the time afterwards, so even 0 ms gives one look. With 1000 ms it
    // looks at most about 50 times.
    do {
      if (await (await this.accessibility())?.isMenuOpen()) {
        await this.root.press([ESCAPE_KEY])
        return
      }
      await pause(LOOK_MS)
    } while (performance.now() < end)
  }

  async isResponding(window: Window): Promise<boolean> {
    if (window.id > 0) return this.x.isResponding(window)
    // Only a title of null, from an active window that was found, counts as not responding. With
    // no active window or no bus there is nothing to say so, and the answer is true.
    return (await this.accessibility())?.activeWindow().then((active) => active?.title !== null) ?? true
  }

  async field(window: Window, patienceMs?: number): Promise<Field | null> {
    return window.app ? this.x.field(window, patienceMs) : null
  }

  async markedText(window: Window): Promise<string | null | undefined> {
    if (!(this.clipboard instanceof WaylandClipboard)) return undefined
    // Undefined says that marked text can't be known here, null that none was marked in this
    // window. Before the first marking `markedIn` is 0, which is the id of no window on either
    // side.
    return this.markedIn === window.id ? this.clipboard.readText('PRIMARY') : null
  }

  async close(): Promise<void> {
    await this.x.close()
    this.connection?.close()
  }

  /** It may come later than the rest of the desktop. */
  private async accessibility(): Promise<Accessibility | null> {
    const { accessibility } = this.x
    if (accessibility && accessibility !== this.followed) {
      // Noted before the wait, so that calls in the meantime don't start following a second time.
      this.followed = accessibility
      await accessibility.followWindows().catch(() => {})
    }
    return accessibility
  }
}

/**
 * Counts down from the unknown window's -1: number 1 becomes -2, number 5 becomes -6. Numbers have
 * to start at 1, or the first would pass for the unknown window.
 */
const idOf = (number: number): number => UNKNOWN.id - number

async function windowFrom({ number, title, pid }: DescribedWindow): Promise<Window> {
  // In a sandbox the application's own id says more than the name of its executable, which is the
  // fallback.
  const name = (await sandboxOf(pid))?.application ?? (await executableOf(pid))
  return windowOf(idOf(number), title ?? '', name, name, pid)
}
