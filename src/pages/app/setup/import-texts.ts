/*
 * Turns the sources found for an import into text in the person's language: a list of the
 * applications' names and a summary of how much they hold together.
 */
import { localeTag, t } from '../../../shared/i18n'
import type { ImportSource } from '../../../shared/records/library'

const APP_NAMES: Record<string, string> = { wispr_flow: 'Wispr Flow' }

/**
 * A source without an entry in the table gets the fallback name, and equal names aren't merged.
 */
export const otherAppNames = (sources: ImportSource[]): string =>
  new Intl.ListFormat(localeTag(), { type: 'conjunction' }).format(
    sources.map(({ source }) => APP_NAMES[source] ?? 'Typeless'),
  )

/** What all of them hold together. */
export function importCountsSummary(sources: ImportSource[]): string {
  const sum = (field: 'dictionaryCount' | 'snippetsCount' | 'notesCount' | 'historyCount') =>
    sources.reduce((count, source) => count + source[field], 0)
  const history = sum('historyCount')
  const counts = [
    [sum('dictionaryCount'), 'settings.data.import.countWords'],
    [sum('snippetsCount'), 'settings.data.import.countSnippets'],
    [sum('notesCount'), 'settings.data.import.countNotes'],
    [history, 'settings.data.import.countHistory'],
  ] as const
  // Sources with 3 and 4 words give one part with the count 7; a kind whose sum is 0 leaves no
  // part. If all four are 0, the summary is an empty string.
  const texts = counts.flatMap(([count, key]) => (count > 0 ? t(key, { count }) : []))
  const summary = new Intl.ListFormat(localeTag(), { type: 'unit', style: 'short' }).format(texts)
  return history > 0 ? t('setup.import.subWithHistory', { summary }) : summary
}
