import type { HelperShortcut, MouseButton } from '@ravvel/contract/helper'
import type { XEvent } from 'x11'
import type { Key, Modifier } from '../../keys/keys'
import type { KeyListener, Keys } from '../../system'
import { Keymap } from '../keymap'
import type { Display } from './display'
import { Grabs } from './grabs'

/** The further ones turn the wheel, or go back and forward. */
const LAST_CLICK = 3

const BUTTONS: Record<MouseButton, number> = { off: 0, middle: 2, back: 8, forward: 9 }

interface RawInput {
  AllMasterDevices: number
  XISelectEvents(window: number, selection: { deviceId: number; mask: string[] }): void
}

interface Layouts {
  UseCoreKbd: number
  EventType: { NewKeyboardNotify: number; MapNotify: number }
  SelectEvents(device: number, affected: number, clear: number, all: number, parts: number, map: number): void
}

interface FakeInput {
  KeyPress: number
  KeyRelease: number
  FakeInput(type: number, keycode: number, time: number, window: number, x: number, y: number): void
}

/** The X server's keys: heard, held back, and moved as if by the person. */
export class XKeys implements Keys {
  private readonly sent: Array<{ keycode: number; down: boolean }> = []
  /** What the person holds, as far as we have heard. */
  private readonly held = new Set<number>()
  private heldBackButton = 0
  private isListening = false
  private keymap: Keymap | null = null
  private grabs: Grabs | null = null

  constructor(private readonly display: () => Promise<Display>) {}

  async listen(listener: KeyListener): Promise<'active'> {
    this.isListening = true
    try {
      await this.hearWith(listener)
      return 'active'
    } catch (error) {
      this.isListening = false
      throw error
    }
  }

  async layout(): Promise<Keymap> {
    return this.keymap ?? Keymap.read(await this.display())
  }

  holdBackShortcuts(shortcuts: HelperShortcut[]): void {
    if (this.keymap) this.grabs?.grabShortcuts(shortcuts, this.keymap)
  }

  holdBackEscape(held: Modifier[][][]): void {
    if (this.keymap) this.grabs?.grabEscape(held, this.keymap)
  }

  holdBackButton(button: MouseButton): void {
    this.heldBackButton = BUTTONS[button]
    this.grabs?.grabButton(this.heldBackButton)
  }

  /** A second key, even one that means nothing, tells applications that the first wasn't pressed alone. */
  async keepMenuClosed(): Promise<void> {
    const nothing = this.keymap?.unused[0]
    if (nothing === undefined) return
    await this.send(nothing, true)
    await this.send(nothing, false)
  }

  /** Moves a key as if the person did. It isn't taken for one of the person's own. */
  async send(keycode: number, down: boolean): Promise<void> {
    const display = await this.display()
    const test = await display.extension<FakeInput>('xtest')
    if (this.isListening) this.sent.push({ keycode, down })
    test.FakeInput(down ? test.KeyPress : test.KeyRelease, keycode, 0, display.root, 0, 0)
  }

  private async hearWith(listener: KeyListener): Promise<void> {
    const display = await this.display()
    const input = await display.extension<RawInput>('xinput')
    this.grabs = new Grabs(display, (keycode) => listener.isOurs(this.meaningOf(keycode)))
    display.onEvent((event) => this.hear(display, event, listener))
    const mask = ['RawKeyPress', 'RawKeyRelease', 'RawButtonPress']
    input.XISelectEvents(display.root, { deviceId: input.AllMasterDevices, mask })
    await this.watchLayout(display)
    await this.readLayout(display, listener)
  }

  /** Whoever has used this extension, as typing does, hears of a new layout only through it. */
  private async watchLayout(display: Display): Promise<void> {
    const layouts = await display.extension<Layouts>('xkb').catch(() => null)
    if (!layouts) return
    const news = layouts.EventType.NewKeyboardNotify | layouts.EventType.MapNotify
    layouts.SelectEvents(layouts.UseCoreKbd, news, 0, news, 0, 0)
  }

  private async readLayout(display: Display, listener: KeyListener): Promise<void> {
    this.keymap = await Keymap.read(display)
    listener.layout(this.keymap)
  }

  private hear(display: Display, event: XEvent, listener: KeyListener): void {
    if (event.name === 'XIRawKeyPress') this.key(event.detail, true, listener)
    else if (event.name === 'XIRawKeyRelease') this.key(event.detail, false, listener)
    else if (event.name === 'XIRawButtonPress') this.click(event.detail, listener)
    else if (event.name === 'KeyPress') void this.findLostReleases(display, listener)
    else if (event.name === 'ButtonPress') listener.button(true)
    else if (event.name === 'ButtonRelease') listener.button(false)
    else if (event.name === 'XkbEvent' || event.name === 'MappingNotify')
      void this.readLayout(display, listener)
  }

  private click(button: number, listener: KeyListener): void {
    if (button <= LAST_CLICK && button !== this.heldBackButton) listener.click()
  }

  private key(keycode: number, down: boolean, listener: KeyListener): void {
    const own = this.sent.findIndex((sent) => sent.keycode === keycode && sent.down === down)
    if (own >= 0) this.sent.splice(own, 1)
    else listener.key(keycode, this.meaningOf(keycode), down)
    if (!down) this.held.delete(keycode)
    else if (own < 0) this.held.add(keycode)
  }

  /** Nobody tells us of a key that is let go while the server holds another one back for us. */
  private async findLostReleases(display: Display, listener: KeyListener): Promise<void> {
    const pressed = await pressedKeys(display)
    for (const keycode of this.held) if (!pressed(keycode)) this.key(keycode, false, listener)
  }

  meaningOf(keycode: number): Key {
    return this.keymap?.keys.get(keycode) ?? 0
  }
}

/** Answers which keys the server takes to be down. */
export async function pressedKeys(display: Display): Promise<(keycode: number) => boolean> {
  const keys = await display.ask<Buffer>('QueryKeymap')
  return (keycode) => ((keys[keycode >> 3]! >> (keycode & 7)) & 1) === 1
}
