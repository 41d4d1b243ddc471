import type { Typist } from '../keys/typist'
import type { Fields } from '../lines'
import { type Clipboard, type Contents, type Selection, textContents } from './clipboard'
import type { Display } from './display'
import { activeWindow, type Window } from './windows'

/** How long a busy application may take to ask for the text that it has been told to paste. */
const READ_MS = 2000
/** Some applications read what they paste twice; the person's own copy comes back after that. */
const GIVE_BACK_MS = 800

/** Where Ctrl+V doesn't paste: the keys that do, and the selection that they paste from. */
const PASTE_KEYS: Array<{ kinds: RegExp; keys: string[]; selection: Selection }> = [
  { kinds: /^(u?xterm|urxvt|rxvt|st|st-256color)$/i, keys: ['Shift_L', 'Insert'], selection: 'PRIMARY' },
  { kinds: /^emacs$/i, keys: ['Shift_L', 'Insert'], selection: 'CLIPBOARD' },
  {
    kinds: /terminal|konsole|kitty|alacritty|terminator|tilix|ghostty|wezterm|guake|yakuake|ptyxis|kgx|foot/i,
    keys: ['Control_L', 'Shift_L', 'v'],
    selection: 'CLIPBOARD',
  },
  { kinds: /(?:)/, keys: ['Control_L', 'v'], selection: 'CLIPBOARD' },
]

export interface Insertion {
  text: string
  selectAll: boolean
  submit: boolean
  /** False when somebody else presses the paste keys. */
  post: boolean
}

/** Puts text into the application in front, and finds out whether it got there. */
export class Inserter {
  private kept: Contents | null = null
  private givingBack: NodeJS.Timeout | undefined

  constructor(
    private readonly display: Display,
    private readonly clipboard: Clipboard,
    private readonly typist: Typist,
  ) {}

  /** Leaves the text on the clipboard for the person to paste. */
  async copy(text: string): Promise<Fields> {
    clearTimeout(this.givingBack)
    this.kept = null
    await this.clipboard.offer(textContents(text))
    return { route: 'copy', read: false }
  }

  async type({ text, selectAll, submit }: Insertion): Promise<Fields> {
    const target = await activeWindow(this.display)
    if (selectAll) await this.typist.press('Control_L', 'a')
    const steps = await this.typist.type(text)
    if (submit) await this.typist.press('Return')
    return { route: 'type', read: false, steps, app: target?.app }
  }

  async paste({ text, selectAll, submit, post }: Insertion): Promise<Fields> {
    const target = await activeWindow(this.display)
    if (!target) return this.copy(text)
    const { keys, selection } = PASTE_KEYS.find(({ kinds }) => kinds.test(target.kind))!
    const contents = textContents(text)
    await this.offer(contents, selection)
    const read = this.readBy(target)
    if (selectAll) await this.typist.press('Control_L', 'a')
    if (post) await this.typist.press(...keys)
    const answer = { route: 'paste', read: await read, app: target.app }
    if (answer.read && submit) await this.typist.press('Return')
    this.giveBack(contents)
    return answer
  }

  private async offer(contents: Contents, selection: Selection): Promise<void> {
    clearTimeout(this.givingBack)
    this.kept ??= await this.clipboard.keep()
    await this.clipboard.offer(contents)
    if (selection === 'PRIMARY') await this.clipboard.offer(contents, selection)
  }

  /** Clipboard managers read everything that is copied, so only the target's own question counts. */
  private readBy(target: Window): Promise<boolean> {
    return new Promise((resolve) => {
      const finish = (read: boolean) => {
        clearTimeout(late)
        stopListening()
        resolve(read)
      }
      const late = setTimeout(() => finish(false), READ_MS)
      const stopListening = this.clipboard.onRead(({ window }) => {
        void this.display.pidOf(window).then((pid) => {
          if (pid === target.app.pid) finish(true)
        })
      })
    })
  }

  /** Returns what the person had copied, unless something else has been copied since. */
  private giveBack(contents: Contents): void {
    this.givingBack = setTimeout(() => {
      if (this.kept && this.clipboard.offers(contents)) void this.clipboard.offer(this.kept)
      this.kept = null
    }, GIVE_BACK_MS)
  }
}
