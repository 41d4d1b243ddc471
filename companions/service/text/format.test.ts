/*
 * Pins down how dictated phrases become a finished text: spoken marks, layout of letters and
 * lists, the person's own words, and tone, in several languages. Expected texts are compared
 * exactly, so a blank or a capital too many fails. Many tables set a case that has to change
 * beside a similar one that must not, because a wrong correction is as much a failure as a missed
 * one. Most of them go through `phrasesOf` and `format`; two call the tone functions directly, and
 * the last one measures processor time over formatting, wishes and edits together.
 */
import type { Style } from '@ravvel/contract/dictation'
import { LOCALES } from '@ravvel/i18n'
import { expect, it } from 'vitest'
import { setLocale } from '../../../src/shared/i18n'
import { practiceProblem } from '../../../src/shared/setup-practice'
import { edited } from './edits'
import { format, phrasesOf, rawOf } from './format'
import { casual, formal } from './tones'
import { asWished } from './wishes'

/**
 * This letter and the task list below are each expected from two dictations, one with a colon
 * before the items and one with commas only. The layout must not depend on which marks the speech
 * model happened to choose.
 */
const LETTER =
  'Hi Dana,\n\nThanks for the notes.\n\nTwo things before Friday:\n• Book the room\n• Send the agenda\n\nThanks,\nAlex'
const TASKS =
  'To do before the freeze:\n- [ ] Update the pricing page\n- [ ] Send Dana the launch checklist\n- [ ] Book the retro'

// The fourth value is the kind of application and falls back to "other". Neighbouring rows guard
// against taking words for commands: "See you then period." ends with a spoken mark, "The trial
// period" doesn't; "first, git hub, second, eBay" is a list, "First, second, and third prizes"
// isn't.
it.each<[string, string, string, Style['kind']?]>([
  ['de', 'Er kommt um fünf Uhr.', 'Er kommt um fünf Uhr.'],
  ['zh', '明天我们开会。', '明天我们开会。'],
  ['en', 'Hello, comma, how are you? Question mark.', 'Hello, how are you?'],
  ['en', 'One more thing see monday.com on monday', 'One more thing see monday.com on Monday.'],
  ['en', 'Um, send the U.S. report to NASA, new line, thanks.', 'Send the U.S. report to NASA\nThanks.'],
  ['en', 'The trial period ends. See you then period.', 'The trial period ends. See you then.'],
  [
    'en',
    'The period was short, and my first try was better than the second.',
    'The period was short, and my first try was better than the second.',
  ],
  ['en', 'I need, first, git hub, second, eBay.', 'I need:\n1. GitHub\n2. eBay'],
  [
    'en',
    'Hi Dana, thanks for the notes. Two things before Friday: book the room and send the agenda. Thanks, Alex.',
    LETTER,
    'email',
  ],
  [
    'en',
    'To do before the freeze: update the pricing page, send Dana the launch checklist, and book the retro.',
    TASKS,
  ],
  [
    'en',
    'Hi, Dana. Thanks for the notes, two things before Friday, book the room and send the agenda, thanks, Alex.',
    LETTER,
    'email',
  ],
  [
    'en',
    'To do before the freeze, update the pricing page, send Dana the launch checklist and book the retro.',
    TASKS,
  ],
  [
    'en',
    'Thanks. To do today. Call Tom. And book a table. See you.',
    'Thanks.\n\nTo do today:\n- [ ] Call Tom\n- [ ] Book a table\n\nSee you.',
  ],
  [
    'en',
    'To do this well, call Tom, write to Anna and wait.',
    'To do this well, call Tom, write to Anna and wait.',
  ],
  [
    'en',
    'We should leave the car at home. Because the garage is closed on Monday,',
    'We should leave the car at home because the garage is closed on Monday.',
  ],
  [
    'en',
    'Good-bye until to-morrow. Some one took the Usb stick.',
    'Goodbye until tomorrow. Someone took the USB stick.',
  ],
  ['en', "I don't know. Erm, maybe. It was, um, late.", "I don't know. Maybe. It was late."],
  ['en', 'This new line is long. He has colon cancer.', 'This new line is long. He has colon cancer.'],
  [
    'en',
    'Anna finished first, and Tom finished second in the race.',
    'Anna finished first, and Tom finished second in the race.',
  ],
  ['en', 'First, second, and third prizes are gone.', 'First, second, and third prizes are gone.'],
  ['en', 'I just wanted to say thank you.', 'I just wanted to say thank you.', 'email'],
  ['en', 'More tea? No, thank you.', 'More tea? No, thank you.', 'email'],
  ['en', 'I went to the the. Station and then home', 'I went to the station and then home.'],
  ['en', 'I spoke with Tom and. Priya, too.', 'I spoke with Tom and Priya, too.'],
  ['en', "You don't have to. It's fine.", "You don't have to. It's fine."],
  ['en', 'Shopping, bullet-point, milk-bullet-point, eggs.', 'Shopping\n• Milk\n• Eggs'],
  ['de', 'Hallo Dana, bis Freitag. Danke, Alex.', 'Hallo Dana,\n\nbis Freitag.\n\nDanke,\nAlex', 'email'],
  [
    'de',
    'Zu tun: Brot kaufen, Anna anrufen und lesen.',
    'Zu tun:\n- [ ] Brot kaufen\n- [ ] Anna anrufen\n- [ ] Lesen',
  ],
])('keeps what a model wrote in "%s": %s', (language, said, text, kind = 'other') => {
  // Splits behind a closing mark and keeps the mark with its part. That cuts after abbreviations,
  // too: "Um, send the U.S. report" arrives as "Um, send the U.S." and "report …", so phrases that
  // end in the middle of a sentence are covered as well.
  const phrases = said.split(/(?<=[.?!]) /).map((part) => ({ text: part, pauseMs: 200, language }))
  const style: Style = { kind, tone: 'neutral' }
  expect(format(phrases, ['GitHub'], style)).toBe(text)
  // The same text has to come out after the phrases were turned into one raw string and read back
  // from it, with nothing else handed over but the language.
  expect(format(phrasesOf(rawOf(phrases), language), ['GitHub'], style)).toBe(text)
})

