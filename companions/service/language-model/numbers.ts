/** How a language says its numbers, in patterns. */
interface Words {
  /** One to nineteen. */
  small: string
  /** Twenty to ninety. */
  tens: string
  /** A hundred to nine hundred, where these are words of their own. */
  hundreds?: string
  /**
   * A word that multiplies what stands before it by 100: "two hundred" is 2, then times 100.
   * Spanish, Portuguese and Polish fill `hundreds` instead, where a word such as "trescientos"
   * adds 300 at once.
   */
  hundred?: string
  thousand: string
  million: string
  /** Stands between two words of a number. */
  and?: string
  /** "Dreiundzwanzig" */
  unitsFirst?: true
  /** Makes an ordinal of a number. */
  ordinal?: string
  /** Other words that tell numbers: "half" stands for .5, 50% and 30 minutes. */
  more: string
}

/**
 * In `small`, `tens` and `hundreds` a space parts one number from the next and the place in the
 * list gives the value, so a word left out or a stray space shifts all that follow. Other forms of
 * the same number are joined with "|". Stems such as "fif(?=th)" match just before an ordinal
 * ending, which `ending` then takes: "fifth" is "fif", 5, and "th". In `more`, each pattern is
 * followed by a space and its values, parted by commas.
 */
const WORDS: Record<string, Words> = {
  en: {
    small:
      'one|first two|second three|third four five|fif(?=th) six seven eight|eigh(?=th) nine|nin(?=th) ten eleven twelve|twelf(?=th) thirteen fourteen fifteen sixteen seventeen eighteen nineteen',
    tens: 'twenty|twentie(?=th) thirty|thirtie(?=th) forty|fortie(?=th) fifty|fiftie(?=th) sixty|sixtie(?=th) seventy|seventie(?=th) eighty|eightie(?=th) ninety|ninetie(?=th)',
    hundred: 'hundred',
    thousand: 'thousand|grand',
    million: 'million',
    and: 'and',
    ordinal: 'th|s',
    more: '(?<!\\p{L})an?(?!\\p{L}) 1 half 5,30,50 quarters? 15,25,45,75 dozen 12 noon 12 midday 12 midnight 0,12 couple|both|twice|pair|double 2',
  },
  de: {
    small:
      'eins?|eine[mnrs]?|ers(?=te) zwei|zwo drei|drit(?=te) vier fünf sechs sieben|sieb(?=te) acht|ach(?=te) neun zehn elf zwölf dreizehn vierzehn fünfzehn sechzehn siebzehn achtzehn neunzehn',
    tens: 'zwanzig dreißig|dreissig vierzig fünfzig sechzig siebzig achtzig neunzig',
    hundred: 'hundert',
    thousand: 'tausend',
    million: 'million(?:en)?',
    and: 'und',
    unitsFirst: true,
    ordinal: 's?te[mnrs]?|er',
    more: 'hal[bf]\\p{L}* 5,30,50 (?:drei)?viertel 15,25,45,75 dutzend 12 mittag 12 mitternacht 0,12 zweimal|beide\\p{L}*|doppelt?\\p{L}* 2',
  },
  nl: {
    small:
      'één|een|eerste twee drie|der(?=de) vier vijf zes zeven acht negen tien elf twaalf dertien veertien vijftien zestien zeventien achttien negentien',
    tens: 'twintig dertig veertig vijftig zestig zeventig tachtig negentig',
    hundred: 'honderd',
    thousand: 'duizend',
    million: 'miljoen',
    and: 'en|ën',
    unitsFirst: true,
    ordinal: 'de|ste',
    more: 'hal[bf]\\p{L}* 5,30,50 kwart(?:ier)? 15,25,45 dozijn 12 middernacht 0,12',
  },
  fr: {
    small:
      'une?|premi(?:er|ère) deux trois quatre|quatr(?=ième) cinq|cinqu(?=ième) six sept huit neuf|neuv(?=ième) dix onze|onz(?=ième) douze|douz(?=ième) treize quatorze quinze seize dix-sept dix-huit dix-neuf',
    tens: 'vingt trente quarante cinquante soixante septante quatre-vingts?|huitante nonante',
    hundred: 'cents?',
    thousand: 'mille',
    million: 'millions?',
    and: 'et',
    ordinal: 'ième',
    more: 'demie? 5,30,50 quarts? 15,25,45 douzaine 12 midi 12 minuit 0,12 dizaine 10 quinzaine 15',
  },
  es: {
    small:
      'un[oa]?|ún|primer[oa]? dos|dós tres|trés cuatro cinco seis|séis siete ocho nueve diez once doce trece catorce quince dieciséis diecisiete dieciocho diecinueve',
    tens: 'veinte|veinti treinta cuarenta cincuenta sesenta setenta ochenta noventa',
    hundreds:
      'cien|ciento doscient[oa]s trescient[oa]s cuatrocient[oa]s quinient[oa]s seiscient[oa]s setecient[oa]s ochocient[oa]s novecient[oa]s',
    thousand: 'mil',
    million: 'mill(?:ón|ones)',
    and: 'y',
    more: 'medi[ao] 5,30,50 cuarto 15,25,45 docena 12 mediodía 12 medianoche 0,12',
  },
  pt: {
    small:
      'uma?|primeir[oa] dois|duas três quatro cinco seis sete oito nove dez onze doze treze catorze|quatorze quinze dezesseis|dezasseis dezessete|dezassete dezoito dezenove|dezanove',
    tens: 'vinte trinta quarenta cinquenta sessenta setenta oitenta noventa',
    hundreds:
      'cem|cento duzent[oa]s trezent[oa]s quatrocent[oa]s quinhent[oa]s seiscent[oa]s setecent[oa]s oitocent[oa]s novecent[oa]s',
    thousand: 'mil',
    million: 'milh(?:ão|ões)',
    and: 'e',
    more: 'mei[ao] 5,30,50 quarto 15,25,45 dúzia 12 meio-dia 12 meia-noite 0,12',
  },
  it: {
    small:
      'un[oa]?|prim[oa] due tre|tré quattro cinque sei sette otto nove dieci undici dodici tredici quattordici quindici sedici diciassette diciotto diciannove',
    tens: 'venti|vent trenta|trent quaranta|quarant cinquanta|cinquant sessanta|sessant settanta|settant ottanta|ottant novanta|novant',
    hundred: 'cento',
    thousand: 'mille|mila',
    million: 'milion[ei]',
    more: 'mezz[oa] 5,30,50 quarto 15,25,45 dozzina 12 mezzogiorno 12 mezzanotte 0,12',
  },
  pl: {
    small:
      'jed(?:en|n[aoey]\\p{L}*)|pierwsz\\p{L}+ dwa|dwie|dwóch|dwoje|drugi\\p{L}* trzy|trzech|trzeci\\p{L}* czter\\p{L}+|czwart\\p{L}+ pięć|pięciu|piąt(?:ego|ej|y|a) sześć|sześciu|szóst\\p{L}+ siedem|siedmiu|siódm\\p{L}+ osiem|ośmiu|ósm\\p{L}+ dziewięć|dziewięciu|dziewiąt\\p{L}+ dziesięć|dziesięciu|dziesiąt\\p{L}+ jedenast\\p{L}+ dwanaście|dwunast\\p{L}+ trzynaście|trzynast\\p{L}+ czternaście|czternast\\p{L}+ piętnaście|piętnast\\p{L}+ szesnaście|szesnast\\p{L}+ siedemnaście|siedemnast\\p{L}+ osiemnaście|osiemnast\\p{L}+ dziewiętnaście|dziewiętnast\\p{L}+',
    tens: 'dwadzieścia|dwudziest\\p{L}+|dwudziestu trzydzieści|trzydziest\\p{L}+ czterdzieści|czterdziestu pięćdziesiąt|pięćdziesięciu sześćdziesiąt|sześćdziesięciu siedemdziesiąt|siedemdziesięciu osiemdziesiąt|osiemdziesięciu dziewięćdziesiąt|dziewięćdziesięciu',
    hundreds: 'sto dwieście trzysta czterysta pięćset sześćset siedemset osiemset dziewięćset',
    thousand: 'tysią\\p{L}+|tysięcy',
    million: 'milion\\p{L}*',
    more: 'w?pół|połow\\p{L}+ 5,30,50 kwadrans\\p{L}* 15,45 tuzin 12 południe 12 północy 0,12',
  },
}

