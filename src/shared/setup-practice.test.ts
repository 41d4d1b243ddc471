/*
 * Pins when a spoken practice passes, when it counts as missed and when as badly formatted. The
 * locale decides which rules a case meets: in English the expected words and the layout are
 * judged, elsewhere the names, the number of letters and the layout. The tables share a few sample
 * texts and derive the failing ones from them, so a change to a sample shifts several cases at
 * once.
 */
import { LOCALES } from '@ravvel/i18n'
import { afterEach, expect, it } from 'vitest'
import { setLocale } from './i18n'
import { type PracticeText, practiceChecklist, practiceProblem } from './setup-practice'

// The locale outlives a test. Without this reset, an English case that ran after a German one
// would be judged by its shape and not by its words.
afterEach(() => setLocale('en'))

const MISSED = 'Ravvel didn’t catch the practice.'
const FORMAT = 'Ravvel couldn’t format the practice.'

/**
 * Holds all six details of the letter; more than three must be heard.
 */
const EMAIL: PracticeText = {
  raw: 'hi dana thanks for the notes two things before friday book the room and send the agenda thanks alex',
  formatted:
    'Hi Dana,\n\nThanks for the notes. Two things before Friday:\n\n• Book the room\n• Send the agenda\n\nThanks,\nAlex',
}
const LIST: PracticeText = {
  raw: 'to do before the freeze update the pricing page send dana the launch checklist and book the retro',
  formatted:
    'To do before the freeze:\n- [ ] Update the pricing page\n- [ ] Send Dana the launch checklist\n- [ ] Book the retro',
}

/**
 * Loses only Dana to the recogniser: five of six details are left.
 */
const MISHEARD: PracticeText = {
  raw: 'Hydena thanks for the notes to things before Friday, but the room and send the agenda thanks, Alex.',
  formatted:
    'Hydena thanks for the notes to things before Friday, but the room and send the agenda.\n\nThanks,\nAlex',
}

/**
 * Takes the words out of both texts. The pattern needs its g flag to remove more than the first
 * match, and i because the formatted text has capitals.
 */
const without = ({ raw, formatted }: PracticeText, words: RegExp): PracticeText => ({
  raw: raw.replace(words, ''),
  formatted: formatted.replace(words, ''),
})
/**
 * Leaves what was heard untouched, so that a failure can only come from the formatted text.
 */
const formatted = (text: PracticeText, from: string | RegExp, to: string): PracticeText => ({
  ...text,
  formatted: text.formatted.replace(from, to),
})

// Half isn't most: the letter without three of its six details is missed, while the list without
// one of five passes.
it.each<[string, string, PracticeText, string | null]>([
  ['the letter', 'email', EMAIL, null],
  ['the list', 'list', LIST, null],
  ['a letter that was misheard here and there', 'email', MISHEARD, null],
  ['a list of which one task was misheard', 'list', without(LIST, /retro/gi), null],
  ['numbers in place of boxes', 'list', formatted(LIST, /- \[ \]/g, '1.'), null],
  ['half of the letter', 'email', without(EMAIL, /dana|notes|friday/gi), MISSED],
  ['the other text', 'email', LIST, MISSED],
  ['nothing', 'list', { raw: '', formatted: '' }, MISSED],
  ['a text that nobody polished', 'email', { ...EMAIL, fallback: true }, FORMAT],
  ['a letter in one line', 'email', { ...EMAIL, formatted: EMAIL.raw }, FORMAT],
  ['a list in one line', 'list', { ...LIST, formatted: LIST.raw }, FORMAT],
])('in English, %s', (_what, kind, text, problem) => {
  expect(practiceProblem(kind, text)).toBe(problem)
})

const GERMAN: PracticeText = {
  raw: 'hallo dana danke für die notizen zwei dinge vor freitag danke alex',
  formatted: 'Hallo Dana,\n\ndanke für die Notizen.\n\nDanke\nAlex',
}

// Thirteen letters are too few for the names alone. "danae" is no match for Dana, but Alex still
// stands. Two items would do in English; here it takes three.
it.each<[string, string, PracticeText, string | null]>([
  ['a letter', 'email', GERMAN, null],
  [
    'names as Japanese writes them',
    'email',
    {
      raw: 'ダナさん、メモをありがとう。会議室の予約と議題の送付をお願いします。アレックス',
      formatted: 'ダナさん\n\nメモをありがとう。\n\nアレックス',
    },
    null,
  ],
  ['a list of four', 'list', { ...LIST, formatted: `${LIST.formatted}\n- [ ] Rest` }, null],
  ['the names alone', 'email', { ...GERMAN, raw: 'dana alex danke' }, MISSED],
  ['one name that was misheard', 'email', { ...GERMAN, raw: GERMAN.raw.replace('dana', 'danae') }, null],
  ['other people’s names', 'email', { ...GERMAN, raw: GERMAN.raw.replace(/dana|alex/g, '$&e') }, MISSED],
  ['a letter in one paragraph', 'email', formatted(GERMAN, /\n+/g, ' '), FORMAT],
  ['a list of two', 'list', formatted(LIST, /\n- .*$/, ''), FORMAT],
])('in other languages, only the shape counts: %s', (_what, kind, text, problem) => {
  // Set without texts, so the sentences expected are still the English ones.
  setLocale('de')
  expect(practiceProblem(kind, text)).toBe(problem)
})

it('finds a list’s title and items, whatever marks them', () => {
  // "-five" has no space after its marker, so it is no item.
  const text = 'To do:\n\n- [x] one\n* two\n• three\n4) four\n-five'
  expect(practiceChecklist(text)).toEqual({ title: 'To do', items: ['one', 'two', 'three', 'four'] })
  expect(practiceChecklist('1. one').title).toBeNull()
})

it.each(LOCALES.filter((code) => code !== 'en'))('whoever reads out what %s shows passes', async (code) => {
  const { default: texts } = await import(`./i18n/catalog/${code}/setup.json`)
  setLocale(code, texts)
  const raw = texts['setup.practice.prompt.email']
  const formatted = texts['setup.visuals.mail.sampleBody']
  expect(practiceProblem('email', { raw, formatted })).toBeNull()
  const list = texts['setup.practice.prompt.list']
  // The prompt as third item brings both the name and the count that the shape needs.
  const tasks = `- [ ] a\n- [ ] b\n- [ ] ${list}`
  expect(practiceProblem('list', { raw: list, formatted: tasks })).toBeNull()
})