it.each(LOCALES.filter((code) => code !== 'en'))(
  'lays out what people read aloud while they set Ravvel up in %s',
  async (code) => {
    const { default: texts } = await import(`../../../src/shared/i18n/catalog/${code}/setup.json`)
    setLocale(code, texts)
    for (const kind of ['email', 'list']) {
      const raw: string = texts[`setup.practice.prompt.${kind}`]
      // The kinds of practice aren't all kinds of a style: "email" is used as it is, the list is
      // formatted as for "docs".
      const style: Style = { kind: kind === 'email' ? 'email' : 'docs', tone: 'neutral' }
      expect(practiceProblem(kind, { raw, formatted: format(phrasesOf(raw, code), [], style) })).toBeNull()
    }
  },
)

it('gives a text of earlier versions capitals and a full stop', () => {
  const raw = "call me on friday, please. i'm at home"
  // Called without a language, words or a style, so this also holds the defaults in place.
  expect(format(phrasesOf(raw))).toBe("Call me on Friday, please. I'm at home.")
})

it('spells the person’s own words as they do', () => {
  const words = ['Katherine', 'Ravvel', 'IT', 'GitHub Actions']
  // Left of the arrow is what is heard, right of it what is written. The replacement takes its
  // capital from its place: "Help" at the start becomes "Assistance", the later "help" becomes
  // "assistance".
  expect(
    format(phrasesOf('Help is here. Please get push and ask for help.'), [
      'get push → git push',
      'help → assistance',
    ]),
  ).toBe('Assistance is here. Please git push and ask for assistance.')
  // "it" stays small although "IT" is among the words, while "Catherine" and "ravel" are corrected
  // to the spellings in the list.
  expect(format(phrasesOf('Catherine says it is on git hub actions. Ask ravel.'), words)).toBe(
    'Katherine says it is on GitHub Actions. Ask Ravvel.',
  )
})

