/*
 * Pins down which typed texts count as email addresses, alone and as a list.
 */
import { expect, test } from 'vitest'
import { addressesIn, looksLikeEmail } from './addresses'

test.each([
  ['ada@example.com', true],
  ['  ada@mail.example.co.uk ', true],
  ['a@b.c', true],
  ['ada@example', false],
  ['ada@.com', false],
  ['ada@example.', false],
  ['@example.com', false],
  ['ada@home@example.com', false],
  ['ada lovelace@example.com', false],
  ['', false],
])('%j looks like an address: %s', (text, expected) => {
  expect(looksLikeEmail(text)).toBe(expected)
})

test('a list of addresses counts only when every piece is one', () => {
  expect(addressesIn(' a@x.org ,b@x.org;\n c@x.org, ')).toEqual(['a@x.org', 'b@x.org', 'c@x.org'])
  expect(addressesIn('a@x.org, b@x')).toBeNull()
  // Separators alone leave no pieces, and that gives null rather than an empty list.
  expect(addressesIn(' ,; ')).toBeNull()
})
