/*
 * Tries isOver's conditions against each other: a closing mark outweighs a following "for", words
 * that go on outweigh 900 ms, and a usual beginning outweighs a short pause.
 */
import { expect, it } from 'vitest'
import { isOver } from './unfinished'

it.each([
  ['The doors open at nine.', 'for everybody', 0, true],
  ['The doors open at nine', 'nobody was late', 900, true],
  ['The doors open at nine', 'nobody was late', 100, false],
  ['The doors open at nine', 'please wait', 100, true],
  ['Please wait', 'for me', 900, false],
  ['I went to the', 'station', 900, false],
])('tells whether "%s" ends before "%s" after %i ms', (sentence, next, pauseMs, is) => {
  expect(isOver(sentence, next, pauseMs)).toBe(is)
})
