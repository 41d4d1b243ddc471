import type { LocalNote } from '../records/notes'

/** Whoever wrote the note speaks on the other side then, with a voice of their own. */
const OWNER = 'owner'

/** A note as others than its owner read it: its "You" is a colleague with a name. */
export function forOthers(note: LocalNote, owner: string): LocalNote {
  const { transcript, writeup, enhancedLines, calendarEvent } = note
  const named = (name: string) => (name === 'You' ? owner : name)
  return {
    ...note,
    transcript: transcript.map((line) =>
      line.speaker === 'You' ? { ...line, speaker: 'Them', voice: OWNER, label: owner } : line,
    ),
    writeup: writeup && {
      ...writeup,
      actionItems: writeup.actionItems.map((item) => ({ ...item, owner: item.owner && named(item.owner) })),
      people: writeup.people.map(named),
    },
    // Lines name people at their start, "You: ", or at their end, " (You)".
    enhancedLines: enhancedLines?.map((line) => ({
      ...line,
      text: line.text.replace(/^You(?=: )|(?<= \()You(?=\)$)/g, () => owner),
    })),
    calendarEvent: calendarEvent && {
      ...calendarEvent,
      attendees: calendarEvent.attendees?.map(({ self: _, ...attendee }) => attendee),
    },
  }
}
