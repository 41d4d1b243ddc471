/*
 * Finds texts that recur across dictations and proposes them as snippets. Every dictation is
 * searched for addresses, links, a closing line and, if its length fits, the whole text; the finds
 * are gathered in a map by normalised key, with the ids of the dictations that hold them. Those
 * found in enough dictations are sorted by worth, and the first five that don't overlap get a
 * phrase to stand for them.
 */
import { WEB_DOMAIN } from '../../shared/build'
import { type MessageKey, t } from '../../shared/i18n'
import type { HistoryItem } from '../../shared/records/history'
import type { SnippetRow, SnippetSuggestion } from '../../shared/records/library'

type Kind = SnippetSuggestion['kind']

/**
 * The dots are escaped because the hosts become part of a pattern. Without http or https in front,
 * a link is recognised only on these hosts and with a slash right behind the host.
 */
const LINK_HOSTS = [
  ...['calendly.com', 'cal.com', 'zoom.us', 'meet.google.com', 'github.com', 'linear.app'],
  WEB_DOMAIN,
].map((host) => host.replaceAll('.', '\\.'))

const EMAIL_RE = /\b[A-Za-z0-9._%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,}\b/g
const URL_RE = new RegExp(`\\b(?:https?://|(?:${LINK_HOSTS.join('|')})/)[^\\s<>()]+`, 'gi')
/** The last line of a letter, and the name under it. */
const SIGNOFF_RE =
  /(?:^|\n)\s*((?:best|thanks|thank you|cheers|warm regards|kind regards|sincerely|talk soon)[^\n]{0,40}(?:\n[A-Z][a-zA-Z]+(?:\s+[A-Z][a-zA-Z]+)?)?)\s*$/i

const MIN_COUNT = 3
const MOST_SUGGESTIONS = 5
/** Among texts that were dictated equally often, the first kinds come first. */
const KINDS: Kind[] = ['link', 'email', 'signoff', 'phrase']

/** One text, however it was capitalised, spaced and ended. */
const normalizeKey = (text: string): string =>
  text
    .trim()
    .toLowerCase()
    .replace(/\s+/g, ' ')
    .replace(/[.!?]+$/, '')

interface Repeated {
  key: string
  expansion: string
  kind: Kind
  /**
   * Ids instead of a count, so an address that one dictation repeats three times counts once.
   */
  dictations: Set<string>
}

/** The texts that the person dictates again and again, each with a phrase that could stand for it. */
export function detectRepeatedSnippets(
  dictations: ReadonlyArray<Pick<HistoryItem, 'id' | 'formatted' | 'raw'>>,
  snippets: ReadonlyArray<Pick<SnippetRow, 'phrase' | 'expansion'>>,
  dismissed: ReadonlySet<string> = new Set(),
  minCount = MIN_COUNT,
): SnippetSuggestion[] {
  // Phrases and texts both count as known, in the same normalised form as the keys below.
  const known = new Set(snippets.flatMap(({ phrase, expansion }) => [phrase, expansion]).map(normalizeKey))
  const repeated = new Map<string, Repeated>()
  for (const { id, formatted, raw } of dictations) {
    for (const [kind, found] of textsIn((formatted || raw).trim())) {
      // The link pattern takes in punctuation that follows the link. A comma behind it is removed
      // here, so that the find shares its key with the plain link.
      const expansion = found
        .trim()
        .replace(/[.,;]+$/, '')
        .trim()
      const key = normalizeKey(expansion)
      // The dismissed set must hold keys in this normalised form, or a refused text is suggested
      // again.
      const isNew = key && !known.has(key) && !dismissed.has(key)
      if (!isNew || expansion.length < 6 || expansion.length > 280) continue
      // The first find fixes the wording and the kind; later ones only add their dictation.
      const text = repeated.get(key) ?? { key, expansion, kind, dictations: new Set() }
      repeated.set(key, text)
      text.dictations.add(id)
    }
  }

  const chosen: SnippetSuggestion[] = []
  const phrases = new Set(snippets.map(({ phrase }) => phrase.trim().toLowerCase()))
  const often = [...repeated.values()].filter((text) => text.dictations.size >= minCount)
  for (const text of often.sort(byWorth)) {
    const { key, expansion, kind } = text
    if (chosen.length === MOST_SUGGESTIONS) break
    // The list is sorted, so when one text contains another, the worthier of the two stays. This
    // comes before a phrase is made, so a skipped text uses up no number.
    if (chosen.some((other) => other.key.includes(key) || key.includes(other.key))) continue
    const phrase = suggestPhraseFor(expansion, kind, phrases)
    chosen.push({ key, phrase, expansion, count: text.dictations.size, kind })
  }
  return chosen
}

function textsIn(text: string): Array<[Kind, string]> {
  const found: Array<[Kind, string]> = []
  for (const address of text.match(EMAIL_RE) ?? []) found.push(['email', address])
  for (const link of text.match(URL_RE) ?? []) found.push(['link', link])
  const signoff = SIGNOFF_RE.exec(text)?.[1]?.trim() ?? ''
  // 'Thanks!' has seven characters and is dropped here; with a name under it, it would be long
  // enough.
  if (signoff.length >= 8) found.push(['signoff', signoff])
  const isPhrase = text.length >= 14 && text.length <= 240 && text.split(/\s+/).length >= 3
  if (isPhrase) found.push(['phrase', text])
  return found
}

/**
 * Each difference decides only when those before it are zero: more dictations first, then the
 * order of KINDS, then the shorter text.
 */
const byWorth = (a: Repeated, b: Repeated): number =>
  b.dictations.size - a.dictations.size ||
  KINDS.indexOf(a.kind) - KINDS.indexOf(b.kind) ||
  a.expansion.length - b.expansion.length

/** Answers a phrase that isn't in use yet, and takes it into use. */
function suggestPhraseFor(expansion: string, kind: Kind, inUse: Set<string>): string {
  const base = phraseFor(expansion, kind)
  const numbered = [2, 3, 4, 5, 6, 7, 8, 9].map((number) => `${base} ${number}`)
  const free = [base, ...numbered].find((phrase) => !inUse.has(phrase.toLowerCase()))
  if (free) inUse.add(free.toLowerCase())
  return free ?? base
}

/**
 * The first match wins. The word boundary keeps hosts whose name merely ends in the same letters
 * as cal.com from matching.
 */
const LINK_PHRASES: Array<[RegExp, MessageKey]> = [
  [/calendly\.com|\bcal\.com/i, 'library.snippets.suggest.calendar'],
  [/zoom\.us|meet\.google\.com/i, 'library.snippets.suggest.meetingLink'],
  [/github\.com/i, 'library.snippets.suggest.githubLink'],
]
/**
 * Marks belong to words: Hindi vowel signs are marks, and without them a word like 'मेरा' would
 * break apart. An apostrophe counts only with a letter behind it, so 'don't' stays one word.
 */
const WORD = /[\p{L}\p{M}\p{N}]+(?:['’][\p{L}\p{M}]+)*/gu

function phraseFor(expansion: string, kind: Kind): string {
  if (kind === 'email') return t('library.snippets.suggest.email')
  if (kind === 'signoff') return t('library.snippets.suggest.signOff')
  if (kind === 'link') {
    return t(LINK_PHRASES.find(([host]) => host.test(expansion))?.[1] ?? 'library.snippets.suggest.link')
  }
  // 'I don't know, sorry!' gives 'i don't know'; a text without letters or digits gets the general
  // phrase.
  const words = expansion.match(WORD) ?? []
  return words.slice(0, 3).join(' ').toLowerCase() || t('library.snippets.suggest.quickPhrase')
}
