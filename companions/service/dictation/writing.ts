import { withoutLastStops } from '@ravvel/contract/abbreviations'
import { keepLocale } from '../languages'
import type { Caller } from '../router'
import type { Service } from '../service'
import type { Heard, Phrase } from '../speech/phrases'
import { languageOf, rawOf } from '../text/format'
import { relaxed } from '../text/tones'
import { expectTranslation } from '../translation/chosen'
import { Interpretation } from '../translation/interpretation'
import { writtenIn } from '../translation/languages'
import { type DictationFields, expectStyle, polish, styled, styleFor, type Written } from './polish'

/** So long somebody waits for a text in their own style, and a tenth of the time that they spoke. */
const PATIENCE_MS = 9000

/** One dictation that becomes text, in whichever language it is typed. */
export class Writing {
  private readonly interpretation: Interpretation | null
  private heard = ''
  private readonly over = new AbortController()

  constructor(
    private readonly service: Service,
    private readonly caller: Caller,
    private readonly fields: DictationFields,
  ) {
    const { translateTo, language, locale, words } = fields
    const to = translateTo && writtenIn({ language: translateTo })
    this.interpretation = to ? new Interpretation(service.translator, to, words) : null
    expectStyle(service, caller, fields)
    if (to) service.translator.warm(writtenIn({ language: language ?? locale ?? 'en', locale }), to)
  }

  /** Takes what was said so far, so that little is left to do at the end. */
  hear({ phrases, changing }: Heard): void {
    if (!this.interpretation) return
    const language = languageOf(phrases)
    // A sentence without its end may become another one.
    const said = ENDED.test(changing) ? [...phrases, { text: changing, pauseMs: 0, language }] : phrases
    const raw = rawOf(said)
    if (!raw || raw === this.heard) return
    this.heard = raw
    void this.interpretation.ahead(this.plain(said), this.spoken(said))
  }

  async finish(phrases: Phrase[], spokenMs: number): Promise<Written> {
    const until = performance.now() + PATIENCE_MS + spokenMs / 10
    const text = await this.inItsLanguage(phrases, spokenMs)
    const patience = { withinMs: until - performance.now(), signal: this.over.signal }
    return styled(this.service, this.caller, text, patience)
  }

  private async inItsLanguage(phrases: Phrase[], spokenMs: number): Promise<Written> {
    const { service, caller, fields, interpretation } = this
    const text = polish(service, caller, phrases, fields)
    keepLocale(service, caller, fields.locale)
    const from = this.spoken(phrases)
    if (caller.person) expectTranslation(service, caller.person.id, from)
    if (!interpretation) return text
    const { to, words } = interpretation
    if (from === to) return { ...text, translatedTo: fields.translateTo }
    const translated = await interpretation.finish(this.plain(phrases), from, spokenMs)
    if (translated === null) return { ...text, translatedTo: null }
    const isCasual = text.style.tone === 'casual'
    const formatted = isCasual ? withoutLastStops(relaxed(translated, to, words)) : translated
    return { ...text, formatted, translatedTo: fields.translateTo }
  }

  /** Nobody waits for it any more. */
  stop(): void {
    this.over.abort()
    this.interpretation?.stop()
  }

  private spoken(phrases: Phrase[]): string {
    const { language = languageOf(phrases), locale } = this.fields
    return writtenIn({ language, locale })
  }

  /** What a casual text leaves out, models need. */
  private plain(phrases: Phrase[]): string {
    const { kind, tone } = styleFor(this.fields)
    const style = { kind, tone: tone === 'casual' ? ('neutral' as const) : tone }
    return polish(this.service, this.caller, phrases, { ...this.fields, style }).formatted
  }
}

const ENDED = /[.?!。？！]$/
