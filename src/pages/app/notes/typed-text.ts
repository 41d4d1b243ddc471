import { mergeTexts } from '@ravvel/contract/merging'

/** What was typed, and the text that it was made from. */
export interface TypedChange {
  typed: string
  from: string
}

interface Deps {
  /** Answers the text as it is stored then, with what others wrote; null when the store refused. */
  save: (change: TypedChange) => Promise<string | null>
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
  /** The store's text that `value` was made from. */
  private from: string
  /** What the store had before: it may still come back late, and isn't news then. */
  private former: string[] = []
  private saving: Promise<void> | null = null
  /** What came from the store during a save: its answer tells whether that is news. */
  private late: string | null = null
  private timer: ReturnType<typeof setTimeout> | undefined

  constructor(
    public value: string,
    private readonly deps: Deps,
  ) {
    this.from = value
  }

  type(text: string): void {
    if (text === this.value) return
    this.set(text, true)
    this.saveSoon()
  }

  /** Goes on with what was typed in this note before, and never stored. */
  goOn({ typed, from }: TypedChange): void {
    this.type(mergeTexts(from, typed, this.value))
  }

  /** The store's text, which may be older than what was typed or even saved. */
  take(stored: string): void {
    if (this.saving) this.late = stored
    else if (stored === this.from) this.former = []
    else if (!this.former.includes(stored)) {
      this.former = []
      this.follow(this.from, stored)
    }
  }

  /** Saves at once what waits for a pause. */
  async flush(): Promise<void> {
    clearTimeout(this.timer)
    // Whoever leaves the page can't wait.
    if (this.saving) await this.saving
    if (!this.unsaved) return
    this.saving ??= this.save().finally(() => {
      this.saving = null
      const { late } = this
      this.late = null
      if (late !== null) this.take(late)
    })
    await this.saving
  }

  private async save(): Promise<void> {
    const { value: typed, from } = this
    const stored = await this.deps.save({ typed, from })
    if (stored === null) return
    this.former = [...this.former, from, typed].filter((it) => it !== stored).slice(-MOST_KNOWN)
    this.unsaved = this.value !== typed
    this.follow(typed, stored)
  }

  /** The store has a new text, where `before` stands in what was typed. */
  private follow(before: string, stored: string): void {
    this.from = stored
    this.set(this.unsaved ? mergeTexts(before, this.value, stored) : stored, this.unsaved)
    if (this.unsaved) this.saveSoon()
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
