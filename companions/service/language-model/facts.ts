/*
 * Finds what a model's text claims and its source doesn't: numbers, days, names and addresses.
 * `madeUpIn` checks them all, `namesMadeUpIn` just names and addresses. A word has to look like a
 * name first, by rules that depend on the text's language, and is then sought among the source's
 * words, with some room for endings and slips. An empty list means that nothing was found.
 * `learnLanguages` has to be done before either is called, as both ask for the language.
 */
import { properNames } from '../text/names'
import { isCommon } from '../text/own-words'
import { isSmall } from '../text/small-words'
import { datesMadeUp, datesToldIn } from './dates'
import { languageOf } from './languages'
import { numbersMadeUp, numbersToldIn } from './numbers'

/** First names that are no words, beside those that dictations are written with. */
const MORE_NAMES = new Set(
  'Agnieszka Alberto Alejandra Alejandro Aleksandra Alessandra Alessandro Alessia Alfonso Alicja Ana André Andrés Andrzej Ania Anneke Antoine Antonella Antonio António Arnaud Aurélie Álvaro Bart Bas Beata Beatriz Benoît Bruno Camila Camille Carla Carlos Carmen Catarina Céline Chiara Chloé Christophe Clément Cristina Daan Dani Daniela Davide Delphine Diego Diogo Dorota Eduardo Elena Ewa Élodie Émilie Fabio Federica Federico Felipe Femke Fernanda Fernando Florian Francesca Francesco Francisco François Françoise Gabriel Gabriela Giorgio Giovanni Giulia Giuseppe Gonzalo Grzegorz Guilherme Guillaume Gustavo Hans Henk Hugo Ignacio Inés Inês Ingrid Irene Isabel Isabelle Jacek Jan Javier Jean Jeroen Jérôme Joana Joanna Joaquín João Johan Jorge José Juan Julien Kasia Katarzyna Kees Krzysztof Larissa Leonardo Letícia Léa Lorenzo Lotte Luc Luca Lucía Luis Luís Łukasz Maarten Maciej Magda Małgorzata Manon Manuel Marc Marcin Marco Marcos Marek Mariana Marie Marieke Marijke Mario Marta Mateus Mateusz Mathieu Matteo Michał Miguel Monika Nathalie Nicolas Nuno Pablo Paola Paolo Patrícia Paula Paulo Paweł Pedro Philippe Pierre Pieter Pilar Piotr Rafael Raúl Renata Ricardo Roberto Rodrigo Rosa Rui Sander Sanne Sergio Sébastien Sérgio Silvia Simone Sofia Sofía Stefano Sylvie Thiago Thierry Tiago Tomasz Tomás Tomek Valentina Valérie Vitor Willem Wim Wojciech Zofia Ahmed Ali Andreas Ann Beth Birgit Bob Carl Carol Dave Dieter Dirk Don Fatima Finn Fred Greg Heike Ian Jeff Jens Jill Jim Jonas Julian Jürgen Katrin Ken Klaus Lars Lena Lukas Markus Matthias Max Megan Mia Mohammed Nick Nina Olga Omar Petra Priya Raj Ray Rob Ron Sabine Sam Sean Stefan Steve Sue Susanne Sven Ted Tim Tobias Ursula Uwe Wendy Wolfgang'.split(
    ' ',
  ),
)

/** Names within an English sentence, and words at its beginning. */
const ALSO_WORDS = new Set(
  'Art Bill Dawn Dean Drew Faith Frank Grace Grant Hope Jack Joy Mark Pat Rich Rob Rose Sue Will'.split(' '),
)

/**
 * Accents, capitals and a possessive ending don't count: "José" reads as "jose", and "Petra’s" as
 * "petra".
 */
