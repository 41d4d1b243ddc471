import { Languages } from '@ravvel/contract/voice'
import type { Area } from './service'

const TRANSLATED = 'en de fr es pt-BR it nl pl ja ko zh-Hans zh-Hant'.split(' ')

const nameOf = (code: string, language: string): string => {
  const name = new Intl.DisplayNames(language, { type: 'language' }).of(code) ?? code
  return name.charAt(0).toLocaleUpperCase(language) + name.slice(1)
}

export const languages: Area = ({ route, recogniser }) => {
  route('GET /v1/languages', { auth: 'anyone', answer: Languages }, () => ({
    spoken: recogniser.languages,
    translateTo: TRANSLATED.map((code) => ({
      code,
      name: nameOf(code, 'en'),
      nativeName: nameOf(code, code),
    })),
  }))
}
