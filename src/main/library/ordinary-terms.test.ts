/*
 * Checks with tables of examples which terms count as too ordinary for a dictionary and which
 * learned entries count as junk. Each row runs as a test of its own.
 */
import { expect, test } from 'vitest'
import { isBlockedDictionaryTerm, isLegacyLearnedJunk } from './ordinary-terms'

test.each([
  ...[
    '',
    ' - ',
    '2,500.00 $',
    '+1 (555) 010-0000',
    '...',
    'API',
    ' Google  Docs ',
    'follow-up',
    'cross-platform',
  ],
  ...['pre-launch', 'send the file', 'google chrome update', '没问题', '2FA'],
])('"%s" needs no place in a dictionary', (term) => {
  expect(isBlockedDictionaryTerm(term)).toBe(true)
})

// 'google docs link' passes though 'google docs' is blocked as a whole: 'docs' on its own is in
// none of the lists.
test.each(['e-mail', 'Kubernetes operator', 'google docs link', 'pgvector', 'John', 'Zoë', '北京'])(
  '"%s" may stand in a dictionary',
  (term) => {
    expect(isBlockedDictionaryTerm(term)).toBe(false)
  },
)

test.each([
  ['Ask User  Question', true],
  ['Reverse engineer anything', true],
  ['Jon → API', true],
  ['Jon → John', false],
  ['Jon → send', false],
  ['send', true],
  ['', false],
])('"%s" was learned without reason: %s', (entry, isJunk) => {
  expect(isLegacyLearnedJunk(entry)).toBe(isJunk)
})