interface Part {
  pattern: RegExp
  add?: number
  times?: number
  /** What it tells by itself. */
  values?: number[]
}

interface Language {
  /**
   * Their order matters only where two match at the same length: the sort in `runsIn` is stable,
   * so the earlier one wins.
   */
  parts: Part[]
  /** What may stand between two parts, and after the last. */
  joint: RegExp
  ending: RegExp
  unitsFirst?: true
}

/**
 * Turns the word lists of a language into patterns with their values, which `runsIn` tries at one
 * place of a text after another.
 */
function languageOf(words: Words): Language {
  const { small, tens, hundreds, hundred, thousand, million, and, ordinal, more, unitsFirst } = words
  // The place in the list becomes the value. Tens begin at twenty, hence the 2: "forty" is third,
  // at 2, and gives (2 + 2) * 10 = 40. With steps of 1 and 100 the first word gives 1 and 100.
  const adding = (words: string, step: number) =>
    words.split(' ').map((word, at) => ({ word, add: (at + (step === 10 ? 2 : 1)) * step }))
  const parts = [
    ...adding(small, 1),
    ...adding(tens, 10),
    ...(hundreds ? adding(hundreds, 100) : []),
    ...(hundred ? [{ word: hundred, times: 100 }] : []),
    { word: thousand, times: 1e3 },
    { word: million, times: 1e6 },
    ...Array.from(more.matchAll(/(\S+) ([\d,]+)/g), ([, word, values]) => ({
      word: word!,
      values: values!.split(',').map(Number),
    })),
  ]
  // All patterns are sticky ("y"), so they match exactly where `lengthAt` puts them and never
  // search ahead in the text.
  return {
    parts: parts.map(({ word, ...part }) => ({ ...part, pattern: new RegExp(word, 'iuy') })),
    joint: new RegExp(`[ -]?(?:(?:${and ?? '-'})[ -]?)?`, 'iuy'),
    ending: new RegExp(`(?:${ordinal ?? 's'})?(?!\\p{L})`, 'iuy'),
    unitsFirst,
  }
}

