/*
 * Gives names their capitals, whatever case they came in. The first call of properNames gathers
 * the lists here and the names that Intl knows, and builds from them one pattern and a map from
 * small letters to the right spelling; later calls reuse both. Text then takes two passes: known
 * names wherever they stand as whole words, and after them words that only their neighbours make a
 * name, such as "may" before a number. Which countries, languages and cities are known therefore
 * depends on the runtime's Intl data.
 */
import { capital } from './rules'

/**
 * March and May are left out because they are everyday words too; IN_PLACE capitalises them only
 * where the words around them tell of a date.
 */
export const DAYS_AND_MONTHS =
  'Monday Tuesday Wednesday Thursday Friday Saturday Sunday January February April June July August September October November December'.split(
    ' ',
  )

/**
 * An entry is capitalised wherever it stands as a whole word, without a look at its neighbours.
 * Adding "Mark" or "Will" would therefore change ordinary sentences.
 */
const FIRST_NAMES =
  'Aaron Adam Alan Alex Alexander Alice Amanda Amy Andrea Andrew Angela Anna Anne Anthony Barbara Ben Benjamin Brian Caroline Catherine Charles Charlotte Chloe Chris Christina Christopher Claire Clara Dana Daniel David Deborah Diana Donald Edward Elizabeth Ellen Emily Emma Eric Eva Evelyn Felix George Hannah Harry Helen Henry Isabella Jacob James Jane Jason Jeffrey Jennifer Jessica Joan Joe John Jonathan Joseph Joshua Julia Julie Karen Kate Katherine Kathleen Kevin Kim Larry Laura Lauren Leo Linda Lisa Louis Louise Lucas Lucy Lucia Maria Martin Martha Mary Matthew Melissa Michael Michelle Mike Natalie Nathan Nicholas Nicole Noah Nora Oliver Olivia Oscar Pamela Patricia Patrick Paul Peter Philip Rachel Rebecca Richard Robert Roger Ruth Ryan Samantha Samuel Sandra Sara Sarah Scott Simon Sophia Sophie Stephanie Stephen Steven Susan Teresa Theo Thomas Timothy Tom Tony Vera Victoria Vincent Walter William'

/** Cities after which no time zone is named. */
const CITIES =
  'Ankara Antwerp Atlanta Austin Baltimore Bangalore Barcelona Basel Beijing Birmingham Bologna Bordeaux Boston Brisbane Bristol Calgary Cardiff Charlotte Chennai Cincinnati Cleveland Cologne Dallas Delhi Dresden Durban Dusseldorf Edinburgh Florence Frankfurt Geneva Genoa Glasgow Gothenburg Hamburg Hannover Houston Hyderabad Kyoto Leeds Leipzig Liverpool Lyon Manchester Marseille Melbourne Memphis Miami Milan Milwaukee Minneapolis Montreal Mumbai Munich Naples Nashville Newcastle Orlando Osaka Ottawa Philadelphia Pittsburgh Porto Portland Quebec Rotterdam Sacramento Salzburg Seattle Seville Sheffield Stuttgart Tampa Toulouse Turin Utrecht Valencia Venice Washington Zurich'

/** Names that are words of their own, and too common to be written as names. */
const ALSO_WORDS = new Set(
  'center chad easter eastern even mountain pacific phoenix polish reunion troll turkey'.split(' '),
)

/** Every country, language and larger city that the platform knows by its English name. */
function knownNames(): string[] {
  const letters = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ']
  // Intl can't list its regions or languages, so all 676 pairs of letters are tried. With the
  // fallback "none", an unknown pair gives undefined, which becomes an empty string and is
  // filtered out below.
  const codes = letters.flatMap((first) => letters.map((second) => first + second))
  const regions = new Intl.DisplayNames('en', { type: 'region', fallback: 'none' })
  const languages = new Intl.DisplayNames('en', { type: 'language', fallback: 'none' })
  // "America/New_York" gives "New York".
  const cities = Intl.supportedValuesOf('timeZone').map((zone) =>
    zone.split('/').at(-1)!.replaceAll('_', ' '),
  )
  // A name needs a capital first and at least three characters, all of them letters or spaces, so
  // "Guinea-Bissau" drops out. Duplicates such as "Charlotte", a person and a city, do no harm, as
  // the map holds one entry for both.
  return [
    ...DAYS_AND_MONTHS,
    ...FIRST_NAMES.split(' '),
    ...CITIES.split(' '),
    ...['New Orleans', 'Las Vegas', 'Los Angeles', 'San Antonio', 'San Diego', 'San Francisco', 'San Jose'],
    ...codes.map((code) => regions.of(code) ?? ''),
    ...codes.map((code) => languages.of(code.toLowerCase()) ?? ''),
    ...cities,
  ].filter((name) => /^\p{Lu}[\p{L} ]{2,}$/u.test(name) && !ALSO_WORDS.has(name.toLowerCase()))
}

/** "March" and "may" are months where a date is told, and a title makes a name of any word. */
const IN_PLACE = [
  /(?<=\b(?:of|in|since|until|early|late|\d(?:st|nd|rd|th)) )(?:march|may)\b/g,
  /(?<=\b(?:last|next) )march\b/g,
  /\bmarch(?= (?:the )?(?:\d|first|second|third|[a-z]+th\b))/g,
  /\bmay(?= (?:the )?\d)/g,
  /\b(?:mr|mrs|ms|dr)(?= \p{L})/giu,
  /(?<=\b(?:mr|mrs|ms|dr) )\p{L}+/giu,
]

let pattern: RegExp | undefined
const spellings = new Map<string, string>()

/** Writes people, days, months, countries, languages and cities with their capitals. */
export function properNames(text: string): string {
  if (!pattern) {
    for (const name of knownNames()) spellings.set(name.toLowerCase(), name)
    // A pattern takes the first alternative that fits. If "french" came before "french guiana",
    // only the first word would get its capital.
    const longestFirst = [...spellings.keys()].sort((a, b) => b.length - a.length)
    // The names need no escaping because knownNames lets through nothing but letters and spaces.
    // The lookarounds stand in for \b, which takes an accented letter for a word's end.
    pattern = new RegExp(`(?<![\\p{L}\\p{N}_])(${longestFirst.join('|')})(?![\\p{L}\\p{N}_])`, 'giu')
  }
  // The whole match is replaced by the stored spelling, so "PARIS" becomes "Paris" as well.
  const named = text.replace(pattern, (name) => spellings.get(name.toLowerCase()) ?? name)
  // Each pattern works on the result of the one before. "dr smith" first becomes "Dr smith", and
  // the last pattern still finds the title because it ignores case.
  return IN_PLACE.reduce((result, place) => result.replace(place, capital), named)
}