it('takes no common word for one of the person’s that sounds like it', () => {
  const words = [
    'Ann',
    'Phil',
    'Inn',
    'OFF',
    'IT',
    'Rose',
    'Katherine',
    'Ravvel',
    'Wi-Fi',
    'e-mail → email',
    'Jon → John',
  ]
  // Each of these sentences contains sound-alikes of the list: "An" and "Ann", "off" and "OFF",
  // "Fill" and "Phil", "in" and "Inn", "rose" and "Rose".
  const said = 'An apple fell off it. Fill in the form. The sun rose.'
  expect(format(phrasesOf(said), words)).toBe(said)
  // The same list still has to work where no common word is in the way; otherwise the check above
  // would pass with the matching switched off.
  expect(format(phrasesOf('E-mail Jon, ask catherine, and try ravel on wi-fi.'), words)).toBe(
    'Email John, ask Katherine, and try Ravvel on Wi-Fi.',
  )
  expect(format(phrasesOf('This is an apple.'), ['Ann → Anne'])).toBe('This is an apple.')
})

// The pattern marks the one stretch that may change and the last value is what replaces it. In the
// Italian row it matches the empty end and inserts nothing, so that text must stay whole.
it.each([
  ['en', 'This is a test. See a Ana, if one is in. Ask on github.com or git hub.', /git hub/, 'GitHub'],
  ['en', 'Mail Sam at example dot com, please.', /Sam at example dot com/, 'sam@example.com'],
  ['en', 'Mail Tom eighty-four at example.com.', /Tom .+\.com/, 'tom84@example.com'],
  ['en', 'Mail Anna at example.com.', /Anna .+\.com/, 'anna@example.com'],
  ['es', 'Llama a Ana y a Anna. Ve a la casa, todo el mundo.', /Anna/, 'Ana'],
  ['it', 'Marco e Elena sono qui.', /$/, ''],
  ['de', 'Seit Jahren zieht es Anna in die Stadt, seit sie git-hub kennt.', /git-hub/, 'GitHub'],
  ['de', 'Schreib an sam ät example Punkt com.', /sam ät example Punkt com/, 'sam@example.com'],
])('writes the person’s words only where they were surely heard (%s): %s', (language, said, heard, word) => {
  // Chosen to tempt the matching: "is a" resembles "Isa", "in die" resembles "Indie", "Seit"
  // resembles "Zeit", and "la" and "el mundo" differ from their entries only in capitals.
  const words = [
    'Ana',
    'Elena',
    'Isa',
    'Zeit',
    'Indie',
    'LA',
    'iPhone',
    'GitHub',
    'El Mundo',
    'sam@example.com',
    'tom84@example.com',
    'anna@example.com',
  ]
  expect(format(phrasesOf(said, language), words)).toBe(said.replace(heard, word))
})

it('follows the kind of application and its tone', () => {
  const letter = phrasesOf("Hi Anna, I can't come. Best regards, Tom.")
  const words = 'Hello Anna,\n\nI cannot come.\n\nBest regards,\nTom'
  expect(format(letter, [], { kind: 'email', tone: 'formal' })).toBe(words)
})

// A capital goes only where the word is surely no name. "New York" keeps its own while "New shoes"
// loses it, and "Will he come?" begins small although "Will" is one of the person's words. German
// "Sie" stays, because a small one would mean somebody else.
it.each([
  [
    'en',
    'Hi Dana, thanks, I’m late. OK? Dr. Lee and ravel wait. Priya, too. Best, Sam.',
    'Hi Dana,\n\nthanks, I’m late. OK? Dr. Lee and Ravvel wait. Priya, too.\n\nBest,\nSam',
  ],
  ['en', 'Ravel works. The rest, too.', 'Ravvel works. the rest, too.'],
  ['en', 'New York is great. New shoes.', 'New York is great. new shoes.'],
  ['en', 'One drive is full. Will he come? E-mail him.', 'One Drive is full. will he come? e-mail him.'],
  ['de', 'Häuser sind teuer. Sie haben recht.', 'Häuser sind teuer. Sie haben recht.'],
  ['en', 'Come at nine a.m. Please be on time.', 'come at 9 am. please be on time.'],
  ['es', 'Ayer llamó el Sr. García. ¿Vienes tú?', 'ayer llamó el Sr. García. ¿vienes tú?'],
  ['es', 'Begoña viene. Todos vienen.', 'Begoña viene. todos vienen.'],
  ['pt', 'Bom dia, gente, a reunião acabou.', 'Bom dia, gente,\n\na reunião acabou.'],
  ['fr', 'Pierre arrive. Tu viens ?', 'Pierre arrive. tu viens ?'],
  ['pl', 'Żaden problem. Anna też idzie.', 'żaden problem. Anna też idzie.'],
  ['it', 'Roma è bella. Che ne pensi?', 'Roma è bella. che ne pensi?'],
  ['fr', 'Microsoft a appelé. C’est bon.', 'Microsoft a appelé. c’est bon.'],
  [
    'es',
    'El Salvador ganó. Lisboa también. El partido acabó.',
    'El Salvador ganó. Lisboa también. el partido acabó.',
  ],
  ['nl', 'Philips belde. Kom je?', 'Philips belde. kom je?'],
  ['ja', 'Slackで送ります。', 'Slackで送ります。'],
])('begins the sentences of a casual text small where that is sure (%s): %s', (language, said, text) => {
  expect(
    format(phrasesOf(said, language), ['Ravvel', 'Begoña', 'One Drive', 'Will'], {
      kind: 'email',
      tone: 'casual',
    }),
  ).toBe(text)
})

