import type { ListenLanguage, ListenVoice } from '@ravvel/contract/listen'

/** A voice as people choose it, and which of the two libraries speaks it by what name. */
export interface Voice extends ListenVoice {
  library: 'flite' | 'espeak'
  speaker: string
}

type Row = [
  id: string,
  name: string,
  language: ListenLanguage,
  accent: string,
  gender: 'female' | 'male',
  tone: string,
  category: string,
  wordsPerMinute: number,
  speaker: string,
]

/** The first voice of each language is its default. No library here reads Japanese. */
const ROWS: Row[] = [
  ['claire', 'Claire', 'en', 'US', 'female', 'Clear & friendly', 'featured', 200, 'slt'],
  ['owen', 'Owen', 'en', 'US', 'male', 'Deep & steady', 'deep', 180, 'rms'],
  ['angus', 'Angus', 'en', 'UK', 'male', 'Warm & friendly', 'warm', 190, 'awb'],
  ['lucia', 'Lucía', 'es', 'ES', 'female', 'Crisp & bright', 'international', 180, 'es+f2'],
  ['mateo', 'Mateo', 'es', 'MX', 'male', 'Calm & clear', 'international', 170, 'es-419+m3'],
  ['greta', 'Greta', 'de', 'DE', 'female', 'Clear & crisp', 'crisp', 190, 'de+f2'],
  ['jonas', 'Jonas', 'de', 'DE', 'male', 'Calm & steady', 'international', 195, 'de+m3'],
  ['elodie', 'Élodie', 'fr', 'FR', 'female', 'Bright & articulate', 'international', 160, 'fr-fr+f2'],
  ['hugo', 'Hugo', 'fr', 'FR', 'male', 'Calm & steady', 'international', 160, 'fr-fr+m3'],
  ['beatriz', 'Beatriz', 'pt', 'BR', 'female', 'Soft & soothing', 'international', 175, 'pt-br+f2'],
  ['tiago', 'Tiago', 'pt', 'PT', 'male', 'Calm & steady', 'international', 185, 'pt+m3'],
  ['giulia', 'Giulia', 'it', 'IT', 'female', 'Bright & articulate', 'international', 190, 'it+f2'],
  ['dario', 'Dario', 'it', 'IT', 'male', 'Calm & steady', 'international', 195, 'it+m3'],
  ['sanne', 'Sanne', 'nl', 'NL', 'female', 'Bright & articulate', 'international', 190, 'nl+f2'],
  ['bram', 'Bram', 'nl', 'NL', 'male', 'Calm & steady', 'international', 200, 'nl+m3'],
  ['zofia', 'Zofia', 'pl', 'PL', 'female', 'Bright & articulate', 'international', 150, 'pl+f2'],
  ['kuba', 'Kuba', 'pl', 'PL', 'male', 'Calm & steady', 'international', 155, 'pl+m3'],
  ['jiwoo', 'Jiwoo', 'ko', 'KR', 'female', 'Bright & articulate', 'international', 115, 'ko+f2'],
  ['xiaolan', 'Xiaolan', 'zh-Hans', 'CN', 'female', 'Bright & articulate', 'international', 145, 'cmn+f2'],
  ['meiling', 'Meiling', 'zh-Hant', 'TW', 'female', 'Bright & articulate', 'international', 145, 'cmn+f3'],
]

export const VOICES: Voice[] = ROWS.map(
  ([id, name, language, accent, gender, tone, category, wordsPerMinute, speaker]) => {
    const library = language === 'en' ? 'flite' : 'espeak'
    const featured = category === 'featured'
    return {
      ...{ id, name, language, accent, gender, tone, category, wordsPerMinute, speaker, library, featured },
      model: library,
    }
  },
)

export const defaultVoice = (language: string): Voice | undefined =>
  VOICES.find((voice) => voice.language === language)

/** The wanted voice when it speaks the language, or else the language's default; none when nothing here speaks it. */
export const voiceFor = (language: string, wanted: string | null | undefined): Voice | undefined =>
  VOICES.find((voice) => voice.id === wanted && voice.language === language) ?? defaultVoice(language)
