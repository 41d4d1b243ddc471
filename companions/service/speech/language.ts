import type { eld } from 'eld'
import type { ConverterFunction } from 'opencc-js'

/** The interface's languages: few words tell them apart more surely than the sixty that are known. */
export const LIKELY = 'en de fr es pt it nl pl ja ko zh'.split(' ')

const ALIKE = 0.85

/** Tells a text's language, and writes Chinese in its other signs. Both need tables that take a second to load. */
export class Tongues {
  private constructor(
    private readonly likely: typeof eld,
    private readonly all: typeof eld,
    private readonly converted: ConverterFunction,
  ) {}

  static async load(): Promise<Tongues> {
    const [{ eld }, { Converter }] = await Promise.all([import('eld/small'), import('opencc-js/cn2t')])
    const likely = eld.newInstance()
    likely.setLanguageSubset(LIKELY)
    return new Tongues(likely, eld, Converter({ from: 'cn', to: 'tw' }))
  }

  /** A few words may fit several languages: then it is the one that is expected. */
  languageOf(text: string, expected: string): string {
    const { language, getScores } = this.likely.detect(text)
    if (!language) return this.all.detect(text).language || expected
    const { [language]: best = 0, [expected]: other = 0 } = getScores()
    return other > best * ALIKE ? expected : language
  }

  traditional = (text: string): string => this.converted(text)
}

/** What is known about who speaks. */
export interface Speaker {
  /** Without one, it is whatever is spoken. */
  language?: string
  /** What their device is set to; it decides how Chinese is written. */
  locale?: string
  /** In a call, so long a pause is mostly somebody else’s turn, and another sentence follows. */
  answerPauseMs?: number
}

/** Whether somebody writes Chinese in its traditional signs. A plain "zh" leaves that to their device. */
export function writesTraditional({ language, locale }: Speaker): boolean {
  const tag = language && language !== 'zh' ? language : locale
  try {
    const { language, script } = new Intl.Locale(tag ?? 'en').maximize()
    return language === 'zh' && script === 'Hant'
  } catch {
    return false
  }
}
