import { goesOn, withoutLastStops } from '@ravvel/contract/abbreviations'
import { kindForApp } from '@ravvel/contract/applications'
import type { Style } from '@ravvel/contract/dictation'
import { withDigits } from '@ravvel/contract/numbers'
import { literally } from '@ravvel/contract/patterns'
import type { SnippetRow, StyleFormatting, StyleOptions, StyleRow } from '../../shared/records/library'
import type { Library } from '../dictation/deps'
import type { TargetApp } from '../service/dictation'
import { setKey } from './stored-sets'

type Snippet = Pick<SnippetRow, 'phrase' | 'expansion' | 'visibility'>

export interface PersonalLibrary {
  words: string[]
  styles: StyleRow[]
  snippets: Snippet[]
  /** The phrases, in small letters, that we had proposed ourselves. */
  proposed: ReadonlySet<string>
  styleFormatting: StyleFormatting
}

/** What one dictation takes from the person's library. */
export function forDictation(library: PersonalLibrary, app: TargetApp | null): Library {
  const { words, styles, snippets, proposed, styleFormatting } = library
  const own = styleForApp(app, styles)
  const style = own?.style ?? null
  return {
    words,
    style,
    finish(text, ownStyle) {
      const styled = ownStyle ? text : applyPicked(text, own?.picked ?? {}, styleFormatting, style)
      // Last: a saved text stays as its person wrote it.
      return expandSnippets(styled, snippets, proposed)
    },
    endsSaved: (text) => snippets.some(({ expansion }) => expansion && text.endsWith(expansion)),
  }
}

/** The style that the person saved for this kind of application; without one, the service picks. */
function styleForApp(
  app: TargetApp | null,
  styles: readonly StyleRow[],
): { style: Style; picked: StyleOptions } | null {
  const kind = kindForApp(app)
  const saved = styles.find((style) => style.kind === kind && style.set)
  return saved ? { style: { kind, tone: saved.tone }, picked: saved.picked } : null
}

