/*
 * Reads the text and the selection of a classic Windows edit control by sending it messages.
 * content() refuses a text that is too long, then hands over to around(), which asks for the
 * length, the text and the selection in turn. These questions go through ask(), so one that gets
 * no answer rejects the whole read.
 */
import type { Content, Field } from '../../system'
import { aside, koffi } from '../native/koffi'
import { styleOf } from './windows'

const user32 = koffi.load('user32.dll')
const SendMessageTimeoutW = user32.func(
  'intptr SendMessageTimeoutW(void *window, uint32 message, void *w, void *l, uint32 how, uint32 ms, void *result)',
)
const PostMessageW = user32.func('int PostMessageW(void *window, uint32 message, uintptr w, intptr l)')

/** A program that hangs must not hold up a dictation. */
const ANSWER_MS = 400
const UNLESS_HUNG = 2

const GET_TEXT = 0xd
const GET_LENGTH = 0xe
const GET_SELECTION = 0xb0
const SELECT = 0xb1

const MULTIPLE_LINES = 4
const PASSWORD = 0x20
const READ_ONLY = 0x800
const DISABLED = 0x0800_0000

const MOST_CHARACTERS = 100_000

/** Windows' own text field and its descendants, which answer for themselves. */
export const isEditField = (kind: string): boolean => /^(Edit|TEdit|TMemo|.*\.EDIT\..*)$/.test(kind)

/** Done before the keys that are pressed next, even by a program that hangs until then. */
export const selectAllOf = (field: bigint): void => void PostMessageW(field, SELECT, 0, -1)

export class EditField implements Field {
  readonly number: number
  readonly hasText = true
  readonly editable: boolean
  readonly secure: boolean

  constructor(private readonly window: bigint) {
    this.number = Number(window)
    const style = styleOf(window)
    this.editable = (style & (READ_ONLY | DISABLED)) === 0
    // The password bit counts only without the multiple-lines bit: style 0x20 is secure, 0x24 is
    // not.
    this.secure = (style & PASSWORD) !== 0 && (style & MULTIPLE_LINES) === 0
  }

  async content(): Promise<Content> {
    if ((await this.length()) > MOST_CHARACTERS) throw new Error('the text is too long')
    return this.around()
  }

  private length(): Promise<number> {
    return this.ask(GET_LENGTH, null, null)
  }

  /** Such a field hands out its text from the beginning only. */
  async around(): Promise<Content> {
    const length = await this.length()
    // Two bytes for each UTF-16 unit and for the closing null: 5 units need 12 bytes. The count
    // sent with GET_TEXT includes the null, here 6, but the answer leaves it out.
    const text = Buffer.alloc(2 * length + 2)
    const units = await this.ask(GET_TEXT, length + 1, text)
    const from = Buffer.alloc(4)
    const to = Buffer.alloc(4)
    await this.ask(GET_SELECTION, from, to)
    // The offsets count units of the raw text, so the cut must come before line ends are
    // shortened. A selection from 2 to 4 is bytes 4 to 8.
    const part = (start: number, end: number) =>
      text.toString('utf16le', 2 * start, 2 * end).replaceAll('\r\n', '\n')
    return {
      before: part(0, from.readUInt32LE()),
      selected: part(from.readUInt32LE(), to.readUInt32LE()),
      after: part(to.readUInt32LE(), units),
    }
  }

  async url(): Promise<undefined> {}

  async isInPage(): Promise<boolean> {
    return false
  }

  private async ask(message: number, w: unknown, l: unknown): Promise<number> {
    const result = Buffer.alloc(8)
    const answered = await aside(
      SendMessageTimeoutW,
      this.window,
      message,
      w,
      l,
      UNLESS_HUNG,
      ANSWER_MS,
      result,
    )
    // Zero means failure or timeout; the message's own answer lies in result, so the length 0 of
    // an empty field doesn't count as silence.
    if (!answered) throw new Error('the program does not answer')
    return Number(result.readBigInt64LE())
  }
}
