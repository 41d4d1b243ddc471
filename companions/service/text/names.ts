const DAYS_AND_MONTHS =
  'Monday Tuesday Wednesday Thursday Friday Saturday Sunday January February April June July August September October November December'

const FIRST_NAMES =
  'Aaron Adam Alan Alex Alexander Alice Amanda Amy Andrea Andrew Angela Anna Anne Anthony Barbara Ben Benjamin Brian Caroline Catherine Charles Charlotte Chris Christina Christopher Claire Clara Daniel David Deborah Diana Donald Edward Elizabeth Ellen Emily Emma Eric Eva Evelyn Felix George Hannah Harry Helen Henry Isabella Jacob James Jane Jason Jeffrey Jennifer Jessica Joan Joe John Jonathan Joseph Joshua Julia Julie Karen Kate Katherine Kathleen Kevin Kim Larry Laura Lauren Leo Linda Lisa Louis Louise Lucas Lucy Lucia Maria Martin Martha Mary Matthew Melissa Michael Michelle Mike Natalie Nathan Nicholas Nicole Noah Nora Oliver Olivia Oscar Pamela Patricia Patrick Paul Peter Philip Rachel Rebecca Richard Robert Roger Ruth Ryan Samantha Samuel Sandra Sara Sarah Scott Simon Sophia Sophie Stephanie Stephen Steven Susan Teresa Theo Thomas Timothy Tom Tony Vera Victoria Vincent Walter William'

/** Names that are words of their own, and too common to be written as names. */
const ALSO_WORDS = new Set(
  'center chad easter eastern even mountain pacific phoenix polish reunion troll turkey'.split(' '),
)

/** Every country, language and larger city that the platform knows by its English name. */
function knownNames(): string[] {
  const letters = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ']
  const codes = letters.flatMap((first) => letters.map((second) => first + second))
  const regions = new Intl.DisplayNames('en', { type: 'region', fallback: 'none' })
  const languages = new Intl.DisplayNames('en', { type: 'language', fallback: 'none' })
  const cities = Intl.supportedValuesOf('timeZone').map((zone) =>
    zone.split('/').at(-1)!.replaceAll('_', ' '),
  )
  return [
    ...DAYS_AND_MONTHS.split(' '),
    ...FIRST_NAMES.split(' '),
    ...codes.map((code) => regions.of(code) ?? ''),
    ...codes.map((code) => languages.of(code.toLowerCase()) ?? ''),
    ...cities,
  ].filter((name) => /^\p{Lu}[\p{L} ]{2,}$/u.test(name) && !ALSO_WORDS.has(name.toLowerCase()))
}

let pattern: RegExp | undefined
const spellings = new Map<string, string>()

/** Writes people, days, months, countries, languages and cities with their capitals. */
export function properNames(text: string): string {
  if (!pattern) {
    for (const name of knownNames()) spellings.set(name.toLowerCase(), name)
    const longestFirst = [...spellings.keys()].sort((a, b) => b.length - a.length)
    pattern = new RegExp(`\\b(${longestFirst.join('|')})\\b`, 'gi')
  }
  return text.replace(pattern, (name) => spellings.get(name.toLowerCase()) ?? name)
}
