import { capital } from './rules'

/** How letters begin and end in the languages of the interface. */
const GREETINGS = [
  'Hi|Hello|Hey|Dear|Good (?:morning|afternoon|evening)',
  'Hallo|Liebe[rs]?|Sehr geehrte[rs]?|Guten (?:Morgen|Tag|Abend)',
  'Bonjour|Bonsoir|Salut|Ch(?:er|ère)s?',
  'Hola|Estimad[oa]s?|Querid[oa]s?|Buen[oa]s (?:días|tardes|noches)',
  'Olá|Oi|Prezad[oa]s?|Car[oaie]|Bom dia|Boa (?:tarde|noite)',
  'Ciao|Salve|Buon(?:giorno|asera)|Gentile',
  'Hoi|Dag|Beste|Geachte|Goede(?:morgen|middag|navond)',
  'Cześć|Witaj|Dzień dobry|Drog[ai]|Szanown[ya]',
].join('|')
const FAREWELLS = [
  '(?:Best|Kind|Warm) regards|Regards|Best wishes|Best|Many thanks|Thanks|Thank you|Yours sincerely|Cheers',
  'Danke(?: dir| Ihnen)?|Vielen Dank|(?:Viele|Liebe|Beste|Schöne) Grüße|Mit freundlichen Grüßen|Gruß',
  'Merci|Cordialement|Bien à (?:vous|toi)|Amicalement|À bientôt',
  'Gracias|Muchas gracias|(?:Un )?saludos?|Un abrazo|Atentamente',
  'Obrigad[oa]|Abraços?|Atenciosamente|Até logo',
  'Grazie|Grazie mille|(?:Cordiali )?saluti|A presto',
  'Bedankt|Dank je|(?:Met vriendelijke )?groeten?|Groetjes',
  'Dzięki|Dziękuję|Pozdrawiam|Z poważaniem',
].join('|')

const GREETING = new RegExp(
  `^((?:${GREETINGS})),?((?: [\\p{L}’'.-]+){0,2} [\\p{L}’'-]+)([,.!]) +(?=\\p{L})`,
  'u',
)
const SIGNED = new RegExp(`(?<!\\s)\\s+(${FAREWELLS})[,.!] (\\p{Lu}[\\p{L}’'-]+)[.!]?$`, 'u')
/** As it is heard, without a comma or a name: only these are sure to be meant so, but not in "No, thank you." */
const PLAIN =
  /(?<!\b(?:no|yes|fine|good|great|okay|well))([.,?!])\s+(thanks|thank you|cheers|many thanks|best wishes|(?:best|kind|warm) regards|yours sincerely)[,.]?(?: (\p{L}[\p{L}’'-]+))?[.!]?$/iu

const CHINESE_OR_JAPANESE_GREETING = /^([^，、。！]{0,12}(?:你好|您好|さん|様)[，、！])(?=\S)/u
const CHINESE_OR_JAPANESE_FAREWELL =
  /(?<=[。！？])((?:谢谢|謝謝|祝好|ありがとうございます|ありがとう|よろしくお願いします)[，、。])([^，、。！？]{1,12})[。]?$/u

/** A greeting stands on a line of its own, and so does a farewell with its name. */
export function asLetter(text: string): string {
  const greeted = text
    .replace(
      GREETING,
      (_, greeting: string, name: string, end: string) => `${greeting}${name}${end === '!' ? '!' : ','}\n\n`,
    )
    .replace(CHINESE_OR_JAPANESE_GREETING, '$1\n\n')
  const greeting = greeted === text ? '' : greeted.slice(0, greeted.indexOf('\n'))
  const signed = greeted
    .replace(SIGNED, (whole, farewell: string, name: string) =>
      greeting.includes(name) ? whole : `\n\n${farewell},\n${name}`,
    )
    .replace(PLAIN, (whole, end: string, farewell: string, name?: string) =>
      name && greeting.includes(name)
        ? whole
        : `${end.replace(',', '.')}\n\n${capital(farewell.toLowerCase())},${name ? `\n${capital(name)}` : ''}`,
    )
    .replace(CHINESE_OR_JAPANESE_FAREWELL, '\n\n$1\n$2')
  return signed.replace(/(?<=\n\n)\p{Ll}(?!\p{Ll}*\p{Lu})/gu, (letter) => letter.toUpperCase())
}

const GREETING_LINE = new RegExp(`^(?:${GREETINGS})(?: [\\p{L}.’'-]+){0,3}[,.!]?$`, 'u')
const FAREWELL_LINE = new RegExp(
  `^(?:${FAREWELLS})(?: (?:again|so much|very much|in advance|all))?(?:,? \\p{Lu}[\\p{L}’'-]+)?[,.!]?$`,
  'u',
)

/** Whether a line is nothing but a greeting, or a farewell. */
export const isGreeting = (line: string): boolean => GREETING_LINE.test(capital(line))
export const isFarewell = (line: string): boolean => FAREWELL_LINE.test(capital(line))
