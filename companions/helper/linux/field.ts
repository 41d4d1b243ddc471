import type { Content, Field } from '../system'
import { type AccessibilityBus, type Reference, ROLES, TEXT } from './accessibility-bus'

/** Part of a field's text, by character. `from` and `to` enclose the selection, or are both the cursor's place. */
interface Piece {
  characters: string[]
  from: number
  to: number
}

/** Stands in a text for an object with a text of its own, such as a paragraph or a link. */
const EMBEDDED = '\uFFFC'

const MOST_CHARACTERS = 100_000
const MOST_PIECES = 200
/** So much of a long text is near the cursor. */
const NEAR = 100

/** What has the keyboard focus, as its application describes it on the accessibility bus. */
export class DescribedField implements Field {
  constructor(
    private readonly bus: AccessibilityBus,
    private readonly object: Reference,
    readonly number: number,
    readonly editable: boolean,
    readonly hasText: boolean,
    readonly secure: boolean,
  ) {}

  private length(): Promise<number> {
    return this.bus.property(this.object, TEXT, 'CharacterCount')
  }

  async content(): Promise<Content> {
    const length = await this.length()
    if (length > MOST_CHARACTERS) throw new Error('the text is too long')
    const { characters, from, to } = await this.read(this.object, true, length)
    const part = (start: number, end?: number) => characters.slice(start, end).join('')
    if (from < 0) return { before: part(0), selected: '', after: '' }
    return { before: part(0, from), selected: part(from, to), after: part(to) }
  }

  async around(): Promise<Content> {
    const length = await this.length()
    if (length <= MOST_CHARACTERS) return this.content()
    const { from, to } = await this.rangeOf(this.object)
    if (from < 0) throw new Error('the cursor is nowhere')
    const part = (start: number, end: number) =>
      this.bus.ask<string>(this.object, TEXT, 'GetText', Math.max(0, start), Math.min(end, length))
    const [before, selected, after] = await Promise.all([
      part(from - NEAR, from),
      part(from, to),
      part(to, to + NEAR),
    ])
    return { before, selected, after }
  }

  async url(): Promise<string | undefined> {
    const page = await this.page()
    const url =
      page && (await this.bus.ask<string>(page, 'org.a11y.atspi.Document', 'GetAttributeValue', 'DocURL'))
    return url || undefined
  }

  async isInPage(): Promise<boolean> {
    return (await this.page()) !== null
  }

  private async page(): Promise<Reference | null> {
    let object: Reference | null = this.object
    for (let depth = 0; object && depth < 40; depth++) {
      if ((await this.bus.roleOf(object)) === ROLES.webPage) return object
      object = await this.bus.parentOf(object)
    }
    return null
  }

  /** Rich text consists of objects inside each other; only those around the cursor know where it is. */
  private async read(object: Reference, hasCursor: boolean, length = -1): Promise<Piece> {
    const [text, range] = await Promise.all([
      this.bus.ask<string>(object, TEXT, 'GetText', 0, length),
      hasCursor ? this.rangeOf(object) : { from: -1, to: -1, cursor: -1 },
    ])
    const own = [...text]
    if (!text.includes(EMBEDDED)) return { characters: own, ...range }

    const objects = await this.embeddedIn(object)
    const last = Math.max(range.from, range.to - 1)
    const inner = await Promise.all(
      own.map((character, at) => {
        const embedded = character === EMBEDDED ? objects.shift() : undefined
        // Pictures and the like have no text.
        return embedded && this.read(embedded, at === range.from || at === last).catch(() => undefined)
      }),
    )
    const characters: string[] = []
    const starts = own.map((character, at) => {
      if (character === EMBEDDED && own[at - 1] === EMBEDDED) characters.push('\n')
      const start = characters.length
      if (character !== EMBEDDED) characters.push(character)
      else characters.push(...(inner[at]?.characters ?? []))
      return start
    })
    const place = (at: number, within = -1) =>
      at < 0 ? -1 : (starts[at] ?? characters.length) + Math.max(0, within)
    const from = place(range.from, inner[range.from]?.from)
    if (range.from === range.to) return { characters, from, to: from }
    // Where the end of a paragraph is selected, too, the cursor stands before the next one.
    const end = range.cursor === range.to ? -1 : (inner[last]?.to ?? -1)
    return { characters, from, to: end < 0 ? place(range.to) : place(last, end) }
  }

  private async rangeOf(object: Reference): Promise<{ from: number; to: number; cursor: number }> {
    const [cursor, selections] = await Promise.all([
      this.bus.property<number>(object, TEXT, 'CaretOffset'),
      this.bus.ask<number>(object, TEXT, 'GetNSelections'),
    ])
    if (selections === 0) return { from: cursor, to: cursor, cursor }
    const [from, to] = await this.bus.ask<[number, number]>(object, TEXT, 'GetSelection', 0)
    return { from, to, cursor }
  }

  private async embeddedIn(object: Reference): Promise<Reference[]> {
    const children = await this.bus.childrenOf(object)
    if (children.length > MOST_PIECES) throw new Error('the text has too many parts')
    const roles = await Promise.all(children.map((child) => this.bus.roleOf(child)))
    return children.filter((_, index) => roles[index] !== ROLES.staticText)
  }
}
