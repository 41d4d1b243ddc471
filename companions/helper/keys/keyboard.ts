import { type HelperShortcut, MOUSE_BUTTONS, type MouseButton } from '@ravvel/contract/helper'
import { Refusal, type Say } from '../lines'
import type { Desktop, KeyListener, Keys, Layout } from '../system'
import { FrontWindow } from './front-window'
import {
  completes,
  ESCAPE,
  HOLD_MS,
  HOTKEYS,
  isExactly,
  isShortcut,
  type Key,
  type KeyInput,
  NOTHING_PRESSED,
  nextKeys,
} from './keys'
import { PressedKeys } from './pressed'

/** Pressed and let go alone, these open a menu or the desktop's overview, which would take the focus away. */
const OPENS_MENU: Key[] = ['leftAlt', 'rightAlt', 'leftSuper', 'rightSuper']

/** Nobody pastes without one of these. */
const PASTE_KEYS: Key[] = ['leftCtrl', 'rightCtrl', 'leftShift', 'rightShift']

/** Hears every key of the desktop and tells the application what the person means by them. */
export class Keyboard {
  /** How often the person may have moved the cursor: by any key but a modifier, or by a click. */
  strokes = 0

  private hotkey = 'rightAlt'
  private mouseButton: MouseButton = 'off'
  private shortcuts: HelperShortcut[] = []
  private isRecording = false
  private keepsEscape = false
  private isEscapeDown = false
  private state = NOTHING_PRESSED
  private readonly pressed = new PressedKeys()
  private holdTimer: NodeJS.Timeout | undefined
  private listening: ReturnType<Keys['listen']> | null = null
  /** Undefined until the layout is known. */
  private layout: Layout | undefined
  private readonly front: FrontWindow
  private readonly pasteListeners = new Set<() => void>()

  constructor(
    private readonly keys: Keys,
    desktop: () => Promise<Desktop>,
    private readonly say: Say,
  ) {
    this.front = new FrontWindow(desktop)
  }

  setHotkey(name: string): void {
    if (!Object.hasOwn(HOTKEYS, name)) throw new Refusal('unknownKey', `${name} can't be the dictation key`)
    this.hotkey = name
  }

  setMouseButton(button: MouseButton): void {
    if (!MOUSE_BUTTONS.includes(button)) throw new Refusal('unknownKey', `${button} can't start a dictation`)
    this.mouseButton = button
    this.keys.holdBackButton(button)
  }

  setShortcuts(shortcuts: HelperShortcut[]): void {
    if (!Array.isArray(shortcuts) || !shortcuts.every(isShortcut)) {
      throw new Refusal('badCommand', 'a shortcut needs a name and modifiers that this keyboard has')
    }
    this.shortcuts = shortcuts
    this.keys.holdBackShortcuts(this.watched)
  }

  /** Those that don't keep the person from typing: on a German keyboard, the right Alt key and E make a €. */
  private get watched(): HelperShortcut[] {
    const letters = this.layout?.altGrLetters ?? {}
    return this.shortcuts.filter(
      ({ keyCode, modifiers }) =>
        modifiers.join() !== 'rightAlt' || !letters[String.fromCharCode(keyCode ?? 0)],
    )
  }

  keepEscape(on: boolean): void {
    this.keepsEscape = on
    if (on) void this.front.note()
    this.holdBackEscape()
  }

  /** A key that is held repeats itself, so the one that cancelled a dictation is kept until it is up. */
  private holdBackEscape(): void {
    const isKept = this.keepsEscape || this.isEscapeDown
    this.keys.holdBackEscape(isKept ? [[], HOTKEYS[this.hotkey]!] : [])
  }

  /** While the person chooses new keys, the keys themselves are reported and mean nothing else. */
  setRecording(on: boolean): void {
    this.isRecording = on
    this.state = NOTHING_PRESSED
    clearTimeout(this.holdTimer)
  }

  async start(): Promise<'active' | 'listenOnly'> {
    this.listening ??= this.keys.listen(this.listener)
    return this.listening.catch((error) => {
      this.listening = null
      throw error
    })
  }

  /** Tells when the person presses a key that pasting begins with; at once when one is down. */
  onPasteKey(listener: () => void): () => void {
    this.pasteListeners.add(listener)
    if (this.state.held.some((key) => PASTE_KEYS.includes(key))) queueMicrotask(listener)
    return () => this.pasteListeners.delete(listener)
  }

  private readonly listener: KeyListener = {
    key: (code, key, down) => {
      for (const isDown of this.pressed.hear(code, down, performance.now())) this.move(key, isDown)
    },
    // Only the button that starts dictation is taken from the other applications, so it can be no other.
    button: (down) => {
      if (!this.isRecording) this.apply({ type: 'mouse', down, at: performance.now() })
    },
    click: () => {
      this.strokes++
    },
    layout: ({ altGrLetters, changesScript }) => {
      const before = this.layout
      this.layout = { altGrLetters, changesScript }
      this.keys.holdBackShortcuts(this.watched)
      this.holdBackEscape()
      this.keys.holdBackButton(this.mouseButton)
      const isNew = JSON.stringify(this.layout) !== JSON.stringify(before)
      if (before && isNew) this.say('layoutChanged', {})
    },
    isOurs: (key) =>
      key === ESCAPE || this.watched.some((shortcut) => completes(shortcut, key, this.state.held)),
  }

  private move(key: Key, down: boolean): void {
    if (down && typeof key === 'number') this.strokes++
    if (down && PASTE_KEYS.includes(key)) for (const tell of this.pasteListeners) tell()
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
    if (!wasKept) this.holdBackEscape()
    else if (down && this.state.held.length > 0) void this.front.bringBack()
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
      const { press } = state
      // Held up, we may find the key's release waiting, and have to hear of it first.
      const look = () => this.state.press === press && this.apply({ type: 'holding' })
      this.holdTimer = setTimeout(() => setImmediate(look), HOLD_MS)
      if (state.press.by === 'keys' && state.held.some((key) => OPENS_MENU.includes(key)))
        void this.keys.keepMenuClosed()
    }
  }
}
