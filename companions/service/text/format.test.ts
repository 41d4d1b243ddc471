import type { Style } from '@ravvel/contract/dictation'
import { expect, it } from 'vitest'
import { changed } from './changes'
import { format, phrasesOf, rawOf } from './format'

/** Each phrase ends in a pause. */
const written = (phrases: string[], words?: string[], style?: Style) =>
  format(
    phrases.map((text) => ({ text, pauseMs: 900 })),
    words,
    style,
  )

it.each<[string[], string]>([
  [['um can you call me on friday', "i'm in new york"], "Can you call me on Friday? I'm in New York."],
  [['i went to the', 'the station and', 'then home'], 'I went to the station and then home.'],
  [['hello anna how are you', 'see you soon'], 'Hello Anna, how are you? See you soon.'],
  [['push it to git hub comma please new line thanks'], 'Push it to GitHub, please\nThanks.'],
  [
    ['we need first the milk second the bread and third some eggs'],
    'We need:\n1. The milk\n2. The bread\n3. Some eggs',
  ],
  [['shopping bullet point milk bullet point eggs'], 'Shopping\n• Milk\n• Eggs'],
  [
    ['the period was short and my first try was better than the second'],
    'The period was short and my first try was better than the second.',
  ],
  [['hello there'], 'Hello there.'],
  [['what a day'], 'What a day.'],
  [
    ['dear mr thompson', 'the boston office opens on the fourteenth of march', 'it may rain'],
    'Dear Mr Thompson, the Boston office opens on the 14th of March. It may rain.',
  ],
  [
    ['we met at two thirty in nineteen ninety nine', 'twenty five people paid three hundred dollars'],
    'We met at 2:30 in 1999. 25 people paid $300.',
  ],
])('writes %j as people write', (phrases, text) => {
  expect(written(phrases, ['GitHub'])).toBe(text)
})

const LETTER =
  'Hi Dana,\n\nThanks for the notes.\n\nTwo things before Friday:\n• Book the room\n• Send the agenda\n\nThanks,\nAlex'
const TASKS =
  'To do before the freeze:\n- [ ] Update the pricing page\n- [ ] Send Dana the launch checklist\n- [ ] Book the retro'

it.each<[string, string, string, Style['kind']?]>([
  ['de', 'Er kommt um fünf Uhr.', 'Er kommt um fünf Uhr.'],
  ['zh', '明天我们开会。', '明天我们开会。'],
  ['en', 'Hello, comma, how are you? Question mark.', 'Hello, how are you?'],
  ['en', 'Um, send the U.S. report to NASA, new line, thanks.', 'Send the U.S. report to NASA\nThanks.'],
  ['en', 'The trial period ends. See you then period.', 'The trial period ends. See you then.'],
  ['en', 'I need, first, git hub, second, eBay.', 'I need:\n1. GitHub\n2. EBay'],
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
  ['en', 'I went to the the. Station and then home', 'I went to the station and then home.'],
  ['en', 'Shopping, bullet-point, milk-bullet-point, eggs.', 'Shopping\n• Milk\n• Eggs'],
  ['de', 'Hallo Dana, bis Freitag. Danke, Alex.', 'Hallo Dana,\n\nBis Freitag.\n\nDanke,\nAlex', 'email'],
  [
    'de',
    'Zu tun: Brot kaufen, Anna anrufen und lesen.',
    'Zu tun:\n- [ ] Brot kaufen\n- [ ] Anna anrufen\n- [ ] Lesen',
  ],
])('keeps what a model wrote in "%s": %s', (language, said, text, kind = 'other') => {
  const phrases = said.split(/(?<=[.?!]) /).map((part) => ({ text: part, pauseMs: 200, language }))
  const style: Style = { kind, tone: 'neutral' }
  expect(format(phrases, ['GitHub'], style)).toBe(text)
  expect(format(phrasesOf(rawOf(phrases), language), ['GitHub'], style)).toBe(text)
})

