/*
 * Builds up to five candidates in a fixed order, drops those already asked, and keeps the first
 * three, so a later one moves up once an earlier one was asked.
 */
import { t } from '../../../../shared/i18n'
import type { LocalNote } from '../../../../shared/records/notes'

const MOST = 3

/** What could be asked next about a note; nothing that was asked before. */
export function nextQuestions({ title, writeup }: LocalNote, asked: readonly string[]): string[] {
  const owner = writeup?.actionItems.find((item) => item.owner && item.owner !== 'You')?.owner
  // Only the first letter changes, to fit inside a sentence: “Budget Review” becomes “budget
  // Review”. A blank title gives an empty topic and the general question.
  const topic = title.trim() && title.trim()[0]!.toLocaleLowerCase() + title.trim().slice(1)
  const known = new Set(asked.map((question) => question.toLocaleLowerCase()))
  return [
    owner && t('notes.ask.next.ownerAgreed', { owner }),
    t((writeup?.decisions.length ?? 0) > 1 ? 'notes.ask.next.whatElseDecided' : 'notes.ask.next.whatDecided'),
    t('notes.ask.next.whatOpen'),
    topic ? t('notes.ask.next.draftTeamTopic', { topic }) : t('notes.ask.next.draftTeamMeeting'),
    t('notes.ask.next.listActionItems'),
  ]
    .filter((question): question is string => Boolean(question) && !known.has(question!.toLocaleLowerCase()))
    .slice(0, MOST)
}
