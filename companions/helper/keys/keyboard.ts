import type { HelperShortcut } from '@ravvel/contract/helper'
import type { XEvent } from 'x11'
import type { Display } from '../desktop/display'
import { FrontWindow } from '../desktop/front-window'
import { Refusal, type Say } from '../lines'
import { Grabs } from './grabs'
import { Keymap } from './keymap'
import {
  completes,
  ESCAPE,
  HOLD_MS,
  HOTKEYS,
  isExactly,
  isShortcut,
  type KeyInput,
  NOTHING_PRESSED,
  nextKeys,
} from './keys'
import { PressedKeys } from './pressed'

const MOUSE_BUTTONS: Record<string, number> = { off: 0, middle: 2, back: 8, forward: 9 }

/** Pressed and let go alone, these open a menu or the desktop's overview, which would take the focus away. */
const OPENS_MENU = /alt|super/i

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

/** Hears every key of the desktop and tells the application what the person means by them. */
export class Keyboard {
  /** How many keys the person has struck, other than modifiers. */
  strokes = 0

  private hotkey = 'rightAlt'
  private shortcuts: HelperShortcut[] = []
  private mouseButton = 0
  private isRecording = false
  private keepsEscape = false
  private isEscapeDown = false
  private state = NOTHING_PRESSED
  private readonly pressed = new PressedKeys()
  private readonly sent: Array<{ keycode: number; down: boolean }> = []
  private holdTimer: NodeJS.Timeout | undefined
  private listening: Promise<void> | null = null
  private keymap: Keymap | null = null
  private grabs: Grabs | null = null
  private readonly front: FrontWindow

  constructor(
    private readonly display: () => Promise<Display>,
    private readonly say: Say,
  ) {
    this.front = new FrontWindow(display)
  }

  setHotkey(name: string): void {
    if (!Object.hasOwn(HOTKEYS, name)) throw new Refusal('unknownKey', `${name} can't be the dictation key`)
    this.hotkey = name
  }

  setMouseButton(name: string): void {
    if (!Object.hasOwn(MOUSE_BUTTONS, name))
      throw new Refusal('unknownKey', `${name} can't start a dictation`)
    this.mouseButton = MOUSE_BUTTONS[name]!
    this.grabs?.grabButton(this.mouseButton)
  }

  setShortcuts(shortcuts: HelperShortcut[]): void {
    if (!Array.isArray(shortcuts) || !shortcuts.every(isShortcut)) {
      throw new Refusal('badCommand', 'a shortcut needs a name and modifiers that this keyboard has')
    }
    this.shortcuts = shortcuts
    this.grabShortcuts()
  }

  /** Those that don't keep the person from typing: on a German keyboard, the right Alt key and E make a €. */
  private get watched(): HelperShortcut[] {
    const letters = this.keymap?.altGrLetters ?? {}
    return this.shortcuts.filter(
      ({ keyCode, modifiers }) =>
        modifiers.join() !== 'rightAlt' || !letters[String.fromCharCode(keyCode ?? 0)],
    )
  }

  private grabShortcuts(): void {
    if (this.keymap) this.grabs?.grabShortcuts(this.watched, this.keymap)
  }

  keepEscape(on: boolean): void {
    this.keepsEscape = on
    if (on) void this.front.note()
    this.grabEscape()
  }

  /** A key that is held repeats itself, so the one that cancelled a dictation is kept until it is up. */
  private grabEscape(): void {
    const isKept = this.keepsEscape || this.isEscapeDown
    if (this.keymap) this.grabs?.grabEscape(isKept ? [[], HOTKEYS[this.hotkey]!] : [], this.keymap)
  }

  /** While the person chooses new keys, the keys themselves are reported and mean nothing else. */
  setRecording(on: boolean): void {
    this.isRecording = on
    this.state = NOTHING_PRESSED
    clearTimeout(this.holdTimer)
  }

  async start(): Promise<void> {
    this.listening ??= this.listen()
    await this.listening.catch((error) => {
      this.listening = null
      throw error
    })
  }

  async layout(): Promise<Keymap> {
    return this.keymap ?? Keymap.read(await this.display())
  }

  /** Moves a key as if the person did. It isn't taken for one of the person's own. */
  async send(keycode: number, down: boolean): Promise<void> {
    const display = await this.display()
    const test = await display.extension<FakeInput>('xtest')
    if (this.listening) this.sent.push({ keycode, down })
    test.FakeInput(down ? test.KeyPress : test.KeyRelease, keycode, 0, display.root, 0, 0)
  }

