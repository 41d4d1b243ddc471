import { goesOn } from '@ravvel/contract/abbreviations'
import { capital } from './rules'

/** How letters begin and end in the languages of the interface. */
const GREETINGS = [
  'Hi|Hello|Hey|Good (?:morning|afternoon|evening)',
  // "Lieber Montag" tells a day.
  'Hallo|Moin|Liebe[rs]?(?! \\p{L}+(?:tag|woch)(?!\\p{L}))|Guten (?:Morgen|Tag|Abend)',
  'Bonjour|Bonsoir|Salut|Ch(?:er|ère)',
  'Hola|Querid[oa]s?|Buen[oa]s (?:días|tardes|noches)',
  'Olá|Oi|Car[oae]|Bom dia|Boa (?:tarde|noite)',
  'Ciao|Salve|Buon(?:giorno|asera)|Gentile',
  'Hoi|Dag|Beste|Lieve|Goede(?:morgen|middag|navond)',
  'Cześć|Hej|Witaj|Dzień dobry|Drog[ai]',
].join('|')
/** Nothing but a letter begins with these, whoever is meant. */
const FORMAL_GREETINGS =
  'Dear|Sehr geehrte[rs]?|Ch(?:er|ère)s|Madame,(?= Monsieur,)|Car(?:i|os)|Gentili|Egregi[ao]|Drodzy|Estimad[oa]s?|Prezad[oa]s?|Geachte|Szanown[aiy]'
/** Who is greeted without a name, or before it: "Hallo zusammen", "Gentile signora Rossi". */
const GREETED = [
  'there|all|everyone|everybody|both|team|folks|guys|friends|and',
  'zusammen|alle|allerseits|ihr|und',
  'à tous|tout le monde|les amis|ami|amie|et',
  'a tod[oa]s|equipo|chic[oa]s|amig[oa]s?|señor(?:a|as|es)?|y',
  'pessoal|gente|senhor(?:a|as|es)?',
  'a tutti|ragazzi|amic[aio]|signor[aei]?|e',
  "allemaal|iedereen|collega[’']s|meneer|mevrouw|en",
  'wszystkim|pani?|i',
].join('|')
const REGARDS = [
  '(?:Best|Kind|Warm) regards|Regards|Best wishes|Yours (?:sincerely|faithfully|truly)|Sincerely',
  '(?:Viele|Liebe|Beste|Schöne|Herzliche|Freundliche) Grüße|Mit freundlichen Grüßen|Gruß',
  'Cordialement|Bien cordialement|Bien à (?:vous|toi)|Amicalement|À bientôt',
  'Saludos?(?: cordiales)?|Un (?:cordial saludo|saludo|abrazo)|Atentamente',
  'Abraços?|Atenciosamente|Até logo',
  '(?:Cari|Cordiali|Distinti|Gentili) saluti|Saluti|Un abbraccio|A presto',
  'Met vriendelijke groet(?:en)?|Groet(?:en|jes)?',
  'Pozdrawiam|Z poważaniem|Z wyrazami szacunku',
].join('|')
/** People also say these to somebody, as in "Danke, Herr Müller." */
const THANKS = [
  'Best|Many thanks|Thanks|Thank you|Cheers',
  'Danke(?: dir| Ihnen)?|Vielen Dank',
  'Merci',
  'Muchas gracias|Gracias',
  'Obrigad[oa]',
  'Grazie(?: mille)?',
  'Bedankt|Dank je',
  'Dzięki|Dziękuję',
].join('|')
/** "Thank you and best regards" */
const AND = `(?:(?:${THANKS}) (?:and|und|et|y|e|en|i) )?`

