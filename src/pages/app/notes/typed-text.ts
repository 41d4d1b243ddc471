import { appendParagraph } from '../../../shared/notes/titles'

interface Deps {
  /** Answers whether the text is stored now. */
  save: (text: string) => Promise<boolean>
  onChange: () => void
}

const SAVE_AFTER_MS = 400
const MOST_KNOWN = 8

/**
 * The text of a note while two write it: the person here, and somebody's dictation or another device there. What was
 * typed and isn't stored yet is never dropped, whatever comes from the store.
 */
export class TypedText {
  /** Something typed isn't stored. */
  unsaved = false
  /** What the store had last, and what was sent there since: none of it is news when it comes back. */
  private known: string[]
  private timer: ReturnType<typeof setTimeout> | undefined

  constructor(
    public value: string,
    private readonly deps: Deps,
  ) {
    this.known = [value]
  }

  type(text: string): void {
    if (text === this.value) return
    this.set(text, true)
    this.saveSoon()
  }

  /** The store's text, which may be older than what was typed or even saved. */
  take(stored: string): void {
    if (stored === this.known.at(-1)) this.known = [stored]
    if (this.known.includes(stored)) return
    const before = this.known
    this.known = [stored]
    if (this.unsaved) {
      this.set(merge(this.value, before, stored), true)
      this.saveSoon()
    } else this.set(stored, false)
  }

  /** Saves at once what waits for a pause. */
  async flush(): Promise<void> {
    clearTimeout(this.timer)
    if (!this.unsaved) return
    const text = this.value
    this.known = [...this.known.filter((it) => it !== text), text].slice(-MOST_KNOWN)
    if ((await this.deps.save(text)) && text === this.value) this.set(text, false)
  }

  private saveSoon(): void {
    clearTimeout(this.timer)
    this.timer = setTimeout(() => this.flush(), SAVE_AFTER_MS)
  }

  private set(value: string, unsaved: boolean): void {
    this.value = value
    this.unsaved = unsaved
    this.deps.onChange()
  }
}

/** A dictated paragraph joins what is being typed; after any other change, what was typed comes after the new text. */
function merge(typed: string, before: string[], stored: string): string {
  const start = before.findLast((it) => stored.startsWith(it.trimEnd()))
  if (start !== undefined) return appendParagraph(typed, stored.slice(start.trimEnd().length))
  const old = new Set([...before.slice(0, 1), stored].flatMap(paragraphs))
  const own = paragraphs(typed).filter((it) => !old.has(it))
  return appendParagraph(stored, own.join('\n\n'))
}

const paragraphs = (text: string) => text.split(/\n{2,}/)
