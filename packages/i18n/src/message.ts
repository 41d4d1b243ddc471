/**
 * The syntax of interface texts: a small subset of ICU messages. A text is parsed when it is first shown,
 * and its nodes serve every later call, in any language.
 */

import { timeZoneOffsets } from './time-zone'

export type MessageValue = string | number | Date
export type MessageValues = Readonly<Record<string, unknown>>

interface TextNode {
  t: 'text'
  v: string
}

/** `#`: the number of the plural around it. */
interface PoundNode {
  t: 'pound'
}

interface ArgNode {
  t: 'arg'
  name: string
}

interface FormattedNode {
  t: 'number' | 'date' | 'time'
  name: string
  /**
   * Left out when the text names no style, so that the default of the Formats method applies.
   */
  style?: string
}

interface PluralNode {
  t: 'plural' | 'selectordinal'
  name: string
  /**
   * Subtracted from the value before its plural category is chosen and before "#" shows it.
   */
  offset: number
  options: Options
}

interface SelectNode {
  t: 'select'
  name: string
  options: Options
}

export type MessageNode = TextNode | PoundNode | ArgNode | FormattedNode | PluralNode | SelectNode
/**
 * Keys are plural categories, exact numbers such as "=0", or the values of a select. The parser
 * makes sure that "other" is among them.
 */
type Options = Readonly<Record<string, readonly MessageNode[]>>

export class MessageSyntaxError extends Error {
  override readonly name = 'MessageSyntaxError'
}

export function parse(source: string): readonly MessageNode[] {
  return new Parser(source).message()
}

/**
 * Runs to the next apostrophe that isn't doubled or, without one, to the end of the text: "'{open"
 * shows "{open". The y flag pins a match to the parser's position.
 */
