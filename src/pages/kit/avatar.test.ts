// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { type AvatarShape, initials } from './avatar'

// Covers punctuation before a word, a name without letters that falls back to the email, and an
// emoji of several code points that must stay whole.
test.each<[string | null, string | null, AvatarShape, string]>([
  ['north star team', null, 'circle', 'NT'],
  ['north star team', null, 'rounded', 'N'],
  ['“Ada” (she)', null, 'circle', 'AS'],
  ['.', 'bo@example.com', 'circle', 'B'],
  ['👩‍🚀 Lab', null, 'rounded', '👩‍🚀'],
  [null, null, 'circle', '?'],
])('%s, %s as a %s picture', (name, email, shape, letters) => {
  expect(initials(name, email, shape)).toBe(letters)
})
