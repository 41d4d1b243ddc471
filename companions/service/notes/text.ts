import { stripMarkdown } from '@ravvel/markdown'
import type { Note } from './readings'

const MARKS = { heading: '\n', text: '', bullet: '- ', subbullet: '  - ' }

/** A note as plain text, for a mail or a post. */
export function asText({ place, lines, text }: Pick<Note, 'place' | 'lines' | 'text'>): string {
  const body =
    lines.length > 0 ? lines.map(({ kind, text }) => `${MARKS[kind]}${text}`).join('\n') : stripMarkdown(text)
  return `${place.title ?? 'Meeting notes'}\n\n${body.trim()}`.trim()
}
