/*
 * Turns a note into a Markdown, PDF or Word file at a path the person picks. Title, body and
 * transcript lines are prepared first, then the path is asked for, and only then is the PDF or
 * Word content made. The dependencies do the asking, printing and converting; the write comes
 * last, so a cancelled or failed export leaves the chosen path untouched.
 */
import { extname } from 'node:path'
import type { TranscriptLine } from '@ravvel/contract/notes'
import { t } from '../../shared/i18n'
import { titleOf } from '../../shared/notes/titles'
import { enhancedMarkdown } from '../../shared/notes/writeup'
import type { ExportFormat, LocalNote } from '../../shared/records/notes'
import type { Result } from '../../shared/records/result'
import { replaceFile } from '../files'
import { messageOf } from '../message-of'
import type { NotesApi } from './api'
import { noteHtml } from './export-page'

export interface ExportDeps {
  note(id: string): LocalNote | null
  api: Pick<NotesApi, 'exportDocx'>
  /** Where the file goes; null when the person thinks better of it. */
  chooseFile(name: string, format?: ExportFormat): Promise<string | null>
  print(html: string, id: string): Promise<Uint8Array>
  log(line: string): void
}

/** Writes a note, and below it all that was said, to a file whose ending decides what it becomes. */
export async function exportNote(
  deps: ExportDeps,
  id: string,
  format?: ExportFormat,
): Promise<Result<{ path: string }>> {
  const note = deps.note(id)
  if (!note) return { ok: false, message: t('main.notes.gone') }
  const title = titleOf(note)
  const body = enhancedMarkdown(note)
  const said = (note.transcript ?? []).map(saidLine)
  // The empty strings become blank lines around the heading. Without a transcript the text is the
  // body and a line break.
  const transcript =
    said.length > 0 ? ['', `## ${t('main.notes.transcriptHeading')}`, '', said.join('\n\n')] : []
  const text = `${[body, ...transcript].join('\n')}\n`
  const path = await deps.chooseFile(fileNameOf(title), format)
  if (!path) return { ok: false, message: t('main.export.cancelled'), cancelled: true }

  // The typed ending wins over the format: "a.md" stays Markdown even if a PDF was asked for.
  // Endings other than pdf and docx get the Markdown text.
  const ending = extname(path).slice(1).toLowerCase() || format
  let content: string | Uint8Array = text
  if (ending === 'pdf') content = await deps.print(noteHtml(title, body, said), note.id)
  else if (ending === 'docx') {
    try {
      content = await deps.api.exportDocx(note.workspaceId, title, text)
    } catch (error) {
      deps.log(`the Word file of note ${id}: ${messageOf(error)}`)
      return { ok: false, message: t('main.notes.exportDocxFailed') }
    }
  }
  replaceFile(path, content)
  return { ok: true, path }
}

function saidLine({ startMs, speaker, label, text }: TranscriptLine): string {
  // Rounds down, and minutes run on past the hour: 3,723,000 ms gives 62:03.
  const seconds = Math.floor(startMs / 1000)
  const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
  return `[${time}] ${label || speaker}: ${text}`
}

/**
 * Trimming comes after the cut, as the 80th character may be a space.
 */
export const fileNameOf = (title: string): string =>
  title
    .replace(/[^\p{L}\p{M}\p{N}\s._-]/gu, '')
    .replace(/\s+/g, ' ')
    .slice(0, 80)
    .trim() || 'Note'
