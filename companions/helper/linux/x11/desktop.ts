/*
 * Joins the X11 parts into the one desktop that the rest of the helper talks to. Most questions go
 * straight to the window functions over a single shared display connection; the clipboard and the
 * typist use that connection too. Accessibility may be missing at first or for good, so whatever
 * depends on it answers null meanwhile.
 */
import { once } from '../../once'
import type { Desktop, Field, Frame, Window } from '../../system'
import { Accessibility } from '../accessibility'
import { XClipboard } from './clipboard'
import { keepAfterUs } from './clipboard-keeper'
import { Display } from './display'
import { FloatingWindows, isComposited } from './floating'
import type { XKeys } from './keys'
import { Typist } from './typist'
import {
  activateWindow,
  activeWindow,
  activeWindowId,
  frameOf,
  isMenuOpen,
  isResponding,
  openWindows,
} from './windows'

/** Some desktops never tell of any field. */
const RAREST_MS = 600_000

/** The person's desktop: its display, its clipboard, and what applications tell about themselves. */
export class XDesktop implements Desktop {
  readonly clipboard: XClipboard
  readonly hands: Typist
  accessibility: Accessibility | null = null
  /**
   * A function, so nothing connects until keepInFront is first called.
   */
  private readonly floating = once(() => FloatingWindows.open())

  private constructor(
    readonly display: Display,
    keys: XKeys,
  ) {
    this.clipboard = new XClipboard(display, () => keys.layout())
    this.hands = new Typist(display, keys)
  }

  static async open(keys: XKeys): Promise<XDesktop> {
    const desktop = new XDesktop(await Display.open(), keys)
    await desktop.learnOfFields()
    return desktop
  }

  /** While a desktop starts, applications can't tell of their fields yet; without them we don't know a password's. */
  private async learnOfFields(againMs = 1000): Promise<void> {
    // A failed connection counts as null and never keeps the desktop from opening; only the first
    // attempt is awaited. The pauses double from 1 s to 512 s and then stay at 600 s.
    this.accessibility = await Accessibility.connect().catch(() => null)
    if (this.accessibility) return
    setTimeout(() => void this.learnOfFields(Math.min(2 * againMs, RAREST_MS)), againMs)
  }

  frontWindow(): Promise<Window | null> {
    return activeWindow(this.display)
  }

  frontWindowId(): Promise<number> {
    return activeWindowId(this.display)
  }

  windows(): Promise<Window[]> {
    return openWindows(this.display)
  }

  frameOf({ id }: Window): Promise<Frame> {
    return frameOf(this.display, id)
  }

  activateWindow(id: number): Promise<void> {
    return activateWindow(this.display, id)
  }

  async keepInFront(windows: number[]): Promise<boolean> {
    // The answer tells only whether transparency works, not whether the windows were raised.
    await this.floating().then((floating) => floating.keep(windows))
    return isComposited(this.display)
  }

  async takesText(): Promise<boolean> {
    return !(await isMenuOpen(this.display))
  }

  isResponding({ id }: Window): Promise<boolean> {
    return isResponding(this.display, id)
  }

  async field({ app }: Window, patienceMs?: number): Promise<Field | null> {
    if (!app) return null
    return (await this.accessibility?.focused(app.pid, patienceMs).catch(() => null)) ?? null
  }

  async markedText({ app }: Window): Promise<string | null> {
    const owner = await this.clipboard.ownerOf('PRIMARY')
    // Owner 0 means that nothing is marked. Text marked in another application is still the
    // selection, so its owner's process has to match this window's.
    if (owner === 0 || (await this.display.pidOf(owner)) !== app?.pid) return null
    return this.clipboard.readText('PRIMARY')
  }

  async close(): Promise<void> {
    await Promise.all([this.leaveClipboard(), this.accessibility?.close()])
  }

  private async leaveClipboard(): Promise<void> {
    // Null means that there is nothing to leave or that a clipboard manager has taken it.
    // Otherwise the keeper gets our window's id, by which it recognises that nobody else has
    // copied since.
    const left = await this.clipboard.handOver()
    if (left) await keepAfterUs(this.display.window, left)
  }
}
