import x11 from 'x11'
import { Display } from './display'

const ABOVE = 0

/** Whether somebody mixes the windows of this display, without whom what is transparent is black. */
export async function isComposited(display: Display): Promise<boolean> {
  if (process.env.RAVVEL_COMPOSITED === '1') return true
  return (await display.ask<number>('GetSelectionOwner', await display.atom('_NET_WM_CM_S0'))) !== 0
}

/**
 * Windows that no window manager knows. When it puts its own in another order, some managers leave them below; then
 * they come up again, right above the manager's topmost window, so that menus and a locked screen stay above them.
 */
export class FloatingWindows {
  private windows: number[] = []

  /** What is heard of the desktop's root is settled for a whole connection, so this has one of its own. */
  static async open(): Promise<FloatingWindows> {
    const display = await Display.open()
    const floating = new FloatingWindows(display)
    const order = await display.atom('_NET_CLIENT_LIST_STACKING')
    display.onEvent(({ name, atom }) => {
      if (name === 'PropertyNotify' && atom === order) void floating.raise()
    })
    display.send('ChangeWindowAttributes', display.root, { eventMask: x11.eventMask.PropertyChange })
    return floating
  }

  private constructor(private readonly display: Display) {}

  async keep(windows: number[]): Promise<void> {
    this.windows = windows
    await this.raise()
  }

  private async raise(): Promise<void> {
    const { display, windows } = this
    const order = await display.property(display.root, '_NET_CLIENT_LIST_STACKING')
    if (order.length < 4) return
    const top = await this.frameOf(order.readUInt32LE(order.length - 4))
    const { children } = await display.ask<{ children: number[] }>('QueryTree', display.root)
    const place = children.indexOf(top)
    for (const id of windows) {
      if (children.includes(id) && children.indexOf(id) < place) {
        display.send('ConfigureWindow', id, { sibling: top, stackMode: ABOVE })
      }
    }
  }

  /** The manager's own window around another one, which stands on the desktop's root. */
  private async frameOf(window: number): Promise<number> {
    const { root } = this.display
    const tree = await this.display
      .ask<{ parent: number }>('QueryTree', window)
      .catch(() => ({ parent: root }))
    return tree.parent === root || tree.parent === 0 ? window : this.frameOf(tree.parent)
  }
}