/**
 * Patterns are built once for a language, when it is first asked for. They are shared between
 * calls and keep a `lastIndex`, which is harmless because `lengthAt` sets it before each use.
 */
const LANGUAGES = new Map<string, Language>()
/**
 * A code without an entry in WORDS gives undefined, and `numbersMadeUp` then checks digits alone.
 */
function language(code: string): Language | undefined {
  const words = WORDS[code]
  if (words && !LANGUAGES.has(code)) LANGUAGES.set(code, languageOf(words))
  return LANGUAGES.get(code)
}

/**
 * How many characters a sticky pattern takes at a place: -1 where it doesn't match, 0 where it
 * matches without taking anything.
 */
const lengthAt = (pattern: RegExp, text: string, at: number): number => {
  pattern.lastIndex = at
  return pattern.exec(text)?.[0].length ?? -1
}

/** Words that follow each other and tell numbers. */
interface Run {
  said: string
  parts: (Part & { isJoined?: boolean })[]
}

/** Each part is the longest that fits, and is never tried again: a text may be made to take forever otherwise. */
function runsIn(text: string, { parts, joint, ending, unitsFirst }: Language): Run[] {
  const runs: Run[] = []
  let at = 0
  // Goes through the letters that no letter precedes, so a run never starts in the middle of a
  // word. Those that an earlier run has already passed are skipped.
  for (const { index } of text.matchAll(/(?<!\p{L})\p{L}/gu)) {
    if (index < at) continue
    const run: Run['parts'] = []
    // Where the last whole word ended, and how many parts there were by then. In "two tenants" the
    // part "ten" matches too, but a letter follows it, so the run stays "two" with one part.
    let [end, count] = [index, 0]
    at = index
    for (let isJoined = false; ; ) {
      // The longest match has to win, or "dreizehn" would be read as "drei" with something left
      // over.
      const [best] = parts
        .map((part) => ({ part, length: lengthAt(part.pattern, text, at) }))
        .sort((a, b) => b.length - a.length)
      // A match of length 0 must end the loop as well, as `at` might not move on otherwise.
      if (!best || best.length <= 0) break
      at += best.length
      run.push({ ...best.part, isJoined })
      // The ending counts for what was said, but `at` stays before it. After "fifth" the next
      // round therefore looks for a part at "th", finds none, and the run is over.
      const rest = lengthAt(ending, text, at)
      if (rest >= 0) [end, count] = [at + rest, run.length]
      const between = lengthAt(joint, text, at)
      // True where letters alone stand between two parts, as "und" does in "dreiundzwanzig". In
      // "drei und zwanzig" the blanks make it false, and `fits` then keeps 3 and 20 apart.
      isJoined = unitsFirst === true && /^\p{L}+$/u.test(text.slice(at, at + between))
      at += between
    }
    if (count > 0) runs.push({ said: text.slice(index, end), parts: run.slice(0, count) })
  }
  return runs
}

