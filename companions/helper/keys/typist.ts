/*
 * Sends made-up key events to the X server through its XTEST extension, either as a chord or as a
 * whole text. Both ways fetch the current keymap, let go of the modifiers that are down, send
 * their strokes one after another and finish with a sync. Characters without a key are typed in
 * rounds, each of which gives unused keycodes a new symbol and clears them afterwards.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Display } from '../desktop/display'
import type { Keyboard } from './keyboard'
import { type Keymap, type Stroke, symbolFor } from './keymap'

interface FakeInput {
  KeyPress: number
  KeyRelease: number
  FakeInput(type: number, keycode: number, time: number, window: number, x: number, y: number): void
}

/** Applications need a moment to learn about keys that have been lent a new meaning. */
const NEW_MEANING_MS = 60
const PAUSE_EVERY = 20

/** Presses keys as if the person did. */
export class Typist {
  constructor(
    private readonly display: Display,
    private readonly keyboard: Keyboard,
  ) {}

  /** Presses keys together, in the order given, for example Control_L and v. */
  async press(...names: string[]): Promise<void> {
    const keymap = await this.keyboard.layout()
    await this.letGoOfModifiers(keymap)
    // Names that the keymap has no keycode for are dropped, and the rest of the chord is still
    // pressed.
    const keys = names.map((name) => keymap.keycodeOf(name)).filter((key) => key !== undefined)
    for (const key of keys) await this.send(key, true)
    // Released in reverse, so with Control_L and v the v goes up while Control_L is still down.
    for (const key of keys.reverse()) await this.send(key, false)
    await this.display.sync()
  }

  /** Types a text key by key; answers how many keys it took. Characters that no key has borrow an unused one. */
  async type(text: string): Promise<number> {
    const keymap = await this.keyboard.layout()
    await this.letGoOfModifiers(keymap)
    // Spreading splits by code point, so an emoji outside the basic plane stays one character. A
    // Windows line end becomes one newline and counts as one key.
    const characters = [...text.replaceAll('\r\n', '\n')]
    const missing = [...new Set(characters)].filter((character) => !keymap.strokeOf(character))
    const lendable = keymap.unused
    // Each round takes the longest stretch whose missing characters fit the unused keys. With two
    // such keys and a text "aβγβδ" whose Greek letters are missing, the first round types "aβγβ"
    // and the second "δ".
    for (let at = 0; at < characters.length; ) {
      const borrowed = new Map<string, Stroke>()
      const start = at
      while (at < characters.length) {
        const character = characters[at]!
        if (missing.includes(character) && !borrowed.has(character)) {
          if (borrowed.size === lendable.length) break
          borrowed.set(character, { keycode: lendable[borrowed.size]!, shift: false, altGr: false })
        }
        at++
      }
      // Reached only when no key is unused and the round begins with a missing character; without
      // the error the loop would never advance.
      if (at === start) throw new Error(`no key can type ${characters[at]}`)
      await this.lend(borrowed)
      for (const [index, character] of characters.slice(start, at).entries()) {
        await this.strike(keymap, borrowed.get(character) ?? keymap.strokeOf(character)!)
        if (index % PAUSE_EVERY === 0) await sleep(1)
      }
      // Applications look up a key's symbol when they handle its event, so clearing it at once
      // could change the last characters.
      if (borrowed.size > 0) await sleep(NEW_MEANING_MS)
      this.takeBack(borrowed)
    }
    await this.display.sync()
    return characters.length
  }

  private async strike(keymap: Keymap, { keycode, shift, altGr }: Stroke): Promise<void> {
    const modifiers = [
      shift ? keymap.keycodeOf('Shift_L') : undefined,
      altGr ? keymap.keycodeOf('ISO_Level3_Shift') : undefined,
    ].filter((key) => key !== undefined)
    for (const key of modifiers) await this.send(key, true)
    await this.send(keycode, true)
    await this.send(keycode, false)
    for (const key of modifiers) await this.send(key, false)
  }

  /** A modifier that the person still holds would turn the text into commands. */
  private async letGoOfModifiers(keymap: Keymap): Promise<void> {
    const pressed = await this.display.ask<Buffer>('QueryKeymap')
    for (const key of keymap.modifierRows.flat()) {
      // QueryKeymap answers one bit for each keycode: keycode 50 is bit 2 of byte 6. A 0 in the
      // rows is an empty slot, not a key.
      if (key && (pressed[key >> 3]! >> (key & 7)) & 1) await this.send(key, false)
    }
  }

  private async lend(borrowed: Map<string, Stroke>): Promise<void> {
    if (borrowed.size === 0) return
    for (const [character, { keycode }] of borrowed) this.giveMeaning(keycode, symbolFor(character))
    await this.display.sync()
    await sleep(NEW_MEANING_MS)
  }

  private takeBack(borrowed: Map<string, Stroke>): void {
    for (const { keycode } of borrowed.values()) this.giveMeaning(keycode, 0)
  }

  private giveMeaning(keycode: number, symbol: number): void {
    // The symbol fills both the plain and the shifted place, so Shift makes no difference to it;
    // symbol 0 leaves the key without a meaning.
    this.display.send('ChangeKeyboardMapping', keycode, 2, [symbol, symbol])
  }

  private async send(keycode: number, down: boolean): Promise<void> {
    const test = await this.display.extension<FakeInput>('xtest')
    // Announced before the event goes out, so that the keyboard object knows of the key before it
    // can arrive.
    this.keyboard.willSend(keycode, down)
    test.FakeInput(down ? test.KeyPress : test.KeyRelease, keycode, 0, this.display.root, 0, 0)
  }
}
