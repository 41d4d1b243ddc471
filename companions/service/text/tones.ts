import { beginsSmall } from './beginnings'
import { bodyOf, rewritten } from './layout'
import { inSentence } from './mended'
import { isCommon } from './own-words'
import { apply, capital, type Rule } from './rules'

/** Where a sentence begins. */
const START = '(?<=^|\\n|[.?!] )'

const VERBS =
  '[Dd]o|[Dd]oes|[Dd]id|[Ii]s|[Aa]re|[Ww]as|[Ww]ere|[Hh]as|[Hh]ave|[Hh]ad|[Cc]ould|[Ss]hould|[Ww]ould|[Mm]ust|[Nn]eed'
const NOT = new RegExp(`\\b([Cc]a|[Ww]o|${VERBS})n['’]t\\b`, 'g')
/** "Why don't we", "Why didn't management tell us?": before its subject the short form is the only one. */
const SUBJECT = /^ (?:I|you|he|she|it|we|they)\b/
const ASKS = /(?:^|[^\p{L}\p{N}'’ ]\s*|\b(?:wh(?:at|en|ere|ich|o|y)|how|and|but|so|or) )$/iu
const IS_ASKED = /^[^.!?\n]*\?/
/** No question goes on for longer. */
const QUESTION = 400

const withLongNot = (text: string): string =>
  text.replace(NOT, (short, verb: string, at: number) => {
    const after = text.slice(at + short.length, at + short.length + QUESTION)
    if (SUBJECT.test(after) || (ASKS.test(text.slice(Math.max(0, at - 8), at)) && IS_ASKED.test(after)))
      return short
    if (/^ca$/i.test(verb)) return `${verb}nnot`
    return /^wo$/i.test(verb) ? `${verb.replace('o', 'ill')} not` : `${verb} not`
  })

const LONG_FORMS: Rule[] = [
  [/\b(I)['’]m\b/g, '$1 am'],
  [/\b([Ww]e|[Yy]ou|[Tt]hey)['’]re\b/g, '$1 are'],
  [/\b(I|[Ww]e|[Yy]ou|[Tt]hey)['’]ve\b/g, '$1 have'],
  [/\b(I|[Hh]e|[Ss]he|[Ii]t|[Ww]e|[Yy]ou|[Tt]hey)['’]ll\b/g, '$1 will'],
  // "It's" may also be "it has", but not before these.
  [
    /\b([Ii]t|[Tt]hat|[Tt]here|[Hh]ere|[Hh]e|[Ss]he)['’]s(?= (?:an?|the|no|not|very|too|my|our|your|in|on|at|late|early|good|great|nice|fine|hard|easy|important|possible|clear|true|ready|better|\w+ing)\b)/g,
    '$1 is',
  ],
]

/** "We know who they are", "Tom and you are late": only where the pronoun begins a clause that goes on. */
const CLAUSE =
  "(?<=^|\\n|[^\\p{L}\\p{N}'’\\s-]\\s?|\\b(?:that|because|if|when|while|think|hope|know|so|but|since|though) )"
const GOES_ON =
  "(?= [\\p{L}\\p{N}])(?! (?:and|but|or|nor|because|if|when|than|is|was|as|though)\\b)(?! (?:too|also|now|indeed|again|still|already|today|always)(?:[^\\p{L}\\s'’]|$))"
const WHEN =
  '(?! (?:tomorrow|today|tonight|later|soon|next|this|in|on|at|after|before|with|for|once|until|anyway)\\b)'

const SHORT_FORMS: Rule[] = [
  [new RegExp(`\\b(${VERBS}) not\\b(?! only\\b)`, 'g'), "$1n't"],
  [/\b([Cc])annot\b/g, "$1an't"],
  [/\b([Ww])ill not\b/g, "$1on't"],
  [new RegExp(`${CLAUSE}I am\\b${GOES_ON}`, 'gu'), "I'm"],
  [new RegExp(`${CLAUSE}([Ww]e|[Yy]ou|[Tt]hey) are\\b${GOES_ON}`, 'gu'), "$1're"],
  [
    new RegExp(`${CLAUSE}(I|[Hh]e|[Ss]he|[Ii]t|[Ww]e|[Yy]ou|[Tt]hey) will\\b${GOES_ON}${WHEN}`, 'gu'),
    "$1'll",
  ],
]

/** "Thanks for coming", but neither "Thanks to Tom" nor "Thank you letters". */
const THANKED = '(?=[,.!]|$| (?:again|and|for|in advance|so much|very much|all|everyone|everybody|\\p{Lu}))'
const GREETED = '(?=[,!]|$| (?:there|all|everyone|everybody|team|both)\\b| \\p{Lu})'

const POLITE: Rule[] = [
  [new RegExp(`^(?:Hi|Hey)${GREETED}`, 'gmu'), 'Hello'],
  [new RegExp(`${START}Thanks a lot\\b`, 'g'), 'Thank you very much'],
  [new RegExp(`${START}Thanks${THANKED}`, 'gu'), 'Thank you'],
]
const FAMILIAR: Rule[] = [
  [new RegExp(`^Hello${GREETED}`, 'gmu'), 'Hi'],
  [/^Dear(?= (?!(?:Sirs?|Madam|Mrs?|Ms|Dr|Prof)\b)\p{Lu}| (?:all|everyone|team|friends)\b)/gmu, 'Hi'],
  [new RegExp(`${START}Thank you${THANKED}`, 'gu'), 'Thanks'],
]

export const withLongForms = (text: string): string => apply(LONG_FORMS, withLongNot(text))
export const withShortForms = (text: string): string => apply(SHORT_FORMS, text)
export const formal = (text: string): string => apply(POLITE, withLongForms(text))
export const casual = (text: string): string => apply(FAMILIAR, withShortForms(text))

/** What begins a sentence and adds nothing to it. */
const OPENING = new RegExp(
  `${START}(?:In my opinion,|As you (?:may |might |probably )?know,|Please note that|To be honest,|Actually,|Basically,|I think(?: that)?(?= (?:we|you|it|this|that) (?:should|could|would|might)\\b)) (\\p{L}+)`,
  'gu',
)
/** "Not really good" and "thank you very much" need theirs. */
const PADDING =
  /(?<!\b(?:not|never|how|an?|the|or|too|so|as|what) |n['’]t )\b(?:really|very|actually) (?!(?:much|well|same|first|last|best|own|and|or|is|was)\b)(?=\p{Ll})/gu
const ROUNDABOUT: Rule[] = [
  [/\bjust (?=(?:want|wanted|wondering|checking|writing|following)\b)/g, ''],
  [/\b(a) (?:really|very) (?=[bcdfgjklmnpqrstvwyz])/g, '$1 '],
  [/\bin order to\b/g, 'to'],
  [/\bIn order to\b/g, 'To'],
  [/\bat (?:the moment|this point in time)(?=[,.;!?]|$)/g, 'now'],
  [/\bdue to the fact that\b/g, 'because'],
]

export const shorter = (text: string): string =>
  apply(
    ROUNDABOUT,
    text.replace(PADDING, '').replace(OPENING, (_, next: string) => capital(next)),
  )

/** After a list's mark or a quote; "Dr. Lee" and "getUser" aren't taken for such a word. */
const FIRST_WORD = /^((?:• |- \[ \] |\d+\. )?["“‘«¿¡(]*)(\p{Lu}[\p{L}'’-]*)(?!\.[\p{L} ]|[\p{L}\p{N}_])/u

/** A casual text, with small letters where sentences begin; greetings, names and the person's own words stay. */
export function relaxed(text: string, language: string, words: string[]): string {
  const isEnglish = language === 'en'
  const own = words.map((word) => word.split(' → ').at(-1)!)
  return rewritten(text, bodyOf(text), (sentence) =>
    sentence.replace(FIRST_WORD, (whole, mark: string, word: string) => {
      const isOwn = own.some((it) => it.startsWith(word) && sentence.startsWith(it, mark.length))
      // "Will he come?", but "One Drive is full"
      const isWord = isEnglish && isCommon(word) && own.includes(word)
      if (isOwn && !isWord) return whole
      if (isEnglish) return mark + inSentence(sentence.slice(mark.length)).slice(0, word.length)
      return beginsSmall(sentence.slice(mark.length), language) ? mark + small(word) : whole
    }),
  )
}

const small = (word: string): string => word.charAt(0).toLowerCase() + word.slice(1)
