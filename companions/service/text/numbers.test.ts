import { expect, it } from 'vitest'
import { withDigits } from './numbers'

it.each([
  ['we met at two thirty in nineteen ninety nine', 'we met at 2:30 in 1999'],
  ['twenty five people paid three hundred dollars', '25 people paid $300'],
  ['on the fourteenth of march, ten minutes late', 'on the 14th of march, ten minutes late'],
])('writes the numbers of "%s" as people do', (text, digits) => {
  expect(withDigits(text)).toBe(digits)
})
