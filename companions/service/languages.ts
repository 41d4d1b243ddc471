/*
 * Tells clients which languages can be spoken and translated to, and remembers the locale of the
 * device on which a person last dictated. `keepLocale` writes that one row per person and
 * `localeOf` reads it to refine the language they chose.
 */
import { Languages } from '@ravvel/contract/voice'
import type { Caller } from './router'
import type { Area, Service } from './service'
import { codeOf } from './speech/model'

const TRANSLATED = 'en de fr es pt-BR it nl pl ja ko zh-Hans zh-Hant'.split(' ')

const nameOf = (code: string, language: string): string => {
  const name = new Intl.DisplayNames(language, { type: 'language' }).of(code) ?? code
  // Some languages write their own names small: "français" becomes "Français". The upper case
  // follows the rules of the language the name is written in.
  return name.charAt(0).toLocaleUpperCase(language) + name.slice(1)
}

export const languages: Area = ({ migrate, route, recogniser }) => {
  migrate('languages', [
    `-- What the device was set to on which a person dictated last.
    CREATE TABLE dictation_locale (
      person_id TEXT PRIMARY KEY REFERENCES person ON DELETE CASCADE,
      locale TEXT NOT NULL
    );`,
  ])

  route('GET /v1/languages', { auth: 'anyone', answer: Languages }, () => ({
    spoken: recogniser.languages,
    translateTo: TRANSLATED.map((code) => ({
      code,
      name: nameOf(code, 'en'),
      nativeName: nameOf(code, code),
    })),
  }))
}

export function keepLocale({ db }: Service, { person }: Caller, locale: string | undefined): void {
  if (!person || !locale) return
  // The condition at the end leaves the row untouched when the locale is the same as before, so
  // repeated dictations write nothing new.
  db.run(
    `INSERT INTO dictation_locale VALUES (?, ?)
     ON CONFLICT DO UPDATE SET locale = excluded.locale WHERE locale <> excluded.locale`,
    person.id,
    locale,
  )
}

/** What a person probably speaks: the language that they chose, as their device writes it ("zh-TW"), or its own. */
export function localeOf({ db }: Service, personId: string, chosen: string | null): string | undefined {
  const row = db.get<{ locale: string }>('SELECT locale FROM dictation_locale WHERE person_id = ?', personId)
  // The device's locale counts when nothing was chosen or when both have the same code, since it
  // may say more, such as the region. Otherwise the choice wins, and without either the answer is
  // undefined.
  return row && (!chosen || codeOf(row.locale) === codeOf(chosen)) ? row.locale : (chosen ?? undefined)
}
