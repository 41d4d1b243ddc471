import { literally } from '@ravvel/contract/patterns'
import { withCapitals } from './rules'
import { casual, formal } from './tones'

/** What a person may ask of a text, in the words they would use, and how it is done. */
type Change = [asked: RegExp, change: (text: string, ...words: string[]) => string]

const CHANGES: Change[] = [
  [
    /\b(?:replace|change|swap) (?:the word )?(?!(?:this|it|that|them|the (?:text|selection)|everything) )(.+?) (?:with|to|for|by) (.+)/,
    replaced,
  ],
  [/\b(?:delete|remove|drop|cut) the last sentence\b/, (text) => sentencesOf(text).slice(0, -1).join(' ')],
  [/\b(?:delete|remove|drop|cut) the first sentence\b/, (text) => sentencesOf(text).slice(1).join(' ')],
  [/\b(?:numbered|steps)\b/, (text) => listed(text, (index) => `${index + 1}. `)],
  [/\b(?:bullets?|list)\b/, (text) => listed(text, () => '• ')],
  [/\b(?:one|single) paragraph\b/, (text) => text.replace(/(?<!\s)\s*\n\s*/g, ' ')],
  [/\bparagraphs\b/, (text) => sentencesOf(text).join('\n\n')],
  [/\b(?:short|shorter|shorten|brief|briefer|concise|tighter)\b/, shortened],
  [/\b(?:formal|professional|polite|politer|serious)\b/, formal],
  [/\b(?:casual|friendly|friendlier|warm|warmer|relaxed|informal)\b/, casual],
  [/\b(?:lower ?case|no capitals)\b/, (text) => text.toLowerCase()],
  [/\b(?:upper ?case|all caps|all capitals)\b/, (text) => text.toUpperCase()],
  [
    /\b(?:no|without|remove|drop) (?:the )?(?:full stops?|periods?)\b/,
    (text) => text.replace(/\.(?=\s|$)/g, ''),
  ],
  [/\b(?:no|without|remove|drop) (?:the )?commas?\b/, (text) => text.replaceAll(',', '')],
  [
    /\b(?:no|without|remove|drop) (?:the )?exclamation (?:marks?|points?)\b/,
    (text) => text.replace(/!+/g, '.'),
  ],
  [/\b(?:fix|correct|clean|tidy|proofread)\b/, (text) => withCapitals(text.replace(/ {2,}/g, ' ').trim())],
]

/** Carries out everything that is asked and understood; null when nothing was. */
export function changed(text: string, instructions: string): string | null {
  const asked = instructions.toLowerCase().replace(/[,.!?]+$/, '')
  let result: string | null = null
  for (const [pattern, change] of CHANGES) {
    const found = pattern.exec(asked)
    if (found) result = change(result ?? text, ...found.slice(1))
  }
  return result
}

const sentencesOf = (text: string): string[] => text.split(/(?<=[.!?])\s+|\n+/).filter(Boolean)

function listed(text: string, mark: (index: number) => string): string {
  const sentences = sentencesOf(text)
  const items = sentences.length > 1 ? sentences : text.split(/,\s*(?:and )?|(?<!\s)\s+and\s+/)
  return items
    .map((item) => item.replace(/^(?:• |- |\d+\. )/, '').replace(/[.,]$/, ''))
    .map((item, index) => `${mark(index)}${withCapitals(item)}`)
    .join('\n')
}

const PADDING =
  /\b(?:just|really|very|actually|basically|quite|simply|in my opinion,?|i think(?: that)?|as you (?:may )?know,?|please note that)\s+/gi

function shortened(text: string): string {
  const plain = text.replace(PADDING, '').replace(/\bin order to\b/gi, 'to')
  return withCapitals(plain.replace(/\bat the moment\b/gi, 'now'))
}

function replaced(text: string, word = '', other = ''): string {
  const pattern = new RegExp(`(?<!\\p{L})${literally(word)}(?!\\p{L})`, 'giu')
  return text.replace(pattern, (found) => (/^\p{Lu}/u.test(found) ? withCapitals(other) : other))
}