interface Values {
  counted: number[]
  /** What words such as "half" and "noon" may stand for. */
  meant: number[]
}

/** The numbers that a run tells. */
function valuesOf({ parts }: Run, unitsFirst = false): Values {
  // Numbers in the order they were said, which the search for years below relies on.
  const counted: number[] = []
  const meant: number[] = []
  // `total` holds the finished thousands and millions, `group` what has been gathered since. "Two
  // thousand three hundred" goes from group 2 to total 2000, then group 3 and 300, and closes as
  // 2300.
  let [total, group, isOpen, isHalf] = [0, 0, false, false]
  // Ends the number at hand and clears the state for the next. Without an open number nothing is
  // counted, so a lone "half" adds no 0.
  const close = () => {
    // "Halb elf" is half past ten.
    if (isOpen) counted.push(total + group - (isHalf ? 1 : 0))
    ;[total, group, isOpen, isHalf] = [0, 0, false, false]
  }
  for (const { add, times, values, isJoined } of parts) {
    if (values) {
      close()
      meant.push(...values)
      // Has to come after `close`, which resets it. It then lasts until the next number closes:
      // "halb elf" means 5, 30 or 50 and counts 11 - 1 = 10.
      isHalf = unitsFirst && values.includes(30)
    } else if (add) {
      // What can't belong to the number at hand starts another: "two twenty" becomes 2 and 20.
      if (isOpen && !fits(group, add, isJoined)) close()
      group += add
    } else if (times === 100) group = (group || 1) * 100
    else if (times) [total, group] = [total + (group || 1) * times, 0]
    isOpen = !values
  }
  close()
  // "Nineteen ninety" is also a year.
  const years = counted.flatMap((value, at) => {
    const next = counted[at + 1] ?? 0
    // The year is added to its two halves, which stay: "nineteen ninety" counts 19, 90 and 1990.
    return value >= 10 && value < 100 && next >= 10 && next < 100 ? 100 * value + next : []
  })
  return { counted: [...counted, ...years], meant }
}

/** "Twenty one" and "soixante dix" are one number, "two twenty" is none. */
function fits(group: number, add: number, isJoined = false): boolean {
  // Hundreds that are words of their own can only open a group, as "trescientos" does after "mil".
  if (add >= 100) return group === 0
  // Tens follow full hundreds, or a unit that is joined to them: "hundertdreiundzwanzig" has 103
  // when "zwanzig" comes, 103 % 100 is below 10, and it makes 123.
  if (add >= 20) return isJoined ? group % 100 < 10 : group % 100 === 0
  // Ten to nineteen follow full hundreds, and also 60 and 80 for French: "soixante-dix" is 70,
  // "quatre-vingt-dix" 90.
  if (add >= 10) return [0, 60, 80].includes(group % 100)
  // One to nine follow anything round except a ten: "twenty one" is 21, "ten one" is two numbers.
  return group % 10 === 0 && group % 100 !== 10
}

