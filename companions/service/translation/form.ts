import { literally } from '@ravvel/contract/patterns'
import { sentencesOf } from '../speaking/sentences'
import { codeOf } from '../speech/model'
import { bodyOf, rewritten } from '../text/layout'
import { greetedIn, isFarewell, isGreeting } from '../text/letter'

/** Says a sentence in the other language. */
type Say = (sentence: string) => Promise<string>

interface Wanted {
  /** The language that the text becomes. */
  to: string
  /** The person's own words, which stay as they are. */
  words: string[]
}

/** "• ", "- [ ] ", "3. " */
const POINT = /^\s*(?:[•*-] (?:\[[ xX]\] )?|\d{1,2}[.)] )?/

/**
 * Translates a text sentence by sentence, so that its lines, its lists, whom it greets and who signs it stay. Fails when
 * a number or one of the person's words is lost: half a translation helps nobody.
 */
export async function inForm(text: string, wanted: Wanted, say: Say): Promise<string> {
  const signedFrom = bodyOf(text).at(-1)?.end ?? 0
  const written: string[] = []
  let start = 0
  for (const line of text.split('\n')) {
    if (start === 0 && text[line.length + 1] === '\n' && isGreeting(line))
      written.push(await greeting(line, wanted, say))
    else if (start > signedFrom && !isFarewell(line)) written.push(line)
    else written.push(await sentences(line, wanted, say))
    start += line.length + 1
  }
  return written.join('\n')
}

async function sentences(line: string, wanted: Wanted, say: Say): Promise<string> {
  const [mark] = POINT.exec(line)!
  const text = line.slice(mark.length)
  const spans = sentencesOf(text)
  const said: string[] = []
  for (const { start, end } of spans) said.push(await faithful(text.slice(start, end), wanted.words, say))
  // Chinese and Japanese set no blanks between sentences.
  const missing = /[。？！]/.test(text) ? ' ' : ''
  const between = (gap: string) => (/^(?:ja|zh)/.test(wanted.to) ? gap.trim() : gap || missing)
  return mark + rewritten(text, spans, (_, at) => said[at]!, between)
}

/** For a greeting whose name a model left out, or wrote as it sounds. */
const GREETINGS: Record<string, (name: string) => string> = {
  en: (name) => `Hello ${name},`,
  de: (name) => `Hallo ${name},`,
  fr: (name) => `Bonjour ${name},`,
  es: (name) => `Hola ${name},`,
  pt: (name) => `Olá ${name},`,
  it: (name) => `Ciao ${name},`,
  nl: (name) => `Hallo ${name},`,
  pl: (name) => `Cześć ${name},`,
  ja: (name) => `${name}さん、`,
  ko: (name) => `${name} 님,`,
  zh: (name) => `${name}你好，`,
}

async function greeting(line: string, { to, words }: Wanted, say: Say): Promise<string> {
  const names = greetedIn(line).match(/\p{Lu}[\p{L}’'-]+(?![\p{L}’'.-]| \p{Lu})/gu)
  if (!names) return faithful(line, words, say)
  const said = await say(line)
  if (names.every((name) => said.includes(name))) return said
  return GREETINGS[codeOf(to)]?.(names.join(', ')) ?? line
}

async function faithful(sentence: string, words: string[], say: Say): Promise<string> {
  const kept = keptIn(sentence, words)
  const isFaithful = (text: string) =>
    IS_SAID.test(text) && kept.every((it) => text.includes(it)) && hasNumbersOf(sentence, text)
  let said = await say(sentence)
  if (!isFaithful(said))
    said = await inCode(sentence, [...kept, ...(sentence.match(PLAIN_NUMBER) ?? [])], say)
  if (!isFaithful(said)) throw new Error('a name or a number was lost')
  // "Call Tom" in a list has no stop.
  return /[.?!…。？！]["”’)]*$/.test(sentence) ? said : said.replace(/[.。]$/, '')
}

/** Models write names as they sound, or decline them, and make words of numbers, but leave a code alone. */
async function inCode(sentence: string, kept: string[], say: Say): Promise<string> {
  const codes = kept.map((it, at) => [it, `XQ${at + 1}`] as const)
  const coded = codes.reduce((text, [it, code]) => text.replace(whole(it), () => code), sentence)
  return codes.reduceRight((text, [it, code]) => text.replaceAll(code, () => it), await say(coded))
}

/** "1,500" is another number elsewhere. */
const PLAIN_NUMBER = /(?<![\p{L}\p{N}]|\p{N}[.,:])\p{N}+(?![\p{L}\p{N}]|[.,:]\p{N})/gu

/** A model leaves a sign for what it can't write. */
const IS_SAID = /^(?!.*(?:⁇|<unk>)).*[\p{L}\p{N}]/su

const ADDRESS =
  /[\w.+-]+@[\w-]+(?:\.[\w-]+)+|(?:https?:\/\/)?(?:[\w-]+\.)+[a-z]{2,}(?!\w|\.\w)(?:\/[\w./-]*\w)?/gi

/** The person's own words in a sentence, and addresses; the longest first. What isn't in Latin letters, others can't read. */
function keptIn(sentence: string, words: string[]): string[] {
  const own = words
    .map((word) => word.split(' → ').at(-1)!)
    .filter((word) => /\p{sc=Latin}/u.test(word) && sentence.includes(word) && whole(word).test(sentence))
  return [...new Set([...own, ...(sentence.match(ADDRESS) ?? [])])].sort((a, b) => b.length - a.length)
}

const whole = (word: string): RegExp =>
  new RegExp(`(?<![\\p{sc=Latin}\\p{N}])${literally(word)}(?![\\p{sc=Latin}\\p{N}])`, 'gu')

/** "5 p.m." may become "17 Uhr", "10,000" one "1万", "the 20th century" a "siglo XX", and "halb 4" is half past three. */
function hasNumbersOf(sentence: string, said: string): boolean {
  const others = digitsIn(said)
  return digitsIn(sentence.replace(/\b(?:\d+(?:st|nd|rd|th)|hal[bf] \d+)\b/g, '')).every((digit) => {
    const at = others.indexOf(digit)
    if (at >= 0) others.splice(at, 1)
    return at >= 0
  })
}

const digitsIn = (text: string): string[] =>
  text
    .normalize('NFKC')
    .replace(/(?<!\d[.,]?)(?:1[3-9]|2[0-4])(?![.,]?\d{3}|\d)/g, (hour) => String(Number(hour) - 12))
    .match(/[1-9]/g) ?? []
