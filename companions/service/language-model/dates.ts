import { LIKELY } from '../speech/language'

/** Where people write days in other ways than the platform; Sunday stands first. */
const DAYS: Record<string, string> = {
  // "Mon" is "my" in French.
  en: 'Sunday Monday Tue(?:s(?:day)?)? Wed(?:nesday)? Thu(?:r?s(?:day)?)? Fri(?:day)? Saturday',
  de: 'Sonntag Montag Dienstag Mittwoch Donnerstag Freitag Samstag|Sonnabend',
  pl: 'niedziel\\p{L}+ poniedział\\p{L}+ wtor(?:ek|k\\p{L}+) środ(?:[aęąyo]|zie) czwart(?:ek|k\\p{L}+) piąt(?:ek|k\\p{L}+) sobot\\p{L}+',
  pt: 'domingo segunda-feira terça(?:-feira)? quarta-feira quinta-feira sexta(?:-feira)? sábado',
  ja: '日曜 月曜 火曜 水曜 木曜 金曜 土曜',
  zh: [...'日一二三四五六']
    .map((day) => `(?:星期|[周週]|礼拜|禮拜)${day === '日' ? '[日天]' : day}`)
    .join(' '),
}

const ONE_DAY = 24 * 60 * 60 * 1000
/** A Sunday, and the first of a month. */
const SUNDAY = Date.UTC(2023, 0, 1)

function daysOf(code: string): string[] {
  const format = new Intl.DateTimeFormat(code, { weekday: 'long', timeZone: 'UTC' })
  return (
    DAYS[code]?.split(' ') ?? Array.from({ length: 7 }, (_, day) => format.format(SUNDAY + day * ONE_DAY))
  )
}

/** As they stand in a date: Polish months have another form there. Eastern ones are told by numbers. */
function monthsOf(code: string): string[] {
  const format = new Intl.DateTimeFormat(code, { day: 'numeric', month: 'long', timeZone: 'UTC' })
  const nameOf = (month: number) =>
    format.formatToParts(Date.UTC(2023, month)).find(({ type }) => type === 'month')!.value
  return Array.from({ length: 12 }, (_, month) => nameOf(month)).filter((name) => !/\d/.test(name))
}

type Name = [pattern: RegExp, date: string]

const NAMES = new Map<string, Name[]>()
function namesIn(code: string): Name[] {
  const known = NAMES.get(code)
  if (known) return known
  const named = (names: string[], what: string) =>
    names.map((name, at): Name => {
      // "May I" and "march on" tell no month.
      const flags = /^(?:May|March)$/.test(name) ? 'u' : 'iu'
      return [
        new RegExp(
          /\p{sc=Latin}/u.test(name)
            ? `(?<!\\p{L})(?:${name})${what === 'day ' ? 's?' : ''}(?!\\p{L})`
            : name,
          flags,
        ),
        what + at,
      ]
    })
  const names = [...named(daysOf(code), 'day '), ...named(monthsOf(code), 'month ')]
  NAMES.set(code, names)
  return names
}

const datesIn = (text: string, code: string): [said: string, date: string][] =>
  namesIn(code).flatMap(([pattern, date]) => {
    const said = pattern.exec(text)?.[0]
    return said ? [[said, date] as [string, string]] : []
  })

/** The days and months that a text names in any of the languages. */
export const datesToldIn = (text: string): Set<string> =>
  new Set(LIKELY.flatMap((code) => datesIn(text, code)).map(([, date]) => date))

/** Those that a source of it doesn't tell. */
export const datesMadeUp = (text: string, told: Set<string>, code: string): string[] =>
  LIKELY.includes(code)
    ? datesIn(text.replace(/(?<=^|[.?!]\s)May\b/g, ''), code)
        .filter(([, date]) => !told.has(date))
        .map(([said]) => said)
    : []
