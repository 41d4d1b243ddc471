import type { eld } from 'eld/extrasmall'
import { LIKELY } from '../speech/language'

const OTHERS = 'ar bg ca cs da el et fa fi he hi hr hu id lt lv ms no ro ru sk sl sv th tr uk vi'.split(' ')

let likely: typeof eld

/** Has to come before all else here: the tables take a while to load, and without a language model nobody needs them. */
export async function learnLanguages(): Promise<void> {
  if (likely) return
  const { eld } = await import('eld/extrasmall')
  likely = eld.newInstance()
  likely.setLanguageSubset(LIKELY)
}

export const languageOf = (text: string): string => likely.detect(text).language || 'en'

/** Whether a text is surely in another language than one before. */
export const isTranslated = (text: string, before: string): boolean =>
  [text, before].every((it) => likely.detect(it).isReliable()) && languageOf(text) !== languageOf(before)

const TRANSLATE = 'translat|übersetz|tradu|vertaal|tłumacz|翻訳|訳し|번역|翻译|翻譯'
let languages: RegExp | undefined

/** Whether somebody speaks of a language, in any of the interface's: "auf Englisch", "po angielsku". */
export function namesLanguage(wish: string): boolean {
  languages ??= new RegExp(
    [
      TRANSLATE,
      ...LIKELY.flatMap((code) => {
        const names = new Intl.DisplayNames(code, { type: 'language' })
        return [...LIKELY, ...OTHERS].map((it) => names.of(it)!.replace(/(?<=\p{L}{4})\p{L}{1,2}$/u, ''))
      }),
    ].join('|'),
    'i',
  )
  return languages.test(wish)
}
