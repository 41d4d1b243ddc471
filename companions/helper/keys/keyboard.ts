import type { XEvent } from 'x11'
import type { Display } from '../desktop/display'
import { type Fields, Refusal } from '../lines'
import { Keymap } from './keymap'
import {
  HOLD_MS,
  HOTKEYS,
  type KeyInput,
  type KeyState,
  NOTHING_PRESSED,
  nextKeys,
  type Shortcut,
} from './keys'

const MOUSE_BUTTONS: Record<string, number> = { middle: 2, back: 8, forward: 9 }

interface RawInput {
  AllMasterDevices: number
  XISelectEvents(window: number, selection: { deviceId: number; mask: string[] }): void
}

/** Hears every key of the desktop and tells the application what the person means by them. */
export class Keyboard {
  private hotkey: keyof typeof HOTKEYS = 'rightAlt'
  private shortcuts: Shortcut[] = []
  private mouseButton = 0
  private recording = false
  private state: KeyState = NOTHING_PRESSED
  private readonly down = new Set<number>()
  private holdTimer: NodeJS.Timeout | undefined
  private listening: Promise<void> | null = null
  private keymap: Keymap | null = null
  private readonly sent: Array<{ keycode: number; down: boolean }> = []

  constructor(
    private readonly display: () => Promise<Display>,
    private readonly say: (event: string, fields: Fields) => void,
  ) {}

  setHotkey(name: string): void {
    if (!HOTKEYS[name]) throw new Refusal('unknownKey', `${name} can't be the dictation key`)
    this.hotkey = name
  }

  setMouseButton(name: string): void {
    this.mouseButton = MOUSE_BUTTONS[name] ?? 0
  }

  setShortcuts(shortcuts: Shortcut[]): void {
    this.shortcuts = shortcuts
  }

  /** While the person chooses new keys, the keys themselves are reported and mean nothing else. */
  setRecording(on: boolean): void {
    this.recording = on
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

  /** Announces a key that the helper itself is about to send, so that it isn't taken for the person's. */
  willSend(keycode: number, down: boolean): void {
    if (this.listening) this.sent.push({ keycode, down })
  }

  private async listen(): Promise<void> {
    const display = await this.display()
    const input = await display.extension<RawInput>('xinput')
    this.keymap = await Keymap.read(display)
    display.onEvent((event) => this.hear(display, event))
    input.XISelectEvents(display.root, {
      deviceId: input.AllMasterDevices,
      mask: ['RawKeyPress', 'RawKeyRelease', 'RawButtonPress', 'RawButtonRelease'],
    })
    await display.sync()
  }

  private hear(display: Display, event: XEvent): void {
    if (event.name === 'XIRawKeyPress') this.key(event.detail, true)
    else if (event.name === 'XIRawKeyRelease') this.key(event.detail, false)
    else if (event.name === 'XIRawButtonPress') this.button(event.detail, true)
    else if (event.name === 'XIRawButtonRelease') this.button(event.detail, false)
    else if (event.name === 'MappingNotify') {
      void Keymap.read(display).then((keymap) => {
        this.keymap = keymap
      })
    }
  }

  private key(keycode: number, down: boolean): void {
    if (this.isOwn(keycode, down) || this.down.has(keycode) === down) return
    if (down) this.down.add(keycode)
    else this.down.delete(keycode)
    const key = this.keymap?.keys.get(keycode) ?? 0
    if (this.recording) {
      if (typeof key === 'string') this.say('key', { name: key, down })
      return
    }
    if (down && keycode === this.keymap?.keycodeOf('Escape')) this.say('escape', {})
    this.apply({ type: 'key', key, down, at: performance.now() })
  }

  private button(button: number, down: boolean): void {
    if (button === this.mouseButton && !this.recording)
      this.apply({ type: 'mouse', down, at: performance.now() })
  }

  private isOwn(keycode: number, down: boolean): boolean {
    const place = this.sent.findIndex((sent) => sent.keycode === keycode && sent.down === down)
    if (place >= 0) this.sent.splice(place, 1)
    return place >= 0
  }

  private apply(input: KeyInput): void {
    const before = this.state.press
    const { state, out } = nextKeys(this.state, input, {
      hotkey: HOTKEYS[this.hotkey]!,
      shortcuts: this.shortcuts,
    })
    this.state = state
    for (const said of out) {
      if ('gesture' in said) this.say('gesture', { kind: said.gesture })
      else this.say('shortcut', { name: said.shortcut, down: said.down })
    }
    if (!state.press) clearTimeout(this.holdTimer)
    else if (!before) this.holdTimer = setTimeout(() => this.apply({ type: 'holding' }), HOLD_MS)
  }
}