const HAN = '一二三四五六七八九'
const HAN_SCALES: Record<string, number> = { 十: 10, 百: 100, 千: 1000, 万: 1e4, 萬: 1e4, 亿: 1e8, 億: 1e8 }

/** "三十五" */
function hanValue(run: string): number {
  // `digit` waits for its scale, `group` gathers what is below 万, and `total` takes it over at 万
  // or 亿. 二万三千 makes total 20000, then group 3000, and so 23000. A scale with nothing before it
  // counts once: 十五 is 15. Digits in a row are read by place: 二三 is 23.
  let [total, group, digit] = [0, 0, 0]
  for (const sign of run.replace(/[两兩]/g, '二')) {
    const scale = HAN_SCALES[sign]
    if (!scale) digit = 10 * digit + HAN.indexOf(sign) + 1
    else if (scale < 1e4) [group, digit] = [group + (digit || 1) * scale, 0]
    else [total, group, digit] = [total + (group + digit || 1) * scale, 0, 0]
  }
  return total + group + digit
}

/**
 * These syllables also occur within other words, so they tell a number only before something that
 * is counted or measured, with or without a blank: "세 시" is 3. The value is the place in the list,
 * from 1.
 */
const KOREAN: [pattern: RegExp, value: number][] = Array.from(
  '한|하나 두|둘 세|셋|삼 네|넷|사 다섯|오 여섯|육 일곱|칠 여덟|팔 아홉|구 열|십'.split(' '),
  (word, at) => [
    new RegExp(`(?:${word})(?= ?(?:시|분|일|월|년|명|개|원|주|번|층|달|살|잔|퍼센트|유로))`, 'g'),
    at + 1,
  ],
)

