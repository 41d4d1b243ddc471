/*
 * Turns raw note text, durations and names into the short strings shown for a note. The helpers
 * are pure apart from the wording they look up through `t`, and share no state. Where a note has
 * nothing usable they fall back: a title to a default wording, a length to an empty string, a
 * speaker name to null.
 */
import { typedLines } from '@ravvel/contract/note-text'
import { stripMarkdown } from '@ravvel/markdown'
import { formatUnit, MINUTE } from '../home/durations'
import { t } from '../i18n'
import type { LocalNote, NoteKind } from '../records/notes'

/** What a note is called while the person gave it no title. */
export const NOTE_TITLE: Readonly<Record<NoteKind, string>> = {
  // Getters, so the wording is looked up at each read and not fixed when the module loads.
  get meeting() {
    return t('notes.defaultTitle.meeting')
  },
  get voice() {
    return t('notes.defaultTitle.voice')
  },
}

export const defaultQuickNoteTitle = (): string => t('notes.defaultTitle.quick')

export const titleOf = ({ title, kind }: Pick<LocalNote, 'title' | 'kind'>): string =>
  title || NOTE_TITLE[kind]

const TITLE_LENGTH = 60
const SHORTEST_CUT = 30

/** A quick note is called after its first sentence. */
export function quickNoteTitle(text: string): string {
  const line = stripMarkdown(text)
    .split('\n')
    .map((each) =>
      each
        .trim()
        .replace(/^[-*•]\s+/, '')
        .replace(/^\[[ xX]\]\s*/, ''),
    )
    .find(Boolean)
  // Splitting needs whitespace after the stop, so "v2.5 is out. Next" yields "v2.5 is out". A line
  // of nothing but punctuation ends up empty and takes the default title.
  const sentence = line?.split(/(?<=[.!?。！？])\s/, 1)[0]?.replace(/[.!?。！？,;:\s]+$/, '')
  if (!sentence) return defaultQuickNoteTitle()
  if (sentence.length <= TITLE_LENGTH) return sentence
  const cut = sentence.slice(0, TITLE_LENGTH)
  const space = cut.lastIndexOf(' ')
  // A last space at index 57 cuts there; one at 30 or earlier would leave too little, so the word
  // is split at 60.
  return `${(space > SHORTEST_CUT ? cut.slice(0, space) : cut).trimEnd()}…`
}

/** The text with another one as its last paragraph. */
export function appendParagraph(body: string, text: string): string {
  const added = text.trim()
  const before = body.trimEnd()
  if (!added) return body
  return before ? `${before}\n\n${added}` : added
}

export function prosePreview(text: string, max = 180): string {
  const lines = typedLines(stripMarkdown(text)).slice(0, 2)
  const preview = lines.join(' ').replace(/\s+/g, ' ')
  // The ellipsis counts towards `max`: 179 characters and "…" make 180.
  return preview.length > max ? `${preview.slice(0, max - 1)}…` : preview
}

/** "24 min". */
export function lengthWord(ms: number): string {
  if (ms <= 0) return ''
  return ms < MINUTE ? t('notes.duration.underMinute') : formatUnit('minute', Math.round(ms / MINUTE))
}

/** A name on one line; null for none. */
export function cleanSpeakerName(name: unknown): string | null {
  if (typeof name !== 'string') return null
  const line = name
    .replace(/\p{Cc}+/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim()
  // Trimmed again because the cut can fall just after a space.
  return line.slice(0, 60).trimEnd() || null
}

/** "Ana, Jonas, Priya +2". */
export function peopleLine(people: readonly string[]): string {
  const others = people.filter((name) => name !== 'You')
  const names = others.slice(0, 3).join(', ')
  return others.length > 3 ? t('notes.people.overflow', { names, count: others.length - 3 }) : names
}
