/*
 * Turns the counts of an import into lines of text, both for what an application has to offer and
 * for what an import brought in. Sources and reports are first brought into one tuple of four
 * numbers, so that a single function can word them all. The order of words, snippets, notes and
 * history holds these parts together, because a number finds its text by its place alone.
 */
import { localeTag, t } from '../../../shared/i18n'
import type { ImportReport, ImportSource } from '../../../shared/records/library'

/**
 * The place of a key picks its number from Counts, so a change of order here has to be made in
 * countsOf and receiptLine too.
 */
const COUNTS = ['countWords', 'countSnippets', 'countNotes', 'countHistory'] as const

type Counts = [words: number, snippets: number, notes: number, history: number]

const countsOf = (it: ImportSource): Counts => [
  it.dictionaryCount,
  it.snippetsCount,
  it.notesCount,
  it.historyCount,
]

export const hasData = (source: ImportSource): boolean => countsOf(source).some((count) => count > 0)

/**
 * Any source but wispr_flow gets the second name, so a further source needs a case of its own.
 */
export const appName = (source: string): string => (source === 'wispr_flow' ? 'Wispr Flow' : 'Typeless')

/** "12 words, 3 notes": what there is none of isn't told. */
function importCountsSummary(counts: Counts): string {
  const parts = COUNTS.flatMap((text, place) => {
    const count = counts[place]!
    return count > 0 ? [t(`settings.data.import.${text}`, { count })] : []
  })
  // As units, they would stand without anything between them in Chinese, Japanese and Korean.
  return new Intl.ListFormat(localeTag(), { type: 'conjunction', style: 'narrow' }).format(parts)
}

/** What several applications hold together, for the one line that the first run has for them. */
export function offerLine(sources: ImportSource[]): { apps: string; summary: string } {
  // The sums go place by place: [3, 0, 1, 0] and [2, 5, 0, 0] give [5, 5, 1, 0]. Without sources
  // the four zeros remain.
  const counts = sources
    .map(countsOf)
    .reduce<Counts>((sums, more) => sums.map((sum, place) => sum + more[place]!) as Counts, [0, 0, 0, 0])
  const summary = importCountsSummary(counts)
  const names = sources.map(({ source }) => appName(source))
  // Place 3 is the history, which has a sentence of its own around the summary.
  return {
    apps: new Intl.ListFormat(localeTag(), { type: 'conjunction' }).format(names),
    summary: counts[3] > 0 ? t('setup.import.subWithHistory', { summary }) : summary,
  }
}

export const foundLine = (found: ImportSource): string =>
  t('settings.data.import.foundWithSummary', {
    app: appName(found.source),
    summary: importCountsSummary(countsOf(found)),
  })

export function receiptLine(report: ImportReport): string {
  const { wordsImported, snippetsImported, notesImported, historyImported } = report
  const summary = importCountsSummary([wordsImported, snippetsImported, notesImported, historyImported])
  // Four zeros leave no parts, and a list of nothing is formatted as an empty string.
  if (!summary) return t('settings.data.import.receiptAllSkipped', { app: appName(report.source) })
  return t('settings.data.import.receipt', { summary })
}
