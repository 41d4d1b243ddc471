import { type Catalog, formatMessage, localeTag, type MessageNode, parse } from '@ravvel/i18n'
import { MANNERS, type Translation } from './manners'
import settled from './settled.json'

/**
 * The languages in which a key's text stays as it is: rightly the same as in English, or in a style of its own that
 * was settled for it.
 */
const SETTLED: Record<'same' | 'style', Record<string, string>> = settled

/** What stands in a translation as often as in English, whatever the language. */
const KEPT = ['…', '\n', ' · ', '  ', '→', '⌘', '⌥', '⇧', '%supportEmail%', '%webDomain%']

/** The person reads these sentences aloud, and the practice listens for the names. */
const PRACTICE_NAMES = ['Dana', 'Alex']

/** Names read the same everywhere, so a text of nothing else may equal the English one. */
const NAMES = /Ravvel|Listen|MacBook/g

/** Above this, one translation stands for texts that a person would want to tell apart. */
const MOST_MEANINGS = 3

/** Everything that is wrong with a language's texts, each with its key, for whoever mends it. */
export function faultsIn(code: Translation, texts: Catalog, english: Catalog): string[] {
  const faults = Object.entries(texts).flatMap(([key, text]) => {
    const source = english[key]
    if (source === undefined) return [`${key}: English has no such text`]
    return faultsOf(code, key, text, source).map((fault) => `${key}: ${fault}: ${text}`)
  })
  const missing = Object.keys(english).filter((key) => texts[key] === undefined)
  return [...missing.map((key) => `${key}: missing`), ...faults, ...overused(code, texts, english)]
}

function faultsOf(code: Translation, key: string, text: string, source: string): string[] {
  const { plurals = ['one', 'other'], never } = MANNERS[code]
  const nodes = readable(text)
  if (!nodes) return ['can’t be read']
  const names = namesIn(parse(source))
  if (namesIn(nodes).join() !== names.join()) return [`needs {${names.join('}, {')}}`]
  if (pluralsIn(nodes).some((branches) => branches.join() !== plurals.join()))
    return [`needs the plurals ${plurals.join(', ')}`]

  const isEnglish = text === source && !isSettled('same', code, key)
  const faults = isEnglish && /\p{L}/u.test(bare(text).replace(NAMES, '')) ? ['is English'] : []
  if (isSettled('style', code, key)) return faults
  const kept = [...KEPT, ...(key.startsWith('setup.practice.prompt.') ? PRACTICE_NAMES : [])]
  const numbers = namesIn([...nodes, ...parse(source)], (node) => node.t !== 'arg')
  const shownDifferently = [1, 2, 5].flatMap((count) => {
    const values = Object.fromEntries(names.map((it) => [it, numbers.includes(it) ? count : `⟨${it}⟩`]))
    const elements = names.filter((it) => !numbers.includes(it)).map((it) => `⟨${it}⟩`)
    const shown = formatMessage(localeTag(code), text, values)
    return differences(shown, formatMessage('en', source, values), [...kept, ...elements])
  })
  return [
    ...faults,
    ...Object.keys(never).filter((fault) => never[fault]!.test(text)),
    ...new Set(shownDifferently),
  ]
}

/** What the person would see for the same values: plural branches differ in everything but this. */
function differences(shown: string, english: string, kept: string[]): string[] {
  const times = (part: string, whole: string) => whole.split(part).length - 1
  const [end, expected] = [closing(shown), closing(english)]
  const sameEnd = end === expected || (expected === '' && ABBREVIATED.test(shown))
  return [
    ...kept
      .filter((part) => times(part, shown) !== times(part, english))
      .map(
        (part) => `has ${JSON.stringify(part)} ${times(part, shown)} times, English ${times(part, english)}`,
      ),
    ...(sameEnd ? [] : [`ends with “${end}”, English with “${expected}”`]),
    ...(shown.trim() === shown || english.trim() !== english ? [] : ['has a space at the edge']),
  ]
}

const FULL_WIDTH: Record<string, string> = { '。': '.', '！': '!', '？': '?', '：': ':' }

function closing(text: string): string {
  const last = text.at(-1) ?? ''
  const mark = FULL_WIDTH[last] ?? last
  return /[.!?:…]/.test(mark) ? mark : ''
}

/** "Min.", "godz." */
const ABBREVIATED = /(?<!\p{L})\p{L}{1,4}\.$/u

function overused(code: Translation, texts: Catalog, english: Catalog): string[] {
  const meanings = new Map<string, Set<string>>()
  for (const [key, text] of Object.entries(texts)) {
    const source = english[key]?.toLocaleLowerCase('en')
    if (source && !isSettled('same', code, key))
      meanings.set(text, (meanings.get(text) ?? new Set()).add(source))
  }
  return [...meanings]
    .filter(([, sources]) => sources.size > MOST_MEANINGS)
    .map(([text, sources]) => `“${text}” stands for “${[...sources].join('”, “')}”`)
}

const isSettled = (what: 'same' | 'style', code: Translation, key: string): boolean =>
  SETTLED[what][key]?.split(' ').includes(code) ?? false

/** A text without its placeholders. */
const bare = (text: string): string => text.replace(/\{[^{}]*\}/g, '')

function readable(text: string): readonly MessageNode[] | undefined {
  try {
    return parse(text)
  } catch {
    return undefined
  }
}

function everyNode(nodes: readonly MessageNode[]): MessageNode[] {
  return nodes.flatMap((node) => [
    node,
    ...('options' in node ? Object.values(node.options).flatMap(everyNode) : []),
  ])
}

function namesIn(nodes: readonly MessageNode[], matches = (_: MessageNode) => true): string[] {
  const names = everyNode(nodes).flatMap((node) => ('name' in node && matches(node) ? [node.name] : []))
  return [...new Set(names)].sort()
}

/** The branches of each plural, without those for one exact number. */
function pluralsIn(nodes: readonly MessageNode[]): string[][] {
  const options = everyNode(nodes).flatMap((node) =>
    'options' in node && node.t === 'plural' ? [node.options] : [],
  )
  return options.map((branches) =>
    Object.keys(branches)
      .filter((branch) => !branch.startsWith('='))
      .sort(),
  )
}
