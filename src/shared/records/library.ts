import type { Result } from './result'

export type Visibility = 'private' | 'shared'
export type StyleKind = 'messaging' | 'email' | 'docs' | 'code' | 'other'
export type StyleTone = 'casual' | 'neutral' | 'formal'

export interface WordRow {
  id: string
  text: string
  visibility: Visibility
  ownerId?: string
  createdAt: number
  learned?: boolean
}

export interface SnippetRow {
  id: string
  phrase: string
  expansion: string
  visibility: Visibility
  ownerId?: string
  createdAt: number
}

/** What a person set on one style; a missing member was never set. */
export interface StyleOptions {
  capitals?: 'on' | 'off'
  punctuation?: 'full' | 'light'
  emoji?: 'asSpoken' | 'leftOut'
}

export interface StyleRow {
  kind: StyleKind
  tone: StyleTone
  picked: StyleOptions
  set: true
}

/** The formatting that applies in every style. */
export interface StyleFormatting {
  /** Whether the period that ends a line stays. */
  finalPeriod: boolean
  lists: 'numbers' | 'bullets'
}

export interface SnippetSuggestion {
  key: string
  phrase: string
  expansion: string
  count?: number
}

/** Everything that the Library's screens show. */
export interface LibraryView {
  available: boolean
  words: WordRow[]
  snippets: SnippetRow[]
  styles: StyleRow[]
  formatting: StyleFormatting
  suggestions: SnippetSuggestion[]
}

export type LibraryAnswer = Result

export interface ImportSource {
  source: string
  detectedPath: string
  dictionaryCount: number
  snippetsCount: number
  notesCount: number
  historyCount: number
}

/** How much came over from another application. */
export interface ImportReport {
  source: string
  wordsImported: number
  snippetsImported: number
  notesImported: number
  historyImported: number
}
