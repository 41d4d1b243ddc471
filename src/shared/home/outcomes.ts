/*
 * Puts the counts of notes and of listening into a line, a smaller addition and a combined text.
 * Each formatter tries its cases from the strongest to the weakest and returns the first that
 * applies, so the order of the conditions decides what is shown. When none applies, nothingYet
 * builds the answer and marks it as having no content.
 */
import type { HomeListenSummary, HomeNotesSummary } from '@ravvel/contract/home'
import { t } from '../i18n'
import type { HomeAlso, HomeOutcome } from '../records/home'
import { formatHomeDuration } from './durations'

const nothingYet = (line: string, meta: string): HomeOutcome => ({
  line,
  meta,
  combined: line,
  hasContent: false,
})

/** What came of recorded meetings, or of quick notes while there are no meetings. */
export function formatNotesOutcome(notes: HomeNotesSummary): HomeOutcome {
  const { meetingCount, meetingDurationMs, writtenWords, quickNoteCount } = notes
  // A single meeting is enough to leave the quick notes unmentioned.
  if (meetingCount > 0) {
    const line = t('home.notesOutcome.meetings', { count: meetingCount })
    const duration = formatHomeDuration(meetingDurationMs)
    const words =
      writtenWords > 0
        ? t('home.notesOutcome.wordsWritten', { count: writtenWords })
        : t('home.notesOutcome.written')
    // The duration is null below a minute. Only then do the written words take its place, or a
    // plain text if there are none either.
    const meta = duration ? t('home.notesOutcome.durationWritten', { duration }) : words
    return { line, meta, combined: t('home.notesOutcome.combined', { line, meta }), hasContent: true }
  }
  if (quickNoteCount > 0) {
    const line = t('home.notesOutcome.quickNotes', { count: quickNoteCount })
    return { line, meta: t('home.notesOutcome.savedInNotes'), combined: line, hasContent: true }
  }
  return nothingYet(t('home.notesOutcome.emptyLine'), t('home.notesOutcome.emptyMeta'))
}

/** What came of listening; texts that wait to be heard count when nothing was heard. */
export function formatListenOutcome(listen: HomeListenSummary): HomeOutcome {
  const { listenedMs, wordsListened, articleCount, savedCount } = listen
  const duration = formatHomeDuration(listenedMs)
  const articles = articleCount > 0 ? t('home.listenOutcome.articles', { count: articleCount }) : null
  const joined = (line: string, meta: string) => t('home.listenOutcome.combined', { line, meta })
  // From one full minute on the time heard leads. Without any article the addition is a general
  // text, which is kept out of `combined`.
  if (duration) {
    const line = t('home.listenOutcome.durationListened', { duration })
    const meta = articles ?? t('home.listenOutcome.savedInListen')
    return { line, meta, combined: articles ? joined(line, articles) : line, hasContent: true }
  }
  // Less than a minute was heard, so there is no duration to show. This needs an article as well
  // as words; otherwise the saved texts below get their turn.
  if (wordsListened > 0 && articles) {
    const line = t('home.listenOutcome.underMinuteListened')
    return { line, meta: articles, combined: joined(line, articles), hasContent: true }
  }
  // Reached only when there is nothing to say about listening itself.
  if (savedCount > 0) {
    const line = t('home.listenOutcome.articlesSaved', { count: savedCount })
    return { line, meta: t('home.listenOutcome.readyToPlay'), combined: line, hasContent: true }
  }
  return nothingYet(t('home.listenOutcome.emptyLine'), t('home.listenOutcome.emptyMeta'))
}

/** What else there is to begin with. */
export const homeEmptyAlsoItems = (): HomeAlso[] => [
  { id: 'notes', title: t('home.empty.also.notes.title'), detail: t('home.empty.also.notes.detail') },
  { id: 'listen', title: t('home.empty.also.listen.title'), detail: t('home.empty.also.listen.detail') },
  {
    id: 'dictionary',
    title: t('home.empty.also.dictionary.title'),
    detail: t('home.empty.also.dictionary.detail'),
  },
]
