import type { CompetitorSource } from '@ravvel/contract/core-module'
import type { StyleCategory, Tone } from '@ravvel/contract/styles'
import type { WorkspaceRow } from './account'
import type { Result } from './result'

export type Visibility = 'private' | 'shared'
export type StyleKind = StyleCategory
export type StyleTone = Tone

/** Learned: from the person's edits, or from what they dictate again and again. */
export type Source = 'learned' | 'manual'

export interface WordRow {
  id: string
  text: string
  visibility: Visibility
  ownerId?: string
  createdAt: number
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

/** A text that the person dictated several times, and a phrase that could stand for it. */
export interface SnippetSuggestion {
  /** Names the suggestion when it is dismissed. */
  key: string
  phrase: string
  expansion: string
  /** In how many dictations it was found. */
  count: number
  kind: 'link' | 'email' | 'signoff' | 'phrase'
}

/** Everything that the Library's screens show. */
export interface LibraryView {
  available: boolean
  /** The id of the person, as it stands in `ownerId`. */
  me: string
  workspace: Pick<WorkspaceRow, 'id' | 'name' | 'memberCount' | 'role'> | null
  words: Array<WordRow & { source: Source }>
  snippets: Array<SnippetRow & { source: Source }>
  styles: StyleRow[]
  styleFormatting: StyleFormatting
  /** The first names of those who share the workspace, by their ids. */
  names: Record<string, string>
  suggestedSnippets: SnippetSuggestion[]
}

export type LibraryAnswer = Result

/** An entry of a list that comes in: a word, or a snippet. */
export type ListedEntry = string | { phrase: string; expansion: string }

export interface ListOutcome {
  imported: number
  failed: number
  /** Why the last of them failed. */
  error: string
}

export interface ImportSource {
  source: CompetitorSource
  detectedPath: string
  dictionaryCount: number
  snippetsCount: number
  notesCount: number
  historyCount: number
  /** It is coming over just now. */
  isImporting?: boolean
}

/** How much came over from another application. */
export interface ImportReport {
  source: CompetitorSource
  wordsImported: number
  snippetsImported: number
  notesImported: number
  historyImported: number
}