  private async listen(): Promise<void> {
    const display = await this.display()
    const input = await display.extension<RawInput>('xinput')
    this.grabs = new Grabs(display, (keycode) => this.isOurs(keycode))
    display.onEvent((event) => this.hear(display, event))
    const mask = ['RawKeyPress', 'RawKeyRelease']
    input.XISelectEvents(display.root, { deviceId: input.AllMasterDevices, mask })
    this.grabs.grabButton(this.mouseButton)
    await this.watchLayout(display)
    await this.readLayout(display)
  }

  /** Whoever has used this extension, as typing does, hears of a new layout only through it. */
  private async watchLayout(display: Display): Promise<void> {
    const layouts = await display.extension<Layouts>('xkb').catch(() => null)
    if (!layouts) return
    const news = layouts.EventType.NewKeyboardNotify | layouts.EventType.MapNotify
    layouts.SelectEvents(layouts.UseCoreKbd, news, 0, news, 0, 0)
  }

  private async readLayout(display: Display): Promise<void> {
    const before = this.keymap
    this.keymap = await Keymap.read(display)
    this.grabShortcuts()
    this.grabEscape()
    const isNew = JSON.stringify(this.keymap.altGrLetters) !== JSON.stringify(before?.altGrLetters)
    if (before && isNew) this.say('layoutChanged', {})
  }

  private hear(display: Display, event: XEvent): void {
    if (event.name === 'XIRawKeyPress') this.key(event.detail, true)
    else if (event.name === 'XIRawKeyRelease') this.key(event.detail, false)
    else if (event.name === 'ButtonPress') this.button(true)
    else if (event.name === 'ButtonRelease') this.button(false)
    else if (event.name === 'XkbEvent' || event.name === 'MappingNotify') void this.readLayout(display)
  }

  private key(keycode: number, down: boolean): void {
    if (this.isOwn(keycode, down)) return
    for (const isDown of this.pressed.hear(keycode, down, performance.now())) this.move(keycode, isDown)
  }

  private move(keycode: number, down: boolean): void {
    const key = this.keymap?.keys.get(keycode) ?? 0
    if (down && typeof key === 'number') this.strokes++
    if (key === ESCAPE) this.escape(down)
    if (this.isRecording) {
      if (typeof key === 'string') this.say('key', { name: key, down })
      return
    }
    this.apply({ type: 'key', key, down, at: performance.now() })
  }

  private escape(down: boolean): void {
    const wasKept = this.keepsEscape
    this.isEscapeDown = down && wasKept
    if (!wasKept) this.grabEscape()
    else if (down && this.state.held.length > 0) void this.front.bringBack()
  }

  /** Only the button that starts dictation is taken from the other applications, so it can be no other. */
  private button(down: boolean): void {
    if (!this.isRecording) this.apply({ type: 'mouse', down, at: performance.now() })
  }

  private isOwn(keycode: number, down: boolean): boolean {
    const place = this.sent.findIndex((sent) => sent.keycode === keycode && sent.down === down)
    if (place >= 0) this.sent.splice(place, 1)
    return place >= 0
  }

  private isOurs(keycode: number): boolean {
    const key = this.keymap?.keys.get(keycode) ?? 0
    return key === ESCAPE || this.watched.some((shortcut) => completes(shortcut, key, this.state.held))
  }

  private apply(input: KeyInput): void {
    const before = this.state.press
    const watched = { hotkey: HOTKEYS[this.hotkey]!, shortcuts: this.watched }
    const { state, out } = nextKeys(this.state, input, watched)
    const isDown = isExactly(watched.hotkey, state.held)
    if (isDown !== isExactly(watched.hotkey, this.state.held)) {
      this.say('key', { name: this.hotkey, down: isDown })
    }
    this.state = state
    for (const said of out) {
      if ('gesture' in said) this.say('gesture', { kind: said.gesture })
      else if ('shortcut' in said) this.say('shortcut', { name: said.shortcut, down: said.down })
      else this.say('escape', {})
    }
    if (!state.press) clearTimeout(this.holdTimer)
    else if (!before) {
      this.holdTimer = setTimeout(() => this.apply({ type: 'holding' }), HOLD_MS)
      if (state.press.by === 'keys' && OPENS_MENU.test(this.hotkey)) void this.keepMenuClosed()
    }
  }

  /** A second key, even one that means nothing, tells applications that the first wasn't pressed alone. */
  private async keepMenuClosed(): Promise<void> {
    const nothing = this.keymap?.unused[0]
    if (nothing === undefined) return
    await this.send(nothing, true)
    await this.send(nothing, false)
  }
}
