import { setTimeout as pause } from 'node:timers/promises'
import { LinuxHands } from '../hands'
import { type Keymap, type Stroke, symbolFor } from '../keymap'
import type { Display } from './display'
import { pressedKeys, type XKeys } from './keys'

interface KeyboardState {
  UseCoreKbd: number
  GetState(device: number, callback: (error: Error | null, state: Locks) => boolean): void
}

interface Locks {
  /** Which layout is in use, when the person switches between several. */
  group: number
  lockedMods: number
}

const CAPS_LOCK = 1 << 1

/** Applications need a moment to learn about keys that have been lent a new meaning. */
const NEW_MEANING_MS = 60
const PAUSE_EVERY = 20

/** Presses keys as if the person did. */
export class Typist extends LinuxHands {
  constructor(
    private readonly display: Display,
    private readonly keys: XKeys,
  ) {
    super(keys)
  }

  protected async press(...names: string[]): Promise<boolean> {
    const keymap = await this.keys.layout()
    const isPressed = await pressedKeys(this.display)
    // The person means the Ctrl that they hold for the letter that they press next, so we take the other one.
    const keys = names
      .map((name) => keymap.keycodeOf(name))
      .filter((key) => key !== undefined)
      .map((key) => [key, ...keymap.alike(key)].find((it) => !isPressed(it)) ?? key)
    const ours = keys.reduce((mask, key) => (isPressed(key) ? mask : mask | keymap.maskOf(key)), 0)
    await this.letGoOfModifiers(keymap, ours)
    for (const key of keys) await this.keys.send(key, true)
    for (const key of keys.reverse()) await this.keys.send(key, false)
    await this.display.sync()
    return true
  }

  /** Types a text key by key; answers how many keys it took. */
  async type(text: string): Promise<number> {
    const keymap = await this.keys.layout()
    await this.letGoOfModifiers(keymap)
    const characters = [...text.replaceAll('\r\n', '\n')]
    const { group, lockedMods } = await this.locks()
    if (lockedMods & CAPS_LOCK) await this.press('Caps_Lock')
    // The characters of a second layout, such as the Russian one beside an English one, are on keys we don't know.
    const strokeOf = (character: string) => (group === 0 ? keymap.strokeOf(character) : undefined)
    const lendable = keymap.unused
    for (const part of parts(characters, (character) => !strokeOf(character), lendable.length)) {
      const missing = [...new Set(part)].filter((character) => !strokeOf(character))
      const lent = new Map(missing.map((character, index) => [character, lendable[index]!]))
      await this.lend(lent)
      for (const [index, character] of part.entries()) {
        const keycode = lent.get(character)
        await this.strike(keymap, keycode ? { keycode, shift: false, altGr: false } : strokeOf(character)!)
        if (index % PAUSE_EVERY === 0) await pause(1)
      }
      await this.takeBack(lent)
    }
    if (lockedMods & CAPS_LOCK) await this.press('Caps_Lock')
    await this.display.sync()
    return characters.length
  }

  private async strike(keymap: Keymap, { keycode, shift, altGr }: Stroke): Promise<void> {
    const modifiers = [
      shift ? keymap.keycodeOf('Shift_L') : undefined,
      altGr ? keymap.keycodeOf('ISO_Level3_Shift') : undefined,
    ].filter((key) => key !== undefined)
    for (const key of modifiers) await this.keys.send(key, true)
    await this.keys.send(keycode, true)
    await this.keys.send(keycode, false)
    for (const key of modifiers) await this.keys.send(key, false)
  }

  /** A modifier that the person still holds would turn the text into commands. */
  private async letGoOfModifiers(keymap: Keymap, except = 0): Promise<void> {
    const isPressed = await pressedKeys(this.display)
    for (const key of keymap.modifiers) {
      if (isPressed(key) && !(keymap.maskOf(key) & except)) await this.keys.send(key, false)
    }
  }

  private async locks(): Promise<Locks> {
    const state = await this.display.extension<KeyboardState>('xkb')
    return new Promise((resolve) => {
      state.GetState(state.UseCoreKbd, (error, locks) => {
        resolve(error ? { group: 0, lockedMods: 0 } : locks)
        return true
      })
    })
  }

  /** Gives unused keys the meaning of characters that no key has. */
  private async lend(keys: Map<string, number>): Promise<void> {
    for (const [character, keycode] of keys) this.giveMeaning(keycode, symbolFor(character))
    if (keys.size > 0) await this.settle()
  }

  private async takeBack(keys: Map<string, number>): Promise<void> {
    if (keys.size > 0) await this.settle()
    for (const keycode of keys.values()) this.giveMeaning(keycode, 0)
  }

  private async settle(): Promise<void> {
    await this.display.sync()
    await pause(NEW_MEANING_MS)
  }

  private giveMeaning(keycode: number, symbol: number): void {
    this.display.send('ChangeKeyboardMapping', keycode, 2, [symbol, symbol])
  }
}

/** Splits a text so that no part has more than `most` different characters that lack a key. */
function parts(characters: string[], lacksKey: (character: string) => boolean, most: number): string[][] {
  const all: string[][] = [[]]
  let lacking = new Set<string>()
  for (const character of characters) {
    if (lacksKey(character) && !lacking.has(character)) {
      if (lacking.size === most) {
        all.push([])
        lacking = new Set()
      }
      lacking.add(character)
    }
    all.at(-1)!.push(character)
  }
  return all
}