/** How a phrase is spoken: without case, punctuation and hyphens. */
const spoken = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[\s.,!?;:…。，、！？；："“”'‘’-]+/g, ' ')
    .trim()

/** Puts the expansion wherever a snippet's phrase was said. The longest phrase counts, then the person's own. */
export function expandSnippets(
  text: string,
  snippets: readonly Snippet[],
  proposed: ReadonlySet<string> = new Set(),
): string {
  const said = spoken(text)
  const isSaid = (phrase: string) => phrase !== '' && said.includes(phrase)
  const isShared = ({ visibility }: Snippet) => (visibility === 'shared' ? 1 : 0)
  const ordered = snippets
    // What is said in words is mostly written in digits: "clause twelve".
    .flatMap((it) => [it, { ...it, phrase: withDigits(it.phrase) }])
    .filter(({ phrase, expansion }) => expansion && isSaid(spoken(phrase)))
    .sort((a, b) => b.phrase.length - a.phrase.length || isShared(a) - isShared(b))
  if (ordered.length === 0) return text

  const whole = ordered.find(({ phrase }) => spoken(phrase) === said)
  if (whole) return whole.expansion

  const within = ordered.filter((it) => !proposed.has(setKey(it.phrase)) || !beginsItself(it))
  if (within.length === 0) return text
  // Each phrase is a group of the pattern, which tells afterwards which of them was found.
  const phrases = within.map(({ phrase }) => `(${phrasePattern(phrase)})`).join('|')
  const pattern = new RegExp(
    `(?<![\\p{L}\\p{N}]\\p{M}*)(?:${phrases})(?![\\p{L}\\p{N}\\p{M}])(\\.(?![\\p{L}\\p{N}.])|。)?(?:,(?=\\s*$))?`,
    'giu',
  )
  return text.replace(pattern, (match, ...groups) => {
    const { phrase, expansion } = within[groups.findIndex((group) => group !== undefined)]!
    const [stop = '', at] = groups.slice(within.length) as [string | undefined, number]
    const saved = spoken(expansion)
    // "Kind regards, Anna" has all of the letter's end that "kind regards" stands for.
    if (saved !== spoken(phrase) && `${spoken(text.slice(at))} `.startsWith(`${saved} `)) return match
    const isLetterEnd = expansion.includes('\n') && at + match.length === text.trimEnd().length
    return isLetterEnd || /[.?!…。？！]$/.test(expansion) ? expansion : expansion + stop
  })
}

/** "Can you send" for "Can you send me the report?": within a sentence, its person is just saying that one, or another. */
const beginsItself = ({ phrase, expansion }: Snippet): boolean => {
  const [words, all] = [phrase, expansion].map((it) => it.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? [])
  return words!.every((word, at) => word === all![at])
}

/** Spaces and hyphens stand for each other, and so do apostrophes: "follow-up note" is also "follow up note". */
const phrasePattern = (phrase: string): string =>
  phrase
    .split(/[\s-]+/)
    .filter(Boolean)
    .map((word) => literally(word).replace(/['’]/g, "['’]"))
    .join('[\\s-]+')

/** Applies what the service leaves to us: the options of the style, and the formatting of every text. */
export function applyPicked(
  text: string,
  picked: StyleOptions,
  formatting?: StyleFormatting,
  style?: Style | null,
): string {
  const isCasual = style?.tone === 'casual'
  const endsLight =
    picked.punctuation === 'light' ||
    formatting?.finalPeriod === false ||
    (isCasual && picked.punctuation !== 'full')

  let result = text
  if (picked.emoji === 'leftOut') result = withoutEmoji(result)
  if (picked.capitals === 'off') result = startSmall(result)
  if (picked.capitals === 'on') result = startLarge(result)
  if (endsLight) result = withoutLastStops(result)
  if (formatting?.lists === 'numbers') result = numberLists(result)
  return result
}

const BLANKS = '[^\\S\\r\\n]*'
/** Only what is shown as an emoji: "™" and "☎" are text unless a selector or a skin tone follows them. */
const EMOJI =
  '(?:\\p{Emoji_Presentation}(?!\\uFE0E)|\\p{Extended_Pictographic}(?=\\uFE0F|\\p{Emoji_Modifier}))' +
  '(?:\\uFE0F|\\p{Emoji_Modifier}|\\u200D\\p{Extended_Pictographic}|[\\u{E0020}-\\u{E007F}])*'
const EMOJIS = new RegExp(`(${BLANKS})(?:${EMOJI}(${BLANKS}))+`, 'gu')

/** Takes the emoji out and closes the gaps that they leave; all other blanks stay. */
function withoutEmoji(text: string): string {
  let removed = false
  const result = text.replace(EMOJIS, (match, before: string, after: string, at: number) => {
    removed = true
    const next = text[at + match.length] ?? '\n'
    if (/[\r\n]/.test(next)) return ''
    if (/[\r\n]/.test(text[at - 1] ?? '\n')) return before
    const gap = /[.,!?;:。，！？]/.test(next) ? after : after || before
    return gap.slice(-1)
  })
  // A text of nothing but emoji was meant to be one.
  return removed ? result.trim() || text : text
}

/** Where a sentence begins: the start of a text, a line or a list's point, and after the end of another sentence. */
const START = '(?<=(?:(?:^|\\n)\\s*(?:• |- \\[ \\] |\\d+\\. )?|[.!?]\\s+)[¿¡]?)'
const CAPITAL = new RegExp(`${START}(?!I[\\s'’])\\p{Lu}(?=['’]?\\p{Ll}|\\s)`, 'gu')
/** "iPhone" begins small everywhere. */
const SMALL = new RegExp(`${START}\\p{Ll}(?!\\p{Ll}*\\p{Lu})`, 'gu')

/** Abbreviations such as "OK" and the word "I" keep their capitals. */
const startSmall = (text: string): string => begun(text, CAPITAL, (letter) => letter.toLowerCase())
const startLarge = (text: string): string => begun(text, SMALL, (letter) => letter.toUpperCase())

/** Changes the first letter of each sentence, but none after "Dr." or "5 p.m." */
const begun = (text: string, first: RegExp, change: (letter: string) => string): string =>
  text.replace(first, (letter, at: number) => {
    const before = text.slice(Math.max(0, at - 16), at).replace(/ +$/, '')
    return goesOn(before, text.slice(at, at + 16)) ? letter : change(letter)
  })

/** Numbers the points of each list. */
function numberLists(text: string): string {
  let number = 0
  return text
    .split('\n')
    .map((line) => {
      number = line.startsWith('• ') ? number + 1 : 0
      return number > 0 ? `${number}. ${line.slice(2)}` : line
    })
    .join('\n')
}