const GREETING = new RegExp(
  `^(?!(?:${REGARDS})[^\\p{L}])(?:(?<formal>(?:${FORMAL_GREETINGS})(?: [\\p{L}’'.-]+){1,4})|(?<hello>${GREETINGS})(?<comma>,?)(?<who>(?: (?:(?:${GREETED})(?![\\p{L}’'-])|\\p{Lu}[\\p{L}’'.-]*)){1,4}))(?<end>[,.!]) +(?=[¿¡]?\\p{L})`,
  'u',
)
/** "I have sent it. Thanks, Alex.", but not "No, thank you." */
const FAREWELL = new RegExp(
  `(?<!\\b(?:no|yes|fine|good|great|okay|well)(?=,))(?<end>[.!?…]|,(?!\n))\\s+(?:(?<regards>${AND}(?:${REGARDS}))|(?<thanks>${THANKS}))(?<mark>[,.!]?)(?<name>(?: (?!(?:${REGARDS}))[\\p{L}’'-]+){0,3})(?<last>[.!?]?)$`,
  'iu',
)
const NAME = /^\p{Lu}[\p{L}’'-]*(?: (?:[\p{L}’'-]+ )?\p{Lu}[\p{L}’'-]*)?$/u
/** Without a name, only these are sure to be meant so. */
const PLAIN =
  /^(?:.+ (?:and|und) )?(?:thanks|thank you|cheers|many thanks|best wishes|(?:best|kind|warm) regards|yours sincerely|(?:viele|liebe|beste|herzliche) grüße|mit freundlichen grüßen)$/i

/** Here a letter goes on small after its greeting, and its farewell has no comma. */
const GOES_ON_SMALL = ['de', 'pl']
const KEEPS_COMMA = ['es', 'pt']

const CHINESE_GREETING = /^([^，、。！]{0,12}(?:你好|您好)[，！])(?=\S)/u
/** "Dana 님, 메모 고마워요", but neither "부모님, 동생, 나" nor "오늘은 김 선생님, 내일은 박 과장이 발표합니다". */
const KOREAN_GREETING = /^((?!부모)[^\s,.!?]{1,12} ?님,) (?=\S)(?![^.]{0,12}님)/u
/** "田中さん、お疲れ様です", but neither "田中さん、山田さんと会います" nor "同様、". */
const JAPANESE_GREETING =
  /^((?!同様)[\p{sc=Han}\p{sc=Katakana}\p{sc=Latin}ー]{1,12}(?:さん|様)[、！])(?=\S)(?![^。]{0,12}(?:さん|様(?!で[すし])))/u
const CHINESE_FAREWELL = /(?<=[。！？])(祝好[，、。！])([^，、。！？]{1,12})[。]?$/u

/** A greeting stands on a line of its own, and so does a farewell with its name. */
export function asLetter(text: string, language = 'en'): string {
  const isSmall = GOES_ON_SMALL.includes(language)
  const greeted = text
    .replace(GREETING, (whole, ...found) => {
      const { formal, hello, comma, who, end } = found.at(-1) as Record<string, string | undefined>
      // "Hi, Dana" is written without a comma, "Bom dia, João" with one.
      const greeting = formal ?? `${hello}${KEEPS_COMMA.includes(language) ? comma : ''}${who}`
      // "Dear Mr. Jones is late" greets nobody.
      if (end === '.' && goesOn(`${greeting}.`, text.slice(whole.length))) return whole
      return `${greeting}${end === '!' ? '!' : ','}\n\n`
    })
    .replace(CHINESE_GREETING, '$1\n\n')
    .replace(JAPANESE_GREETING, '$1\n\n')
    .replace(KOREAN_GREETING, '$1\n\n')
  const greeting = greeted === text ? '' : greeted.slice(0, greeted.indexOf('\n'))
  const signed = greeted
    .replace(FAREWELL, (whole, ...found) => {
      const { end, regards, thanks, mark, name, last } = found.at(-1) as Record<string, string>
      const farewell = regards ?? thanks!
      const isSure = PLAIN.test(farewell)
      const by = name!.trim()
      // "Hi Tom, … thanks Anna." isn't said to Anna; "Hi all, … thanks Anna." may be.
      const isSigned = regards
        ? mark || isSure
        : (mark === ',' || / \p{Lu}/u.test(greeting)) && !by.includes(' ')
      // "Got it, thanks." is no letter.
      const isMeant = by
        ? isSigned && NAME.test(by) && !greeting.includes(by)
        : isSure && (regards || end !== ',')
      if (!isMeant || (last === '?' && end !== ',')) return whole
      const comma = isSmall && regards ? '' : ','
      // "Can you call me, thanks, Tom?"
      return `${end!.replace(',', last === '?' ? '?' : '.')}\n\n${capital(farewell)}${comma}${by && `\n${by}`}`
    })
    .replace(CHINESE_FAREWELL, '\n\n$1\n$2')
  return isSmall
    ? signed
    : signed.replace(/(?<=\n\n[¿¡]?)\p{Ll}(?!\p{Ll}*\p{Lu})/gu, (letter) => letter.toUpperCase())
}

/** "Hi Anna", "Bom dia, João," */
const GREETING_LINE = new RegExp(
  `^(?:${FORMAL_GREETINGS}|${GREETINGS})(?:,(?=.*,$))?(?<who>(?: [\\p{L}.’'-]+){0,3})[,.!]?$`,
  'u',
)
const FAREWELL_LINE = new RegExp(
  `^(?:${REGARDS}|${THANKS})(?: (?:again|so much|very much|in advance|all))?(?:,? \\p{Lu}[\\p{L}’'-]+)?[,.!]?$`,
  'u',
)
const THANKED = new RegExp(`^${AND}`, 'i')

/** Whether a line is nothing but a greeting, or a farewell. */
export const isGreeting = (line: string): boolean => GREETING_LINE.test(capital(line))
/** Whoever such a line greets: "Dr. Reed and Anna". */
export const greetedIn = (line: string): string =>
  GREETING_LINE.exec(capital(line))?.groups?.who?.trim() ?? ''
export const isFarewell = (line: string): boolean => FAREWELL_LINE.test(capital(line.replace(THANKED, '')))
