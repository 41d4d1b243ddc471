import { localeOf } from '../languages'
import type { Service } from '../service'
import { settingOf } from '../sync/changes'
import { writtenIn } from './languages'

/** Fetches what it takes to type in the language that a person chose for that, before they do. */
export function expectTranslation(service: Service, personId: string, speaks?: string): void {
  const to = chosen(service, personId, 'translate_to')
  const [heard, ...others] = service.recogniser.languages
  const language =
    speaks ??
    localeOf(service, personId, chosen(service, personId, 'dictation_language')) ??
    (others.length === 0 ? heard : undefined)
  if (to && language) service.translator.expect(writtenIn({ language }), writtenIn({ language: to }))
}

/** Applications keep a code as JSON, and older ones as it is. */
function chosen(service: Service, personId: string, setting: string): string | null {
  const [code = null] = /[a-z]{2,3}(?:-[a-z]{2,4})?/i.exec(settingOf(service, personId, setting) ?? '') ?? []
  return code === 'null' ? null : code
}
