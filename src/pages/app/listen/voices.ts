import type { ListenVoice } from '@ravvel/contract/listen'
import { localeTag, t } from '../../../shared/i18n'
import type { OpenedListenItem } from '../../../shared/records/listen'

/** The voice that reads a language: the chosen one if it speaks it, or else the language's default. */
export function voiceReading(
  language: string,
  chosen: string,
  { voices, defaults }: Pick<OpenedListenItem, 'voices' | 'defaults'>,
): ListenVoice | null {
  const speaks = voices.filter((voice) => voice.language === language)
  return (
    speaks.find(({ id }) => id === chosen) ?? speaks.find(({ id }) => id === defaults?.[language]) ?? null
  )
}

const TONES = [
  'warmCalm',
  'clearCrisp',
  'deepSteady',
  'softSoothing',
  'confidentWarm',
  'crispModern',
  'brightArticulate',
  'deepResonant',
  'naturalCalm',
  'calmClear',
  'brightWarm',
  'clearFriendly',
  'deepWarm',
  'warmFriendly',
  'crispBright',
  'warmExpressive',
  'calmSteady',
  'deepClear',
  'crispConfident',
  'warmInviting',
  'clearExpressive',
] as const

/** "Warm & calm", as the service says it, in the interface's language. A tone that is new stays as it is. */
function toneText(tone: string): string {
  const name = tone[0]!.toLowerCase() + tone.slice(1).replace(/ & (\w)/, (_, letter) => letter.toUpperCase())
  const known = TONES.find((it) => it === name)
  return known ? t(`listen.voice.tone.${known}`) : tone
}

/** The first that fits counts: "Latin American" is American. */
const REGIONS: ReadonlyArray<[accent: RegExp, region: string]> = [
  [/^(en-)?us$|american/, 'US'],
  [/^(uk|(en-)?gb)$|british/, 'UK'],
  [/^(en-)?au$|australian/, 'AU'],
  [/^ie$|irish/, 'IE'],
  [/^ca$|canadian/, 'CA'],
  [/^ph$|filipino/, 'PH'],
  [/^(es-)?es$|spain|castilian/, 'ES'],
  [/^(es-)?mx$|mexic/, 'MX'],
  [/^(es-)?co$|colomb/, 'CO'],
  [/^(es-)?ar$|argent/, 'AR'],
  [/latin/, 'LATAM'],
]
const LONGEST_REGION = 6

function accentRegion(accent: string): string {
  const known = REGIONS.find(([pattern]) => pattern.test(accent.toLowerCase()))
  return known?.[1] ?? (accent.length <= LONGEST_REGION ? accent.toUpperCase() : accent)
}

/** "Female · UK · Warm & calm"; a voice without an accent is from nowhere. */
export function voiceSubtitle(voice: ListenVoice): string {
  const { gender, language, category, wordsPerMinute } = voice
  const [accent, tone] = [voice.accent?.trim(), voice.tone?.trim()]
  const who = [gender && t(`listen.voice.gender.${gender}`), accent && accentRegion(accent)]
  const region = who.filter(Boolean).join(' · ')
  const detail = tone ? toneText(tone) : category
  if (detail) return region ? t('listen.voice.subtitle', { region, detail }) : detail
  const name = language === 'es' ? 'Español' : 'English'
  return t('listen.voice.subtitleWpm', { language: name, wpm: Math.round(wordsPerMinute) })
}

const names = new Map<string, Intl.DisplayNames>()

/** What a language is called in another one. */
export function languageName(language: string, shownIn = localeTag()): string {
  const tag = shownIn === 'pt' ? 'pt-BR' : shownIn
  try {
    const known = names.get(tag) ?? new Intl.DisplayNames(tag, { type: 'language' })
    names.set(tag, known)
    return known.of(language) ?? language
  } catch {
    return language
  }
}

/** The language in which Listen would read a text of the interface. */
function listenLanguageOf(tag: string): string {
  const lower = tag.toLowerCase()
  if (lower.startsWith('zh')) return /hant|tw|hk|mo/.test(lower) ? 'zh-Hant' : 'zh-Hans'
  return lower.split(/[-_]/)[0]!
}

export interface VoiceSection {
  language: string
  voices: ListenVoice[]
}

/** The voices that match, by language: the interface's first, and in each its default voice. */
export function voicesByLanguage(
  voices: readonly ListenVoice[],
  defaults: Readonly<Record<string, string>> | null,
  query = '',
): VoiceSection[] {
  const wanted = query.trim().toLowerCase()
  const matches = ({ name, id, language, accent, tone, gender }: ListenVoice) =>
    [name, id, language, languageName(language, 'en'), languageName(language, language), accent, tone, gender]
      .filter(Boolean)
      .join(' ')
      .toLowerCase()
      .includes(wanted)
  const found = voices.filter(matches)
  const languages = new Set([listenLanguageOf(localeTag()), 'en', 'es', ...voices.map((it) => it.language)])
  return [...languages]
    .map((language) => {
      const isDefault = ({ id }: ListenVoice) => id === defaults?.[language]
      const spoken = found.filter((it) => it.language === language)
      return { language, voices: [...spoken.filter(isDefault), ...spoken.filter((it) => !isDefault(it))] }
    })
    .filter((section) => section.voices.length > 0)
}

/** One of five colours; the same voice always has the same. */
export function avatarTint(id: string): number {
  let sum = 0
  for (let at = 0; at < id.length; at++) sum = (sum * 31 + id.charCodeAt(at)) | 0
  return Math.abs(sum) % 5
}

export function voiceInitials(name: string): string {
  const [first, second] = name.trim().split(/\s+/)
  if (!first) return 'V'
  const letters = second ? first[0]! + second[0]! : first.slice(0, 2)
  return letters.toUpperCase()
}
