/** Titles and shortened words: the sentence goes on after their dots. */
const SHORT = [
  '[Mm]rs?|M[st]|[Dd]r[as]?|[Pp]rofa?|St|Rev|Gen|Capt|[Vv]s|[Cc]f|[Aa]pprox|[Ii]ncl',
  'Hr|Fr|Mio|Mrd|[Cc]a|[Bb]zw|[Ee]vtl|[Gg]gf|[Vv]gl|[Ii]nkl',
  'Sr(?:a|ta|es)?|[UV]ds?|Av(?:da)?',
  '[Ss]ig(?:\\.(?:ra|na))?|[Dd]ott(?:\\.ssa)?|[Pp]rof\\.ssa|[Aa]vv|[Ii]ng|[Aa]d es',
  '[Dd]hr|[Mm]evr|[Mm]w|[Bb]ijv',
  '[Nn]p|[Tt]zn|[Tt]zw|[Tt]j|[Zz]ob|[Ii]nż|[Śś]w|ks|ul',
].join('|')
/** "e.g.", "d. h.", "m.in.", "p. ej.", "z.B." */
const DOTTED = '\\p{L}\\. ?(?:\\p{Ll}|e[jsx]|in)(?:\\.\\p{L})*|[Zz]\\. ?B'
const NEVER_ENDS = new RegExp(`(?<![\\p{L}\\p{N}.])(?:${SHORT}|${DOTTED})\\.$`, 'u')

/** Between the halves of those with a blank. */
const LETTER = /(?<![\p{L}\p{N}.])\p{L}\.$/u
const LETTERS = /^(?:\p{Ll}|B|e[jsx])\./u

/** These may end a sentence, but a small letter after them begins none. */
const MAY_END = /(?<!\p{L})(?:[ap]\. ?m|\p{L}{1,2}\.\p{L}|etc|ecc|enz|usw|it[dp]|Inc|Ltd|Co|dept)\.$/u
const HOUR = /\b[ap]\. ?m\.$/i
/** "5 p.m. Eastern time", but "We leave at 5 p.m. Mountain bikes are in the car." */
const DAY_OR_ZONE =
  /^(?:(?:\p{Lu}\p{Ll}+day|[A-Z]{2,4})\b|(?:Eastern|Central|Mountain|Pacific)(?=$|[.,;?!]| (?:time|on)\b))/u

const INITIAL = /(?<![\p{L}\p{N}])(?!I\.)\p{Lu}\.$/u
/** "J. Smith", "the U.S. team", but "We take plan B. The rest can wait." */
const NO_NAME =
  /^(?:The|A|An|We|I|It|He|She|They|You|This|That|There|These|If|But|And|So|Then|When|What|Who|How|Why|My|Our|Please)\b/

const SHORT_BEFORE_NUMBER =
  /(?<![\p{L}/])(?:No|Nr|pp?|p[aá]g|blz|s|\p{L}*str|kap|vol|fig|ch|ok|godz|Jan|Feb|Mar|Apr|Jun|Jul|Aug|Sept?|Oct|Nov|Dec)\.$/iu
/** "Am 3. Mai", "vom 3. bis 5. Mai", "im 2. Quartal" */
const ORDINAL = /(?<![\p{L}\p{N}.,:])\d{1,2}\.$/u
const COUNTED =
  /^(?:(?:Januar|Jänner|Februar|März|April|Mai|Juni|Juli|August|September|Oktober|November|Dezember|Quartal|Jahrhundert|Geburtstag)(?!\p{L})|(?:Jan|Feb|Apr|Aug|Sept?|Okt|Nov|Dez)\.|(?:und|oder|bis) \d)/u

/** Whether the dot that ends `before` belongs to a word or a date, so that the sentence goes on in `after`. */
export function goesOn(before: string, after: string): boolean {
  if (/^\p{Ll}/u.test(after) && MAY_END.test(before)) return true
  if (HOUR.test(before)) return DAY_OR_ZONE.test(after)
  if (NEVER_ENDS.test(before) || (LETTER.test(before) && LETTERS.test(after))) return true
  if (INITIAL.test(before)) return !/^\p{Ll}/u.test(after) && !NO_NAME.test(after)
  return (
    (SHORT_BEFORE_NUMBER.test(before) && /^\p{N}/u.test(after)) ||
    (ORDINAL.test(before) && COUNTED.test(after))
  )
}

/** Leaves out the full stop at each line's end; an ellipsis and a shortened word keep their dots. */
export const withoutLastStops = (text: string): string =>
  text.replace(/(?<![.。])[.。](?=[^\S\r\n]*(?:[\r\n]|$))/g, (stop, at: number) =>
    MAY_END.test(text.slice(Math.max(0, at - 6), at + 1)) ? stop : '',
  )
