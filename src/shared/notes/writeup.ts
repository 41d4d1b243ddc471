import { noteText, typedLines } from '@ravvel/contract/note-text'
import type { ActionItem, EnhancedLine, ShareVisibility, Writeup } from '@ravvel/contract/notes'
import { textToMarkdown } from '@ravvel/markdown'
import { WEB_DOMAIN } from '../build'
import { t } from '../i18n'
import type { LocalNote } from '../records/notes'
import { titleOf } from './titles'

const withOwner = ({ text, owner }: ActionItem): string => (owner ? `${text} (${owner})` : text)

/** A write-up line by line, for one that didn't come that way. */
export function enhancedLinesFromWriteup(writeup: Writeup | null): EnhancedLine[] {
  if (!writeup) return []
  const heading = (text: string): EnhancedLine => ({ kind: 'heading', text, from: 'transcript' })
  const { sections, decisions, actionItems } = writeup
  const lines = sections.flatMap((section) => [
    heading(section.heading),
    ...section.bullets.map(({ text, from }): EnhancedLine => ({ kind: 'bullet', text, from })),
  ])
  if (decisions.length > 0) {
    lines.push(heading(t('notes.section.decisions')))
    lines.push(...decisions.map((text): EnhancedLine => ({ kind: 'bullet', text, from: 'transcript' })))
  }
  if (actionItems.length > 0) {
    lines.push(heading(t('notes.section.actionItems')))
    lines.push(
      ...actionItems.map(
        (item): EnhancedLine => ({ kind: 'bullet', text: withOwner(item), from: item.from }),
      ),
    )
  }
  return lines
}

/** The write-up as plain text, under its title. */
export function writeupText(note: LocalNote): string {
  const { writeup, enhancedLines } = note
  const body = writeup
    ? structured(writeup)
    : enhancedLines?.length
      ? enhancedLines.map(plainLine)
      : typedLines(note.typed)
  return noteText(titleOf(note), body)
}

function structured({ sections, decisions, actionItems }: Writeup): string[] {
  const block = (heading: string, lines: string[]) => (lines.length > 0 ? [heading, ...lines, ''] : [])
  return [
    ...sections.flatMap(({ heading, bullets }) => [heading, ...bullets.map(({ text }) => `- ${text}`), '']),
    ...block(
      t('notes.section.decisions'),
      decisions.map((text) => `- ${text}`),
    ),
    ...block(
      t('notes.section.actionItems'),
      actionItems.map((item) => `- [ ] ${withOwner(item)}`),
    ),
  ]
}

const PLAIN_LINE: Record<EnhancedLine['kind'], string> = {
  heading: '\n',
  bullet: '- ',
  subbullet: '  - ',
  text: '',
}

const plainLine = ({ kind, text }: EnhancedLine): string => PLAIN_LINE[kind] + text

const MARKDOWN_LINE: Record<EnhancedLine['kind'], string> = { ...PLAIN_LINE, heading: '\n## ' }

/** The write-up as Markdown. Whoever may open the note's share link finds it at the end. */
export function enhancedMarkdown(note: LocalNote, { includeShareFooter = true } = {}): string {
  const footer = includeShareFooter ? shareFooter(note) : ''
  if (!note.enhancedLines?.length) return (note.writeup ? writeupText(note) : typedMarkdown(note)) + footer
  const lines = note.enhancedLines.map(({ kind, text }) => MARKDOWN_LINE[kind] + textToMarkdown(text))
  return [titleLine(note), ...lines, ...actionBlock(note)].join('\n') + footer
}

/** What the person wrote is Markdown already, and keeps its lists and paragraphs. */
const typedMarkdown = (note: LocalNote): string => `${titleLine(note)}\n\n${note.typed.trim()}`.trim()

const titleLine = (note: LocalNote): string => `# ${textToMarkdown(titleOf(note))}`

/** The action items, unless the lines have them already. */
function actionBlock({ writeup, enhancedLines = [], ticked }: LocalNote): string[] {
  const items = writeup?.actionItems ?? []
  const heading = t('notes.section.actionItems')
  const isThere = enhancedLines.some(
    ({ kind, text }) => kind === 'heading' && (text === heading || /^\s*action\s+items?\s*$/i.test(text)),
  )
  if (items.length === 0 || isThere) return []
  const lines = items.map(
    (item, index) => `- [${ticked.includes(index) ? 'x' : ' '}] ${textToMarkdown(withOwner(item))}`,
  )
  return [`\n## ${heading}`, ...lines]
}

/** Where others can ask the transcript, at the end of every copy; nothing where they can’t. */
export function shareFooter(note: LocalNote): string {
  const url = effectiveShareVisibility(note) === 'private' ? null : chatUrlOf(note)
  return url ? `\n\n---\n${t('notes.share.chatFooterLine', { url })}` : ''
}

type Shared = Pick<LocalNote, 'shareVisibility' | 'visibility' | 'shareUrl' | 'shareToken'>

/** Who may open the note's link; a note shared in the workspace is open there even without one. */
export function effectiveShareVisibility({ shareVisibility, visibility }: Shared): ShareVisibility {
  if (shareVisibility && shareVisibility !== 'private') return shareVisibility
  return visibility === 'shared' || visibility === 'people' ? 'workspace' : 'private'
}

export function shareUrlOf({ shareUrl, shareToken }: Shared): string | null {
  const token = shareToken?.trim()
  return shareUrl?.trim() || (token ? `https://${WEB_DOMAIN}/t/${encodeURIComponent(token)}` : null)
}

/** Where others may ask the transcript; null where its owner doesn't let them. */
export const chatUrlOf = (note: Shared & Pick<LocalNote, 'shareAllowChat'>): string | null =>
  note.shareAllowChat === false ? null : shareUrlOf(note)
