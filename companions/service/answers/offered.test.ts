/*
 * Takes the questions offered in each locale but English, fills their placeholders, and expects
 * `inEnglish` to give back the English catalog's text for the same key, filled alike.
 */
import { readFileSync } from 'node:fs'
import { LOCALES } from '@ravvel/i18n'
import { expect, it } from 'vitest'
import { EN } from '../../../src/shared/i18n/catalog'
import { inEnglish } from './offered'

const catalogs = new URL('../../../src/shared/i18n/catalog/', import.meta.url)
const isOffered = (key: string) => /^(?:notes\.ask\.(?:try|tryAll|chip|next)|listenask\.try)\./.test(key)
/**
 * `$5` stays as it is here: a string pattern has no groups to put in its place.
 */
const filled = (text: string) => text.replace('{owner}', 'Mr. O’Neil').replace('{topic}', 'prices for $5')

it.each(LOCALES.filter((code) => code !== 'en'))('knows what the application offers to ask in %s', (code) => {
  const groups = ['notes', 'listenask'].map((group) =>
    JSON.parse(readFileSync(new URL(`${code}/${group}.json`, catalogs), 'utf8')),
  )
  const texts: Record<string, string> = Object.assign({}, ...groups)
  const offered = Object.keys(texts).filter(isOffered)
  // Without this, a pattern that matches no key would compare two empty lists and pass.
  expect(offered.length).toBeGreaterThan(20)
  const known = offered.map((key) => [key, inEnglish(filled(texts[key]!))])
  expect(known).toEqual(offered.map((key) => [key, filled(EN[key]!)]))
})
