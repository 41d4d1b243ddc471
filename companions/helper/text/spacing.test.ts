import { expect, it } from 'vitest'
import { apart } from './spacing'

it.each([
  ['Thank you.', 'See you soon.', ' '],
  ['Thank you,', '“Ada” said', ' '],
  ['the', 'quick fox', ' '],
  ['Thank you. ', 'See you', ''],
  ['Thank you.\n', 'See you', ''],
  ['', 'Hello', ''],
  ['see (', 'below', ''],
  ['Thank you', ', really', ''],
  ['@', 'ada', ''],
  ['/', 'compact', ''],
  ['你好。', '谢谢', ''],
  ['谢谢', '你', ''],
])('keeps %j and %j apart with %j', (before, after, space) => {
  expect(apart(before, after)).toBe(space)
})