const lettersOf = (word: string): string =>
  word
    .normalize('NFD')
    .replace(/\p{M}|['’]s?$/gu, '')
    .toLowerCase()

/** "Tomek" and "Tomkiem" are one name. */
const stemOf = (word: string): string =>
  word.replace(/(?:owi|iem|em|ie|a|e|i|o|u|y)$/, '').replace(/e(?=[kc]$)/, '')

/**
 * Wants a small letter after the capital, so abbreviations like "USA" and single capitals are
 * passed over.
 */
const CAPITALISED = /(?<!\p{L})\p{Lu}\p{Ll}[\p{L}’']*/gu
/** So much before a word tells whether a sentence begins with it. */
const NEAR = 8
/**
 * Dashes, bullets and line breaks count too, so that the first word of a list's point isn't taken
 * for a name because of its capital.
 */
const BEGINNING = /(?:^|[.?!:;…\n"“„«(¡¿•–—-])\s*$/

/** Polite words that have a capital wherever they stand. */
const ADDRESS = new RegExp(
  `^(?:${[
    'Pan(?:a|u|em|i|ią|ie)?|Państw(?:o|a|u|em)|Ci|Cię|Ciebie|Tobie|Tobą|Tw(?:ój|oj\\p{L}+)|Wam|Was(?:z\\p{L}*)?',
    'Monsieur|Madame|Messieurs|Mesdames|Señor(?:a|es|as)?|Usted(?:es)?|Senhor(?:a|es|as)?|Vossa|Lei|La|Le|Su[oae]|Suoi',
    'Signor(?:a|e|i|ina)?|Dottor(?:e|essa)|Meneer|Mevrouw|Heer|Sir|Madam',
  ].join('|')})$`,
  'u',
)

/**
 * Tells whether a capitalised word is a name. The order matters: the listed names count in any
 * language and place, before the doubts that follow can rule them out.
 */
function isName(word: string, isFirst: boolean, code: string, isTranslated: boolean): boolean {
  if (MORE_NAMES.has(word)) return true
  // A translation may bring words with capitals that the source can't hold in that form, so there
  // just the listed names count.
  if (isTranslated || ADDRESS.test(word)) return false
  // At the beginning of a sentence a capital proves nothing. The word is tried in small letters
  // instead, and is a name if `properNames` would change it.
  const small = word.toLowerCase()
  // German writes all its nouns like that.
  if (isFirst || code === 'de') return properNames(small) !== small
  // Within a sentence of the other languages, the capital is enough. In English, small and common
  // words are let off, except those that are names as well: "Mark" in "We meet with Mark" counts.
  return code !== 'en' || ALSO_WORDS.has(word) || !(isSmall(word) || isCommon(small))
}

/** Who is called so politely, in languages without capitals. */
const POLITELY =
  /(?<name>[\p{sc=Han}\p{sc=Katakana}ー]{1,8})(?:さん|さま|様|くん|君|ちゃん|氏)|(?<chinese>\p{sc=Han})(?:先生|女士|小姐)|(?<korean>\p{sc=Hangul}{2,4}) ?씨/gu
/**
 * Guests, doctors, everybody: words that take a polite ending without being anybody's name.
 */
const NOBODY = /^(?:お?客|皆|奥|皆々|医|老|各位)/

function namesMadeUp(text: string, source: string, code: string, isTranslated: boolean): string[] {
  // Polish names change their endings, so there both sides are cut to their stems: "Tomek" and
  // "Tomkiem" both become "tomk".
  const read = code === 'pl' ? (word: string) => stemOf(lettersOf(word)) : lettersOf
  const known = new Set((source.match(/[\p{L}\p{M}’']+/gu) ?? []).map(read))
  const capitalised = Array.from(text.matchAll(CAPITALISED), ({ 0: word, index }) => {
    const isFirst = BEGINNING.test(text.slice(Math.max(0, index - NEAR), index))
    return isName(word, isFirst, code, isTranslated) ? word : ''
  }).filter((word) => word && !known.has(read(word)))
  // Scripts without spaces give no words to compare, so these names are sought anywhere within the
  // source.
  const polite = Array.from(
    text.matchAll(POLITELY),
    ({ groups }) => Object.values(groups!).find(Boolean)!,
  ).filter((name) => !NOBODY.test(name) && !source.includes(name))
  return [...capitalised, ...polite]
}

/**
 * The second half finds mail addresses. They have to begin after a space, a quote or a bracket, or
 * at the very start.
 */
const ADDRESSES = /(?:https?:\/\/|www\.)[^\s<>"”)]+|(?<![^\s<>"“(])[^\s<>"“(@]+@[^\s<>"”)]+\.\p{L}+/gu

/**
 * A full stop after an address belongs to the sentence, and would hide that the source has the
 * same address.
 */
const addressesMadeUp = (text: string, source: string): string[] =>
  (text.match(ADDRESSES) ?? []).filter((it) => !source.includes(it.replace(/[.,;:!?]+$/, '')))

/** "Mitwoch" meant "Mittwoch"; "Tim" is another than "Tom". */
function isMisspelt(word: string, other: string): boolean {
  // Short names differ by a letter too easily to call that a slip.
  if (Math.min(word.length, other.length) < 6) return false
  // What both words share at their beginning and end is cut off, and the middles are compared.
  // "Mittwoch" and "Mitwoch" share "Mit" and "woch", which leaves "t" and nothing: one letter, so
  // a slip.
  let [start, end] = [0, 0]
  while (word[start] === other[start] && start < word.length) start++
  // The limit keeps the end from running into the beginning, or a double letter would be counted
  // twice in the shorter word.
  while (word.at(-1 - end) === other.at(-1 - end) && end < Math.min(word.length, other.length) - start) end++
  const [left, right] = [word, other].map((it) => it.slice(start, it.length - end)) as [string, string]
  // The second case is two letters that changed places: "Frankfurt" and "Frankfrut" leave "ur" and
  // "ru".
  return Math.max(left.length, right.length) <= 1 || (left.length === 2 && left === right[1]! + right[0])
}

const isWritten = (name: string, source: string): boolean =>
  (source.match(/\p{L}+/gu) ?? []).some((word) => isMisspelt(name, word))

/** Names and addresses of a text that its sources don't hold: nobody knows where a model has them from. */
export function namesMadeUpIn(text: string, source: string): string[] {
  const language = languageOf(text)
  // With nothing told, the days that the text names come back here. They are taken out of the
  // names below, as `madeUpIn` judges them by what the source tells, also across languages.
  const days = datesMadeUp(text, new Set(), language)
  const names = namesMadeUp(text, source, language, language !== languageOf(source)).filter(
    (name) => !days.includes(name) && !isWritten(name, source),
  )
  return [...addressesMadeUp(text, source), ...names]
}

/** The same with its numbers and days. */
export function madeUpIn(text: string, source: string): string[] {
  const language = languageOf(text)
  // Days pass if the source has them in another form, or, further down, misspelt.
  const dates = datesMadeUp(text, datesToldIn(source), language)
  return [
    ...numbersMadeUp(text, numbersToldIn(source), language),
    ...dates.filter((name) => !isWritten(name, source)),
    ...namesMadeUpIn(text, source),
  ]
}