const QUOTED = /'((?:[^']|'')*)(?:'|$)/y
const WORD = /\s*([^\s,{}]*)/y
const SPACE = /\s*/y

class Parser {
  /**
   * Index of the next unread character. The reading methods share it, so each must leave it where
   * its caller expects.
   */
  private at = 0

  constructor(private readonly source: string) {}

  message(): MessageNode[] {
    return this.body({ inPlural: false, inOption: false })
  }

  /**
   * Reads up to the end of the source or, in an option, up to the closing brace, which stays
   * unread for choice to step over. Nested arguments come back here through argument and choice.
   */
  private body(where: { inPlural: boolean; inOption: boolean }): MessageNode[] {
    const nodes: MessageNode[] = []
    let text = ''
    // Must run before another node is pushed, or the text in front of that node would land behind
    // it. Empty text makes no node.
    const endText = () => {
      if (text) nodes.push({ t: 'text', v: text })
      text = ''
    }
    while (this.at < this.source.length) {
      const char = this.source[this.at]!
      if (char === "'") {
        text += this.apostrophe(where.inPlural)
      } else if (char === '{') {
        endText()
        this.at += 1
        nodes.push(this.argument())
      } else if (char === '}') {
        if (!where.inOption) throw this.error(`Unexpected "}" at ${this.at}`)
        endText()
        return nodes
      } else if (char === '#' && where.inPlural) {
        endText()
        nodes.push({ t: 'pound' })
        this.at += 1
      } else {
        text += char
        this.at += 1
      }
    }
    if (where.inOption) throw this.error('Missing "}"')
    endText()
    return nodes
  }

  /** An apostrophe quotes only in front of a character that would otherwise mean something: don't is just text. */
  private apostrophe(inPlural: boolean): string {
    const next = this.source[this.at + 1]
    if (next === "'") {
      this.at += 2
      return "'"
    }
    if (next === '{' || next === '}' || (next === '#' && inPlural)) {
      // Takes the whole quoted run at once, so body never sees its braces as syntax: "'{a''b}'"
      // gives "{a'b}".
      return this.match(QUOTED).replaceAll("''", "'")
    }
    this.at += 1
    return "'"
  }

  /**
   * Starts just behind the opening brace and returns just behind the closing one.
   */
  private argument(): MessageNode {
    this.match(SPACE)
    const start = this.at
    const name = this.match(WORD)
    if (!name) throw this.error(`Empty argument at ${start}`)
    if (this.skip('}')) return { t: 'arg', name }
    if (!this.skip(',')) throw this.error(`Expected "," after {${name}`)

    const type = this.match(WORD)
    switch (type) {
      case 'number':
      case 'date':
      case 'time': {
        const style = this.skip(',') ? this.style() : ''
        // The style method stops in front of a brace, so this fails only where no comma came
        // first, as in "{n, number integer}".
        if (!this.skip('}')) throw this.error('Expected "}"')
        return style ? { t: type, name, style } : { t: type, name }
      }
      case 'plural':
      case 'selectordinal':
        return { t: type, name, ...this.choice(type) }
      case 'select':
        return { t: type, name, options: this.choice(type).options }
      default:
        throw this.error(`Unknown argument type "${type}"`)
    }
  }

  private style(): string {
    const end = this.source.indexOf('}', this.at)
    if (end < 0) throw this.error('Missing "}"')
    const style = this.source.slice(this.at, end).trim()
    this.at = end
    return style
  }

  private choice(type: 'plural' | 'selectordinal' | 'select'): { offset: number; options: Options } {
    if (!this.skip(',')) throw this.error(`Expected "," after ${type}`)
    // Without a prototype, so that an option may be called "constructor" and a missing one stays missing.
    const options: Record<string, MessageNode[]> = Object.create(null)
    let offset = 0
    // At the end of the source there is no brace and the key is empty, so an unclosed argument
    // ends in an error and not in an endless loop.
    while (!this.skip('}')) {
      const key = this.match(WORD)
      if (!key) throw this.error('Expected an option key')
      if (key.startsWith('offset:')) {
        // "offset:1" is read as one word, so the number directly follows the colon. Anything that
        // isn't a number counts as 0.
        offset = Number(key.slice('offset:'.length)) || 0
        continue
      }
      if (!this.skip('{')) throw this.error(`Expected "{" after ${key}`)
      // A select clears inPlural even inside a plural, so "#" is plain text in its options. Of two
      // options with the same key, the later one stays.
      options[key] = this.body({ inPlural: type !== 'select', inOption: true })
      this.at += 1
    }
    // Rendering falls back on "other" without checking for it. An empty "other {}" passes, because
    // an empty array is truthy.
    if (!options.other) throw this.error(`${type} needs an "other" option`)
    return { offset, options }
  }

  /** Steps over spaces and then `char`, if it stands there. */
  private skip(char: string): boolean {
    this.match(SPACE)
    if (this.source[this.at] !== char) return false
    this.at += 1
    return true
  }

  /**
   * The patterns are shared and remember lastIndex, so it is set before each use. Where they are
   * called they match at least an empty string, so exec doesn't return null. SPACE has no group
   * and yields "".
   */
  private match(pattern: RegExp): string {
    pattern.lastIndex = this.at
    const found = pattern.exec(this.source)!
    this.at = pattern.lastIndex
    return found[1] ?? ''
  }

  private error(what: string): MessageSyntaxError {
    return new MessageSyntaxError(`${what} in: ${this.source}`)
  }
}

/**
 * Gains an entry for each distinct text and is never emptied, so changing parts belong in the
 * values, not in the source. A text that fails to parse isn't stored and throws again on the next
 * call.
 */
const parsed = new Map<string, readonly MessageNode[]>()

export function compiled(source: string): readonly MessageNode[] {
  let nodes = parsed.get(source)
  if (!nodes) {
    nodes = parse(source)
    parsed.set(source, nodes)
  }
  return nodes
}

export function formatMessage(locale: string, source: string, values: MessageValues = {}): string {
  return render(compiled(source), locale, values)
}

/**
 * For nodes that are already parsed. When they are the body of a plural option, count is the
 * number that their "#" shows; without it they show 0.
 */
export function render(
  nodes: readonly MessageNode[],
  locale: string,
  values: MessageValues,
  count?: number,
): string {
  return renderWith(formatsOf(locale), nodes, values, count)
}

function renderWith(
  formats: Formats,
  nodes: readonly MessageNode[],
  values: MessageValues,
  count: number | undefined,
): string {
  let text = ''
  for (const node of nodes) {
    switch (node.t) {
      case 'text':
        text += node.v
        break
      case 'pound':
        text += formats.decimal(count ?? 0)
        break
      case 'arg':
        // A missing or null value leaves the placeholder visible, as "{x}", whereas number and
        // plural arguments take it as 0.
        text += plainText(formats, own(values, node.name)) ?? `{${node.name}}`
        break
      case 'number':
        text += formats.decimal(Number(own(values, node.name) ?? 0), node.style)
        break
      case 'date':
      case 'time':
        // The node's type doubles as the name of the Formats method, here and for plurals below,
        // so the two must be renamed together.
        text += formats[node.t](pointInTime(own(values, node.name)), node.style)
        break
      case 'select': {
        const option = String(own(values, node.name) ?? 'other')
        // No count is passed on, because the parser makes no pound nodes directly inside a select.
        text += renderWith(formats, node.options[option] ?? node.options.other!, values, undefined)
        break
      }
      default: {
        const value = Number(own(values, node.name) ?? 0)
        // Exact keys are tried with the value, categories with the value less the offset. For
        // offset 1 and a value of 2, "=2" comes first, then the category of 1, then "other"; "#"
        // shows 1.
        const counted = value - node.offset
        const body =
          node.options[`=${value}`] ?? node.options[formats[node.t](counted)] ?? node.options.other!
        text += renderWith(formats, body, values, counted)
      }
    }
  }
  return text
}

/**
 * Ignores inherited properties, so "{constructor}" counts as missing instead of showing a function
 * of Object.
 */
function own(values: MessageValues, name: string): unknown {
  return Object.hasOwn(values, name) ? values[name] : undefined
}

function plainText(formats: Formats, value: unknown): string | undefined {
  if (typeof value === 'string') return value
  if (typeof value === 'number') return formats.decimal(value)
  if (value instanceof Date) return formats.date(value)
  return value === undefined || value === null ? undefined : String(value)
}

/**
 * Numbers are milliseconds since 1970, and a missing value is 0, the start of 1970. Date strings
 * aren't parsed: they become an invalid date, on which Intl throws a RangeError, so callers pass a
 * Date or a number.
 */
function pointInTime(value: unknown): Date {
  return value instanceof Date ? value : new Date(Number(value ?? 0))
}

/**
 * A style that isn't listed gives no options and thus plain formatting. Percent multiplies by 100:
 * 0.25 shows as 25.
 */
const NUMBER_STYLES: Record<string, Intl.NumberFormatOptions> = {
  integer: { maximumFractionDigits: 0 },
  percent: { style: 'percent' },
}

const DATE_STYLES: Record<string, Intl.DateTimeFormatOptions> = {
  short: { dateStyle: 'short' },
  medium: { dateStyle: 'medium' },
  long: { dateStyle: 'long' },
  full: { dateStyle: 'full' },
}

/**
 * Other names, "long" and "full" among them, fall back to "short".
 */
const TIME_STYLES: Record<string, Intl.DateTimeFormatOptions> = {
  short: { timeStyle: 'short' },
  medium: { timeStyle: 'medium' },
}

/** One language's formatters. Making one costs more than a thousand uses, so each is made once, when first needed. */
class Formats {
  private readonly made = new Map<string, unknown>()

  constructor(private readonly locale: string) {}

  /** Small whole numbers look alike in every interface language. They need no formatter, whose first costs 20 ms. */
  decimal(value: number, style = ''): string {
    // From 1000 on, grouping differs by language, and fractions and negative numbers need Intl as
    // well.
    if (!style && Number.isInteger(value) && value >= 0 && value < 1000) return String(value)
    const format = this.once(
      `number ${style}`,
      () => new Intl.NumberFormat(this.locale, NUMBER_STYLES[style]),
    )
    return format.format(value)
  }

  date(value: Date, style = 'medium'): string {
    const options = DATE_STYLES[style] ?? DATE_STYLES.medium
    return this.inZone(`date ${style}`, options).format(value)
  }

  time(value: Date, style = 'short'): string {
    const options = TIME_STYLES[style] ?? TIME_STYLES.short
    return this.inZone(`time ${style}`, options).format(value)
  }

  plural(value: number): string {
    return this.once('plural', () => new Intl.PluralRules(this.locale)).select(value)
  }

  selectordinal(value: number): string {
    const rules = this.once('ordinal', () => new Intl.PluralRules(this.locale, { type: 'ordinal' }))
    return rules.select(value)
  }

  /**
   * Intl.DateTimeFormat keeps the time zone in which it was made. With the offsets in the key, a
   * change in them leads to a new formatter instead of one for the old zone.
   */
  private inZone(name: string, options?: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
    return this.once(`${name} ${timeZoneOffsets()}`, () => new Intl.DateTimeFormat(this.locale, options))
  }

  /**
   * The name must cover everything in which make can differ, and stand for one kind of formatter,
   * because the cast isn't checked.
   */
  private once<T>(name: string, make: () => T): T {
    let format = this.made.get(name) as T | undefined
    if (!format) {
      format = make()
      this.made.set(name, format)
    }
    return format
  }
}

const formats = new Map<string, Formats>()

/**
 * Doesn't check the locale: a malformed tag throws a RangeError only once an Intl formatter is
 * first made for it.
 */
function formatsOf(locale: string): Formats {
  let found = formats.get(locale)
  if (!found) {
    found = new Formats(locale)
    formats.set(locale, found)
  }
  return found
}
