/*
 * Pins down how dictionary text turns into entries, from a single stored line up to whole imports,
 * and how CSV text splits into records on the way. Each table runs its inputs through one shared
 * test body. The last table ties the translated import hints to the header words that the parser
 * knows, so changing one without the other fails here.
 */
import { parseCsvRecords } from '@ravvel/contract/csv'
import { expect, test } from 'vitest'
import { formatCorrectionEntry, parseDictionaryEntry, parseDictionaryImport } from './library'

// The arrow counts only with a space on both sides and text around it; null marks a text that
// stays one term. The first arrow splits, so "a → b → c" corrects "a" to "b → c".
test.each([
  ['teh → the', ['teh', 'the']],
  ['a → b → c', ['a', 'b → c']],
  ['teh→the', null],
  ['teh -> the', null],
  [' → the', null],
  ['teh →  ', null],
  ['pgvector', null],
])('reads the entry "%s"', (text, sides) => {
  const [wrong, right] = sides ?? []
  expect(parseDictionaryEntry(text)).toEqual(
    sides ? { isCorrection: true, wrong, right } : { isCorrection: false, term: text },
  )
  if (sides) expect(formatCorrectionEntry(` ${wrong}`, `${right} `)).toBe(text)
})

test.each([
  ['', []],
  ['\uFEFFa,b\r\nc\rd\n', [['a', 'b'], ['c'], ['d']]],
  ['a,\n\n,b', [['a', ''], [''], ['', 'b']]],
  ['"Smith, ""J""",x "y"\n"two\nlines" more', [['Smith, "J"', 'x "y"'], ['two\nlines more']]],
  ['"",b\n"open, ""and', [['', 'b'], ['open, "and']]],
])('reads the records of %j', (text, records) => {
  expect(parseCsvRecords(text)).toEqual(records)
})

/**
 * Exactly the longest length allowed, so one more "x" gets the line dropped.
 */
const long = 'x'.repeat(100)

// Duplicates are found regardless of case, and the first spelling stays. A row with an empty first
// cell, such as ",beta", yields nothing. In the paste that starts with a blank line, "Words" is
// kept because only the very first line is checked for a list header.
test.each([
  ['csv', 'Misspelling,Correct\nteh,the', ['teh → the']],
  ['csv', '\uFEFFWords\nalpha\n Alpha \n,beta\n"Smith, John"\na -> b', ['alpha', 'Smith, John', 'a → b']],
  ['csv', 'Wrong;Right\r\nseit;Zeit\r\n"a;b";', ['seit → Zeit', 'a;b']],
  ['csv', 'teh\tthe\nRuiz, Ana', ['teh → the', 'Ruiz, Ana']],
  ['text', 'one, two\nteh -> the\r\n\nfoo  bar', ['one, two', 'teh → the', 'foo bar']],
  ['text', `${long}\n${long}x`, [long]],
  ['paste', '\nWords\none, "two",\nwrng -> wrong', ['Words', 'one', 'two', 'wrng → wrong']],
  ['paste', '"wrong",right\nteh,the', ['teh → the']],
  ['paste', 'Vocabulary\nalpha', ['alpha']],
  ['paste', '\nteh\tthe\n\tbeta\t\none; two', ['teh → the', 'beta', 'one; two']],
  ['paste', 'wrong\tright\nteh\tthe', ['teh → the']],
] as const)('imports from %s %j', (mode, text, entries) => {
  expect(parseDictionaryImport(text, mode)).toEqual(entries)
})

// "Das ist falsch." was written "Das ist richtig."
test.each([
  ['de', 'falsch,richtig'],
  ['es', 'incorrecta,correcta'],
  ['fr', 'faute,correction'],
  ['it', 'errata,corretta'],
  ['ja', '誤,正'],
  ['ko', '잘못된 표기,올바른 표기'],
  ['nl', 'fout,juist'],
  ['pl', 'błędny,poprawny'],
  ['pt-BR', 'errada,correta'],
  ['zh-Hans', '错误写法,正确写法'],
  ['zh-Hant', '錯誤寫法,正確寫法'],
])('takes the columns that the hint names in %s for no correction', async (code, columns) => {
  const { default: texts } = await import(`./i18n/catalog/${code}/library.json`)
  expect(texts['library.dictionary.import.hint']).toContain(columns)
  // An unknown header pair would come back as a correction of its own, ahead of "teh → the".
  expect(parseDictionaryImport(`${columns}\nteh,the`)).toEqual(['teh → the'])
})
