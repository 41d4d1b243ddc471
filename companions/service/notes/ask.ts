/*
 * Answers questions about one note or about all notes that a person can see. Both routes turn
 * notes into readings, ask the language model first and fall back to the rules of `answer` when it
 * gives null. The sources of either answer are then mapped back to transcript lines that can be
 * quoted. `meetingReading` and `answered` do the same work for callers that have a note at hand.
 */
import {
  AskAcrossAnswer,
  AskAcrossQuestion,
  type AskAcrossSource,
  AskAnswer,
  AskQuestion,
  type AskSource,
  type TranscriptLine,
} from '@ravvel/contract/notes'
import { type Answer, answer } from '../answers/answer'
import { inEnglish } from '../answers/offered'
import { periodIn } from '../answers/period'
import type { Sentence } from '../answers/sentences'
import { answeredFrom } from '../language-model/questions'
import type { Area, Service } from '../service'
import { meetingOf } from './meetings'
import { type Note, type NoteReading, noteFor, notesFor, type Place, readingOf } from './readings'

/** About fifty hours of talk: reading more at once would hold everybody else up. */
const MOST_SENTENCES = 40_000

/**
 * Reads from the front of the list, so the order of `notes` decides which are left out. The limit
 * is checked before each note, not after: with notes of 25,000, 14,000 and 5,000 sentences, the
 * count is 39,000 after two, and the third is still read.
 */
function latest(notes: Note[]): NoteReading[] {
  const readings: NoteReading[] = []
  for (let count = 0; count < MOST_SENTENCES && readings.length < notes.length; ) {
    const reading = readingOf(notes[readings.length]!)
    readings.push(reading)
    count += reading.sentences.length
  }
  return readings
}

/** Questions about one note, also while it is being recorded, and about all of them. */
export const ask: Area = (service) => {
  service.route(
    'POST /v1/notes/:id/ask',
    { body: AskQuestion, answer: AskAnswer },
    async ({ params, body: { question, typedNotes }, caller, signal }) => {
      const meeting = meetingOf(service, params.id, caller.person.id, 'reader')
      // Only the person whose meeting it is can replace the stored notes with typed ones; for
      // other readers, `undefined` selects the stored text.
      const typed = meeting.person_id === caller.person.id ? typedNotes : undefined
      const reading = meetingReading(noteFor(service, meeting, caller.person.id), typed)
      const found = await answeredByModel(service, question, [reading], signal)
      return found ? asAnswer(found) : answered(question, reading)
    },
  )

  service.route(
    'POST /v1/notes/ask',
    { body: AskAcrossQuestion, answer: AskAcrossAnswer },
    async ({ body, caller, signal }) => {
      const { timeZone, folderId } = body
      // The period and the rules work on the English wording, while the model gets the question as
      // it was asked.
      const question = inEnglish(body.question)
      const all = await notesFor(service, caller.workspaceId, caller.person.id)
      const filed = folderId ? all.filter((note) => note.folderId === folderId) : all
      const period = periodIn(question, service.now(), timeZone)
      // The end is exclusive, so a note that starts exactly at `to` belongs to the next period.
      const inTime = period
        ? filed.filter(({ place: { startedAt } }) => startedAt >= period.from && startedAt < period.to)
        : filed
      const readings = latest(inTime)
      const counts = { notesRead: readings.length, notesTotal: all.length }
      if (readings.length === 0) {
        // The name loses its own "on" or "in" because "from" goes before it: "in May" gives "You
        // have no notes from May."
        const where = `${period ? ` from ${period.name.replace(/^(?:on|in) /i, '')}` : ''}${folderId ? ' in this folder' : ''}`
        return { answer: `You have no notes${where}.`, sources: [], ...counts }
      }
      // The period has already chosen the notes, so the rules get the question without its name.
      const found =
        (await answeredByModel(service, body.question, readings, signal)) ??
        answer(period ? question.replace(period.name, '') : question, readings, body.question)
      return { answer: found.answer, sources: found.sources.map(acrossSource), ...counts }
    },
  )
}

/** The application waits for a minute and a half. */
export const WAIT_MS = 80_000

async function answeredByModel(
  { languageModel }: Service,
  question: string,
  readings: NoteReading[],
  signal: AbortSignal,
): Promise<Answer<Sentence<Place>> | null> {
  if (!languageModel) return null
  return answeredFrom(languageModel, question, readings.map(dated), { withinMs: WAIT_MS, signal })
}

/** A note with its day, which tells what "tomorrow" was. */
function dated(reading: NoteReading): NoteReading {
  // The day comes from the first sentence, so a reading without sentences keeps its title as it
  // is.
  const { startedAt } = reading.sentences[0]?.source.note ?? {}
  const day = startedAt && new Date(startedAt).toLocaleDateString('en-GB', { dateStyle: 'long' })
  return { ...reading, title: [reading.title, day].filter(Boolean).join(', ') }
}

/** By rules, as fast as anybody asks. */
export const answered = (question: string, reading: NoteReading): AskAnswer =>
  asAnswer(answer(question, [reading]))

const asAnswer = ({ answer, sources }: Answer<Sentence<Place>>): AskAnswer => ({
  answer,
  sources: linesOf(sources).map(sourceOf),
})

/**
 * Sources in typed notes have no line and drop out here; several sentences from the same line
 * object give one source.
 */
const linesOf = (sources: Sentence<Place>[]): TranscriptLine[] => [
  ...new Set(sources.flatMap(({ source }) => source.line ?? [])),
]

const sourceOf = ({ speaker, label, startMs, text }: TranscriptLine): AskSource => ({
  speaker,
  ...(label && { label }),
  startMs,
  quote: text,
})

/**
 * A source without a transcript line is quoted by its own sentence, with no speaker or time.
 */
const acrossSource = ({ text, source: { note, line } }: Sentence<Place>): AskAcrossSource => ({
  noteId: note.id,
  noteTitle: note.title,
  noteStartedAt: note.startedAt,
  ...(line ? sourceOf(line) : { quote: text }),
})

/** `typed` are notes that have changed since the service heard of them. */
export function meetingReading(note: Note, typed = note.text): NoteReading {
  // What comes before a line that is exactly `Transcript:` is the person's own text, and what
  // comes after it is a transcript, used only when the note has none.
  const [own = '', told = ''] = typed.split(/^Transcript:$/m)
  // What the application sends for a note without typed ones is the write-up, which repeats the transcript.
  const writtenUp = new Set(note.text.trim() ? [] : [note.place.title, ...note.lines.map(({ text }) => text)])
  // Bullets and check boxes are cut off for the comparison only: "- [x] Send the plan" is dropped
  // if "Send the plan" was said, and otherwise stays as typed.
  const text = own
    .split('\n')
    .filter((line) => !writtenUp.has(line.replace(/^\s*- (?:\[[ x]\] )?/, '').trim()))
    .join('\n')
  return readingOf({
    ...note,
    text,
    transcript: note.transcript.length > 0 ? note.transcript : linesIn(told),
  })
}

/** A transcript that came as text, for a note that this service has lost: nobody knows its times. */
const linesIn = (told: string): TranscriptLine[] =>
  told.split('\n').flatMap((line) => {
    // Lines that don't begin with `You: ` or `Them: `, or have nothing after it, are left out.
    const [, speaker, text] = /^(You|Them): (.+)$/.exec(line) ?? []
    return text ? [{ speaker: speaker as 'You' | 'Them', text, startMs: 0, endMs: 0, chunk: 0 }] : []
  })
