import type { ListenLanguage, ListenVoice, ListenVoices } from '@ravvel/contract/listen'
import type { Recogniser } from '../speech/recogniser'
import type { Manner } from './model'
import { NaturalVoices } from './natural'

/** A voice as people choose it, and who speaks for it. */
export interface Voice extends ListenVoice {
  /** What it is called in which of the two libraries; null when none of them reads its language. */
  plain: { library: 'flite' | 'espeak'; speaker: string } | null
  /** How it speaks with the model of natural voices; null as long as it doesn't. */
  natural: Manner | null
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
  speaker: string | null,
  /** The model's number: the first five are women. */
  natural: number | null,
]

/** The first voice of each language is its default. No library reads Japanese, and the model no Chinese. */
const ROWS: Row[] = [
  ['claire', 'Claire', 'en', 'US', 'female', 'Clear & friendly', 'featured', 200, 'slt', 0],
  ['owen', 'Owen', 'en', 'US', 'male', 'Deep & steady', 'deep', 180, 'rms', 5],
  ['angus', 'Angus', 'en', 'UK', 'male', 'Warm & friendly', 'warm', 190, 'awb', 6],
  ['lucia', 'Lucía', 'es', 'ES', 'female', 'Crisp & bright', 'international', 180, 'es+f2', 1],
  ['mateo', 'Mateo', 'es', 'MX', 'male', 'Calm & clear', 'international', 170, 'es-419+m3', 7],
  ['greta', 'Greta', 'de', 'DE', 'female', 'Clear & crisp', 'crisp', 190, 'de+f2', 2],
  ['jonas', 'Jonas', 'de', 'DE', 'male', 'Calm & steady', 'international', 195, 'de+m3', 8],
  ['elodie', 'Élodie', 'fr', 'FR', 'female', 'Bright & articulate', 'international', 160, 'fr-fr+f2', 3],
  ['hugo', 'Hugo', 'fr', 'FR', 'male', 'Calm & steady', 'international', 160, 'fr-fr+m3', 9],
  ['beatriz', 'Beatriz', 'pt', 'BR', 'female', 'Soft & soothing', 'international', 175, 'pt-br+f2', 4],
  ['tiago', 'Tiago', 'pt', 'PT', 'male', 'Calm & steady', 'international', 185, 'pt+m3', 5],
  ['giulia', 'Giulia', 'it', 'IT', 'female', 'Bright & articulate', 'international', 190, 'it+f2', 0],
  ['dario', 'Dario', 'it', 'IT', 'male', 'Calm & steady', 'international', 195, 'it+m3', 6],
  ['sanne', 'Sanne', 'nl', 'NL', 'female', 'Bright & articulate', 'international', 190, 'nl+f2', 1],
  ['bram', 'Bram', 'nl', 'NL', 'male', 'Calm & steady', 'international', 200, 'nl+m3', 7],
  ['zofia', 'Zofia', 'pl', 'PL', 'female', 'Bright & articulate', 'international', 150, 'pl+f2', 2],
  ['kuba', 'Kuba', 'pl', 'PL', 'male', 'Calm & steady', 'international', 155, 'pl+m3', 8],
  ['hana', 'Hana', 'ja', 'JP', 'female', 'Bright & articulate', 'international', 300, null, 3],
  ['ren', 'Ren', 'ja', 'JP', 'male', 'Calm & steady', 'international', 300, null, 9],
  ['jiwoo', 'Jiwoo', 'ko', 'KR', 'female', 'Bright & articulate', 'international', 115, 'ko+f2', 4],
  [
    'xiaolan',
    'Xiaolan',
    'zh-Hans',
    'CN',
    'female',
    'Bright & articulate',
    'international',
    145,
    'cmn+f2',
    null,
  ],
  [
    'meiling',
    'Meiling',
    'zh-Hant',
    'TW',
    'female',
    'Bright & articulate',
    'international',
    145,
    'cmn+f3',
    null,
  ],
]

/** What a voice says about itself. */
const INTRODUCTIONS: Record<ListenLanguage, string> = {
  en: 'Hello, my name is {name}. I read your articles, books and notes to you, wherever you are.',
  es: 'Hola, me llamo {name}. Te leo artículos, libros y notas, estés donde estés.',
  de: 'Hallo, ich heiße {name}. Ich lese dir Artikel, Bücher und Notizen vor, wo immer du bist.',
  fr: 'Bonjour, je m’appelle {name}. Je vous lis vos articles, vos livres et vos notes, où que vous soyez.',
  pt: 'Olá, meu nome é {name}. Leio artigos, livros e notas para você, onde quer que esteja.',
  it: 'Ciao, mi chiamo {name}. Ti leggo articoli, libri e appunti, ovunque tu sia.',
  nl: 'Hallo, ik ben {name}. Ik lees je artikelen, boeken en notities voor, waar je ook bent.',
  pl: 'Cześć, nazywam się {name}. Czytam ci artykuły, książki i notatki, gdziekolwiek jesteś.',
  ja: 'こんにちは、{name}です。記事や本やメモを、どこにいても読み上げます。',
  ko: '안녕하세요, 저는 {name}입니다. 기사와 책과 메모를 읽어 드립니다.',
  'zh-Hans': '你好，我叫{name}。我可以为你朗读文章、书籍和笔记。',
  'zh-Hant': '你好，我叫{name}。我可以為你朗讀文章、書籍和筆記。',
}

export const introductionOf = ({ name, language }: Pick<Voice, 'name' | 'language'>): string =>
  INTRODUCTIONS[language].replace('{name}', name)

const ALL: Voice[] = ROWS.map(
  ([id, name, language, accent, gender, tone, category, wordsPerMinute, speaker, number]) => {
    const library = language === 'en' ? 'flite' : 'espeak'
    const guide = language === 'en' ? 'en-us' : speaker
    return {
      ...{ id, name, language, accent, gender, tone, category, wordsPerMinute },
      model: library,
      featured: category === 'featured',
      plain: speaker === null ? null : { library, speaker },
      natural: number === null ? null : { language, speaker: number, guide },
    }
  },
)

/** Who reads aloud at the moment: the same people, whatever speaks for them. */
export class Voices {
  readonly natural: NaturalVoices

  constructor(recogniser: Pick<Recogniser, 'understand'>) {
    const samples = ALL.flatMap((voice) =>
      voice.natural ? { id: voice.id, text: introductionOf(voice), manner: voice.natural } : [],
    )
    this.natural = new NaturalVoices(recogniser, samples)
  }

  close(): void {
    this.natural.close()
  }

  get list(): Voice[] {
    const { pace } = this.natural
    return ALL.flatMap((voice) => {
      if (!pace || !voice.natural) return voice.plain ? { ...voice, natural: null } : []
      // The model can be told a language, but no accent.
      const { accent: _, ...rest } = voice
      return { ...rest, model: 'supertonic', wordsPerMinute: pace[voice.id] ?? voice.wordsPerMinute }
    })
  }

  /** The wanted voice when it speaks the language, or else the language's default; none when nothing here speaks it. */
  for(language: string, wanted?: string | null): Voice | undefined {
    const speaking = this.list.filter((voice) => voice.language === language)
    return speaking.find(({ id }) => id === wanted) ?? speaking[0]
  }

  get defaults(): ListenVoices['defaults'] {
    const first = this.list.toReversed().map(({ language, id }) => [language, id])
    return Object.fromEntries(first) as ListenVoices['defaults']
  }
}
