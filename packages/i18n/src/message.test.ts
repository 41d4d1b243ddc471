/*
 * Runs formatMessage over a table of texts, values and expected results, then parse over malformed
 * texts with the error that each must raise. The plural fixtures serve several rows, so that one
 * text is seen with different counts and, for the days, in a second language. Expected texts hold
 * the exact output of Intl, including separators and the no-break space before a German percent
 * sign.
 */
import { expect, test } from 'vitest'
import { formatMessage, parse } from './message'

const days = '{count, plural, one {# day} other {# days}}'
/**
 * With offset 1, "=0" and "=1" compare with n itself, while "one" and "#" use n - 1: for n = 2
 * that is 1, so "You and 1 guest".
 */
const guests =
  '{n, plural, offset:1 =0 {Nobody} =1 {Only you} one {You and # guest} other {You and # guests}}'
/**
 * Polish takes "few" for 2 and also for 1234, which ends in 4 but not in 14; 5 takes "many" and
 * the fraction 1.5 takes "other".
 */
const dni = '{count, plural, one {# dzień} few {# dni} many {# dni (many)} other {# dnia}}'

// Dates are built from local parts, with months counted from 0, and formatted in the local zone,
// so these rows don't depend on where they run.
test.each<[message: string, values: Record<string, unknown>, text: string, locale?: string]>([
  ["It''s", {}, "It's"],
  ["don't", {}, "don't"],
  ["'{name}'", {}, '{name}'],
  ["'{a''b}'", {}, "{a'b}"],
  ["'{open", {}, '{open'],
  ["# '#' done", {}, "# '#' done"],
  ['', {}, ''],
  [days, { count: 1 }, '1 day'],
  [days, { count: 1234 }, '1,234 days'],
  [days, {}, '0 days'],
  [days, { count: 1 }, '1 days', 'ja'],
  [dni, { count: 1 }, '1 dzień', 'pl'],
  [dni, { count: 2 }, '2 dni', 'pl'],
  [dni, { count: 5 }, '5 dni (many)', 'pl'],
  [dni, { count: 1.5 }, '1,5 dnia', 'pl'],
  [dni, { count: 1234 }, '1234 dni', 'pl'],
  [guests, { n: 0 }, 'Nobody'],
  [guests, { n: 1 }, 'Only you'],
  [guests, { n: 2 }, 'You and 1 guest'],
  ['{n, selectordinal, one {#st} two {#nd} few {#rd} other {#th}}', { n: 22 }, '22nd'],
  ["{n, plural, other {'#' and # {who}}}", { n: 3, who: 'Dana' }, '# and 3 Dana'],
  ['{n, plural, other {{who, select, a {#} other {#}}}}', { n: 3, who: 'a' }, '#'],
  ['{who, select, a {A} other {others}}', {}, 'others'],
  ['{who, select, a {A} other {others}}', { who: 'constructor' }, 'others'],
  ['{x} {constructor} {yes}', { x: null, yes: true }, '{x} {constructor} true'],
  ['{x}', { x: 12345.6789 }, '12.345,679', 'de'],
  ['{x, number}', {}, '0'],
  ['{x, number, integer} {x, number, nothing}', { x: 2.5 }, '3 2.5'],
  ['{x, number, percent}', { x: 0.25 }, '25\u00a0%', 'de'],
  ['{x}, {x, date}, {x, date, short}', { x: new Date(2026, 1, 3) }, 'Feb 3, 2026, Feb 3, 2026, 2/3/26'],
  ['{x, time, full}', { x: new Date(2026, 1, 3, 14, 5).getTime() }, '14:05', 'de'],
])('%s with %j', (message, values, text, locale = 'en') => {
  expect(formatMessage(locale, message, values)).toBe(text)
})

test.each([
  ['a}b', 'Unexpected "}" at 1'],
  ['{}', 'Empty argument at 1'],
  ['{n x}', 'Expected "," after {n'],
  ['{n, number integer}', 'Expected "}"'],
  ['{n, number, integer', 'Missing "}"'],
  ['{n, plural one {x}}', 'Expected "," after plural'],
  ['{n, plural, one {x}}', 'plural needs an "other" option'],
  ['{n, plural, other {x', 'Missing "}"'],
  ["{n, plural, other {'{x}}", 'Missing "}"'],
  ['{n, plural, other {x}', 'Expected an option key'],
  ['{n, plural, other x}', 'Expected "{" after other'],
  ['{n, currency}', 'Unknown argument type "currency"'],
])('%s is refused: %s', (message, error) => {
  // toThrow with a string looks for a part of the message, here the reason followed by the whole
  // source text.
  expect(() => parse(message)).toThrow(`${error} in: ${message}`)
})