// Short forms stay in questions, since "Why do not we meet?" would be wrong, but are written out
// in statements. "Thanks to Tom" gives a cause and no thanks, and "Hi" counts as a greeting only
// at the start of a line, not in "Hi-Fi" or "He says Hi."
it.each([
  [
    'Why don’t we meet? Isn’t Friday better? It isn’t the end.',
    'Why don’t we meet? Isn’t Friday better? It is not the end.',
  ],
  [
    'Many thanks for the report. Thanks to Tom we’re done, thanks.',
    'Many thanks for the report. Thanks to Tom we are done, thanks.',
  ],
  [
    'Why didn’t management tell us? Aren’t dogs allowed? Don’t wait.',
    'Why didn’t management tell us? Aren’t dogs allowed? Do not wait.',
  ],
  ['Thanks for the report. Thanks a lot!', 'Thank you for the report. Thank you very much!'],
  [
    'The Hi-Fi shop can’t open. He says Hi.\nHi Tom, it won’t.',
    'The Hi-Fi shop cannot open. He says Hi.\nHello Tom, it will not.',
  ],
])('writes formal English: %s', (text, result) => {
  expect(formal(text)).toBe(result)
})

// At the end of a clause, as in "who they are", a short form is impossible, and in "Tom and you
// are late" it would tie the verb to "you" alone.
it.each([
  'We know who they are. He is taller than I am. Yes, I will.',
  'Tell me where you are now, and how old you are today.',
  'Tom and you are late. Both of you are late.',
  'Many thank you letters came. Dear Mr. Jones was there.',
])('shortens nothing that has to stay long: %s', (text) => {
  expect(casual(text)).toBe(text)
})

it.each([' ', ',', '.', ' ,', '\n', 'the '])(
  'writes a row of 100,000 × "%s" without holding up everybody',
  (part) => {
    // The row is 100,000 characters long whatever the part: 100,000 blanks, but 25,000 times "the
    // ". A pattern that starts again at every character and runs to the end would need billions of
    // steps. "see" stands behind the row, so the instructions about that word have to get past it.
    const raw = `first hello ${part.repeat(100_000 / part.length)}b second see you`
    const email: Style = { kind: 'email', tone: 'neutral' }
    const start = process.cpuUsage()
    // The raw text is tried as well, because formatting may shorten the row, as it does with a
    // doubled "the".
    const texts = [format(phrasesOf(raw)), raw]
    for (const instruction of [
      '',
      'formal, no commas',
      'make it shorter',
      'make it a list',
      'one paragraph',
      'friendlier',
      'delete the last sentence',
      'delete the word see',
      'add a comma after see',
      'no exclamation marks',
    ]) {
      for (const text of texts) {
        asWished(text, instruction)
        edited(text, instruction)
      }
    }
    for (const language of ['en', 'de']) format(phrasesOf(`To do: ${raw}. Thanks, Tom.`, language), [], email)
    // Processor time comes in microseconds, so this allows three seconds for everything above: ten
    // instructions on two texts through two functions, which is forty calls, and three calls of
    // `format`. Time spent waiting while other programs run doesn't count.
    expect(process.cpuUsage(start).user / 1000).toBeLessThan(3000)
  },
)