const GROUPED = /^\d{1,3}(?:[.,' \u00a0\u202f’]\d{3})+$/
/**
 * Groups parted by blanks or apostrophes come first, or "1 250" would fall apart into 1 and 250.
 * The lookahead leaves "1 2500" as two numbers.
 */
const DIGITS = /\d{1,3}(?:[ \u00a0\u202f'’]\d{3})+(?!\d)|\d+(?:[.,:]\d+)*/g
/** What multiplies the digits before it. */
const SCALES: [pattern: RegExp, times: number][] = [
  [/^ ?(?:k\b|tsd\b|thousand|tausend|duizend|tys|mil\b|mille|mila|千|천)/i, 1e3],
  [/^ ?(?:万|萬|만)/, 1e4],
  [/^ ?(?:mio|mln|mill?i[oóõ]|milh|miljoen|m\b)/i, 1e6],
  [/^ ?(?:亿|億|억)/, 1e8],
]

/** What the digits of a text may mean, each of them in its readings: "1.250", "10:30", "40k". */
function readDigits(text: string): { said: string; readings: number[][] }[] {
  // The outer list of `readings` holds alternatives, the inner one the numbers that belong
  // together in one of them. "1.250" gives [[1250], [1.25]], "3.5" gives [[3.5], [3, 5]], and
  // "10:30" gives [[10, 30]].
  return Array.from(text.matchAll(DIGITS), ({ 0: said, index }) => {
    const plain = Number(said.replace(/\D/g, ''))
    const decimal = Number(said.replace(',', '.'))
    const after = text.slice(index + said.length, index + said.length + 12)
    const [, times] = SCALES.find(([pattern]) => pattern.test(after)) ?? []
    // More than one separator makes no decimal number: "1,250,000" turns into "1.250,000", which
    // is NaN, so its bare digits count.
    const value = Number.isNaN(decimal) ? plain : decimal
    // With a scale the plain number is no reading any more, except for millions: "40k" is just
    // 40000, but "3m" is 3000000 or 3.
    if (times) return { said: said + after, readings: [[value * times], ...(times === 1e6 ? [[value]] : [])] }
    if (GROUPED.test(said)) return { said, readings: [[plain], [value]] }
    // Dates and times fall into their numbers, without zeros after the first: "12.05.2024" is 12,
    // 5 and 2024, and "10:00" is 10 alone.
    const parts = said
      .split(/\D/)
      .map(Number)
      .filter((part, at) => part > 0 || at === 0)
    return { said, readings: Number.isNaN(decimal) ? [parts] : [[value], parts] }
  })
}

/** In the second half of a day, "3" is also "15". */
const LATE =
  /\bp\.? ?m\b|afternoon|evening|tonight|nachmittag|abend|middag|avond|après-midi|\bsoir|tarde|noche|noite|pomeriggio|\bsera|po południu|wieczor|午後|下午|晚上|夜|오후|저녁/i

/**
 * Whether a text has the look of a clock time. Without it, a 15 doesn't also tell a 3.
 */
const OF_24 = /\d[:.h]\d\d|\d ?(?:uhr|uur|h\b|heures|時|点|點|시)/i
/** "A quarter to three" is 2:45. */
const BEFORE =
  /\b(?:quarter|five|ten|twenty|minutes) to\b|\b(?:viertel|fünf|zehn|zwanzig|minuten|kwart|vijf|tien) (?:vor|voor)\b/i

/** Every number that a text may be taken to tell, in digits or in words of any language that is known here. */
export function numbersToldIn(text: string): Set<number> {
  // Generous on purpose of the check: all readings count as told, and words are tried in every
  // language of WORDS, since a text and what is written from it may differ in language.
  const inDigits = readDigits(text).flatMap(({ readings }) => readings.flat())
  const inWords = Object.keys(WORDS).flatMap((code) => {
    const known = language(code)!
    return runsIn(text, known).flatMap((run) => Object.values(valuesOf(run, known.unitsFirst)).flat())
  })
  const han = Array.from(text.matchAll(/[一二三四五六七八九两兩十百千万萬亿億]+/g), ([run]) => hanValue(run))
  const korean = KOREAN.flatMap(([pattern, value]) => (text.search(pattern) < 0 ? [] : [value]))
  const half = /[半반]/.test(text) ? [5, 30, 50] : []
  const told = [...inDigits, ...inWords, ...han, ...korean, ...half]
  // Adds the other way to say an hour: 15 gives 3 beside a clock time, and 3 gives 15 where the
  // text speaks of the later half of the day. 12 stays as it is.
  const hours = told.flatMap((value) => {
    if (value > 12 && value < 24) return OF_24.test(text) ? [value - 12] : []
    return value < 12 && LATE.test(text) ? [value + 12] : []
  })
  // The hour before is added to the one that was said: "a quarter to three" tells 3 and 45, and
  // now 2 as well, so 2:45 holds.
  const before = BEFORE.test(text) ? told.filter((value) => value <= 12).map((value) => value - 1) : []
  return new Set([...told, ...hours, ...before])
}

/** A list's own numbers tell nothing. */
const LIST_MARK = /^\s*\d+[.)]\s/gm
/** Words such as "one" and "hundreds" mostly count nothing. */
const VAGUE = [0, 1, 100, 1e3, 1e6]
/** "A second", "sei" is also "you are" in Italian, and "neuf" "new" in French. */
const ALSO_WORDS = /^(?:seconds?|sei|neuf|drug\p{L}*)$/iu

/** The numbers of a text that a source of it doesn't tell. */
export function numbersMadeUp(text: string, told: Set<number>, code: string): string[] {
  const plain = text.replace(LIST_MARK, ' ')
  // Digits are made up where none of their readings is told in full. "10:30" passes with 10 and
  // 30, which "half past ten" tells, but not with 10 alone.
  const inDigits = readDigits(plain)
    .filter(({ readings }) => !readings.some((values) => values.every((value) => told.has(value))))
    .map(({ said }) => said)
  const known = language(code)
  const inWords = (known ? runsIn(plain, known) : []).filter((run) => {
    // Leaves `meant` out, so a lone "half" or "noon" is never reported.
    const { counted } = valuesOf(run, known?.unitsFirst)
    const isVague = ALSO_WORDS.test(run.said) || counted.some((value) => VAGUE.includes(value))
    // One told value is enough for a run: "nineteen ninety" holds where the source says 1990,
    // though 19 and 90 aren't told.
    return counted.length > 0 && !isVague && !counted.some((value) => told.has(value))
  })
  return [...inDigits, ...inWords.map(({ said }) => said)]
}
