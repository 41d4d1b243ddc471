/*
 * Guards the hand-kept tables against gaps, duplicates and wrong order. The fixed numbers here and
 * the count in DICTATION_GRADES have to change together with the tables.
 */
import { expect, test } from 'vitest'
import { GLOSSARY, glossaryTerm } from './glossary'
import { LOCALES } from './locales'
import { DICTATION_GRADES, DICTATION_LANGUAGES, dictationLanguage } from './spoken'

test('every term is told once, in every language or in English alone', () => {
  expect(new Set(GLOSSARY.map((term) => term.id)).size).toBe(38)
  for (const { id, en, keepEnglish, translations } of GLOSSARY) {
    if (keepEnglish) expect(translations, id).toBeUndefined()
    else {
      // Compares arrays, so the translations must stand in the same order as LOCALES, not just be
      // complete.
      expect(Object.keys(translations!), id).toEqual(LOCALES)
      expect(Object.values(translations!).every(Boolean), id).toBe(true)
      expect(translations!.en).toBe(en)
    }
  }
  expect(glossaryTerm('dictionary')?.translations?.['zh-Hant']).toBe('辭典')
})

test('the dictation languages are complete, in the order of their names', () => {
  const names = DICTATION_LANGUAGES.map((language) => language.name)
  // toSorted without a comparer goes by character code, not by the rules of a language.
  expect(names).toEqual(names.toSorted())
  expect(new Set(DICTATION_LANGUAGES.map((language) => language.code)).size).toBe(DICTATION_GRADES.count)
  const mixed = DICTATION_GRADES.mixedPairsVerified.flatMap((pair) => pair.split('+'))
  expect(mixed.filter((code) => !dictationLanguage(code))).toEqual([])
  const graded = (grade: string) => DICTATION_LANGUAGES.filter((language) => language.grade === grade).length
  // 52 and 10 make 62 of the 63 languages; Belarusian, with the weakest grade, is the last.
  expect([graded('great'), graded('good')]).toEqual([52, 10])
})
