import type { Hands, Window } from '../../system'
import { letGo, type Move, NOTHING, press, sendKeys, tap, typeUnit } from '../keys/input'
import type { WindowsKeys } from '../keys/keys'
import { koffi } from '../native/koffi'
import { isEditField, selectAllOf } from './edit-field'
import { classOf, frontWindowId, keyboardOf } from './windows'

const user32 = koffi.load('user32.dll')
const GetAsyncKeyState = user32.func('int16 GetAsyncKeyState(int key)')

const KEYS = { return: 0x0d, tab: 0x09, insert: 0x2d, control: 0xa2, shift: 0xa0, a: 0x41, v: 0x56 }

const MODIFIERS = [0xa0, 0xa1, 0xa2, 0xa3, 0xa4, 0xa5, 0x5b, 0x5c]

/** Windows takes so many keys at once; more fill the queue of a program that is slow to read them. */
const MOST_AT_ONCE = 64

/** Presses keys as if the person did. */
export class WindowsHands implements Hands {
  constructor(private readonly keys: WindowsKeys) {}

  async paste(into: Window): Promise<boolean> {
    // Terminals keep Ctrl+V for the programs in them.
    if (into.isTerminal) this.chord(KEYS.shift, KEYS.insert)
    else this.chord(KEYS.control, KEYS.v)
    return true
  }

  async copy(): Promise<void> {
    this.chord(KEYS.control, KEYS.insert)
  }

  async selectAll(): Promise<void> {
    const { focus } = keyboardOf({ id: frontWindowId() })
    // The fields of plain dialogs don't know the keys.
    if (isEditField(classOf(focus))) selectAllOf(focus)
    else this.chord(KEYS.control, KEYS.a)
  }

  async pressReturn(): Promise<void> {
    this.strike(...tap(KEYS.return))
  }

  async type(text: string): Promise<number> {
    const characters = [...text.replaceAll('\r\n', '\n')]
    const moves = characters.flatMap((character) => {
      if (character === '\n') return tap(KEYS.return)
      if (character === '\t') return tap(KEYS.tab)
      return Array.from({ length: character.length }, (_, at) => typeUnit(character.charCodeAt(at))).flat()
    })
    sendKeys(letGoOf(heldModifiers()))
    for (let at = 0; at < moves.length; at += MOST_AT_ONCE) sendKeys(moves.slice(at, at + MOST_AT_ONCE))
    return characters.length
  }

  private chord(modifier: number, key: number): void {
    this.strike(press(modifier), ...tap(key), letGo(modifier))
  }

  /** Moves keys without the modifiers that the person holds, who still means them for the key that comes next. */
  private strike(...moves: Move[]): void {
    const held = heldModifiers()
    const again = this.keys.stillHeld(held)
    const goOn = again.length > 0 ? [...again.map(press), ...tap(NOTHING)] : []
    sendKeys([...letGoOf(held), ...moves, ...goOn])
  }
}

const heldModifiers = () => MODIFIERS.filter((key) => GetAsyncKeyState(key) < 0)

/** Alt and Win open menus when nothing was pressed with them. */
const letGoOf = (held: number[]): Move[] => (held.length > 0 ? [...tap(NOTHING), ...held.map(letGo)] : [])