it('lays out a letter and a list of tasks that were heard without a mark', () => {
  const heard = (text: string, kind: Style['kind']) =>
    format([{ text, pauseMs: 0 }], [], { kind, tone: 'neutral' })
  const letter =
    'hi dana thanks for the notes two things before friday book the room and send the agenda thanks alex'
  expect(heard(letter, 'email').split('\n').slice(-3)).toEqual(LETTER.split('\n').slice(-3))
  const tasks =
    'to do before the freeze update the pricing page send dana the launch checklist and book the retro'
  expect(heard(tasks, 'docs')).toBe(TASKS)
})

it('finds sentences in what is said without a pause between them', () => {
  const phrases = ['when you are there', 'i will call you', 'please wait', 'for me', 'can you bring the key']
  const said = phrases.map((text) => ({ text, pauseMs: 100 }))
  const text = format(said)
  expect(format(phrasesOf(rawOf(said)))).toBe(text)
  expect(text).toBe('When you are there, I will call you. Please wait for me. Can you bring the key?')
})

it('ends a sentence at a pause that two segments share', () => {
  const said = [
    { text: 'the doors open at nine', pauseMs: 100 },
    { text: '', pauseMs: 900 },
    { text: 'nobody was late', pauseMs: 0 },
  ]
  expect(format(said)).toBe('The doors open at nine. Nobody was late.')
})

it('spells the person’s own words as they do', () => {
  const words = ['Katherine', 'Ravvel', 'IT', 'GitHub Actions']
  expect(
    format(phrasesOf('Help is here. Please get push and ask for help.'), [
      'get push → git push',
      'help → assistance',
    ]),
  ).toBe('Assistance is here. Please git push and ask for assistance.')
  expect(written(['catherine says it is on git hub actions', 'ask ravel'], words)).toBe(
    'Katherine says it is on GitHub Actions. Ask Ravvel.',
  )
})

it('follows the kind of application and its tone', () => {
  const phrases = ['hi anna', "i can't come", 'best regards tom']
  const words = 'Hello Anna,\n\nI cannot come.\n\nBest regards,\nTom'
  expect(written(phrases, [], { kind: 'email', tone: 'formal' })).toBe(words)
  expect(written(['see you at nine'], [], { kind: 'messaging', tone: 'casual' })).toBe('See you at nine')
})

it.each([
  ['Please make this more formal.', "Hi Tom, I can't.", 'Hello Tom, I cannot.'],
  ['make it warmer and shorter', 'Hello Tom. I will really not be late.', "Hi Tom. I'll not be late."],
  ['turn this into a list', 'Milk, bread and eggs.', '• Milk\n• Bread\n• Eggs'],
  ['replace monday with friday', 'See you on Monday. Monday is fine.', 'See you on Friday. Friday is fine.'],
  ['change it to upper case', 'It is late.', 'IT IS LATE.'],
  ['sing it', 'It is late.', null],
])('edits as asked: "%s"', (instruction, text, result) => {
  expect(changed(text, instruction)).toBe(result)
})

it.each([' ', ',', '.', ' ,', '\n', 'the '])(
  'writes a row of 100,000 × "%s" without holding up everybody',
  (part) => {
    const raw = `first hello ${part.repeat(100_000 / part.length)}b second see you`
    const email: Style = { kind: 'email', tone: 'neutral' }
    const start = process.cpuUsage()
    for (const instruction of [
      '',
      'formal, no commas',
      'make it shorter',
      'make it a list',
      'one paragraph',
    ]) {
      changed(format(phrasesOf(raw)), instruction)
      changed(raw, instruction)
    }
    for (const language of ['en', 'de']) format(phrasesOf(`To do: ${raw}. Thanks, Tom.`, language), [], email)
    expect(process.cpuUsage(start).user / 1000).toBeLessThan(3000)
  },
)
