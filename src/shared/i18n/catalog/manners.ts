/*
 * Gives each language but English its plural forms, where they are listed, and patterns that its
 * texts must not match. It is data only: a match means a mistake, and the key beside the pattern
 * says which. Both Chinese entries spread the same shared rules after their own list of foreign
 * marks.
 */
import type { Locale } from '@ravvel/i18n'

export type Translation = Exclude<Locale, 'en'>

/** How a language writes: `never` holds what its texts avoid, each with the reason that a translator reads. */
export interface Manner {
  plurals?: string[]
  never: Record<string, RegExp>
}

/**
 * Letter lookarounds stand in for `\b`, which counts only ASCII letters and would find `tu` in
 * “tué”. Case is ignored by default; German, Italian and Polish pass `'u'` alone, because there
 * the capital marks the formal word: “Sie” matches, “sie” doesn't.
 */
const WORD = (words: string, flags = 'iu') => new RegExp(`(?<!\\p{L})(${words})(?!\\p{L})`, flags)
/**
 * Goes inside a character class, and only with the `u` flag, without which `\p` has no special
 * meaning.
 */
const CJK = '\\p{sc=Han}\\p{sc=Hiragana}\\p{sc=Katakana}'
const NO_PLURALS = ['other']

/**
 * Quotation marks stay out of this, since the two scripts differ: `zh-Hans` rejects 「」 and
 * `zh-Hant` rejects “”.
 */
const CHINESE = {
  'a half-width mark': new RegExp(`[${CJK}] ?[,.;:?!()]`, 'u'),
  'a space beside a full-width mark': / [，。！？：；、（）「」]|[，。！？：；、（）「」] (?!·)/,
  'no space between Chinese and Latin': /\p{sc=Han}[A-Za-z0-9#]|[A-Za-z0-9#]\p{sc=Han}/u,
  'a formal “you”': /您/,
}

/** What a script can check of how each language writes. */
export const MANNERS: Record<Translation, Manner> = {
  de: { never: { 'a foreign mark': /["'”«»—]/, 'a formal “you”': WORD('Sie|Ihnen|Ihr(e[mnrs]?)?', 'u') } },
  fr: {
    never: {
      'a foreign mark': /["'“”„—]/,
      'a plain or missing space beside a mark':
        /[^\u00a0\u202f?!][;?!»]|[^\u00a0\u202f]:(?=\s|$)|«[^\u00a0\u202f]/,
      'an informal “you”': WORD('tu|te|toi|ton|ta|tes|t’\\p{L}+'),
    },
  },
  es: {
    never: {
      'a foreign mark': /["'’„«»—]/,
      'an opening mark is missing': /^[^¿]*\?|^[^¡]*!/,
      'a formal “you”': WORD('usted(es)?|vosotr[oa]s|vuestr[oa]s?'),
    },
  },
  'pt-BR': { never: { 'a foreign mark': /["'’„«»—]/, 'another “you” than você': WORD('tu|te|teus?|tuas?') } },
  it: { never: { 'a foreign mark': /["'„«»—]/, 'a formal “you”': WORD('Lei|voi|vostr[aeio]', 'u') } },
  nl: {
    never: { 'a foreign mark': /["'„«»—]/, 'a formal “you”': /(?<![\p{L}\d#}] ?)(u|uw)(?!\p{L})/iu },
  },
  pl: {
    plurals: ['few', 'many', 'one', 'other'],
    never: { 'a foreign mark': /["'’“«»—]/, 'a formal “you”': WORD('Pan|Pani|Panu|Panią|Państw[aou]', 'u') },
  },
  ja: {
    plurals: NO_PLURALS,
    never: {
      'a foreign mark': /["'“”‘’–—]/,
      'a half-width mark': new RegExp(`[${CJK}] ?[,.;:?!()]`, 'u'),
      'a space between Japanese and Latin': new RegExp(`[${CJK}] [\\w#{]|[\\w#}] [${CJK}]`, 'u'),
    },
  },
  ko: { plurals: NO_PLURALS, never: { 'a foreign mark': /["'「」–—]/, 'a “you” for the person': /당신/ } },
  'zh-Hans': { plurals: NO_PLURALS, never: { 'a foreign mark': /["'「」‘’–—]/, ...CHINESE } },
  'zh-Hant': { plurals: NO_PLURALS, never: { 'a foreign mark': /["'“”‘’–—]/, ...CHINESE } },
}
