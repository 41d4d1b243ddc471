/*
 * Takes in a recording chunk by chunk and stores the lines heard in it. Sound after the last pause
 * of a chunk is not understood yet: it is kept per speaker in `meeting_rest` and joined to the
 * next chunk. Hence the work on one meeting must go through `inOrder`, or two chunks could use the
 * same rest. When no more chunks come, `hearTheRest` understands what still waits and adds it to
 * the last chunk.
 */
import { CHUNK_START_HEADER, ChunkResult, NOTES_MAX_CHUNKS, type Speaker } from '@ravvel/contract/notes'
import { isWav, lanesOfWav } from '@ravvel/contract/wav'
import { localeOf } from '../languages'
import { refuse } from '../refusal'
import type { Area, Service } from '../service'
import { durationOf } from '../speech/audio'
import { hasSpeech, joined, type Listener, linesIn, NOTHING, type Sound, untilLastPause } from './hearing'
import { type MeetingRow, meetingOf, transcriptOf } from './meetings'
import { keepPrints } from './prints'

/** Some minutes of both channels; the application sends 12 seconds at a time. */
const CHUNK_BYTES = 16 * 1024 * 1024

/** The microphone's channel, then that of the computer's sound. */
const LANES: Speaker[] = ['You', 'Them']

/** The recording as it comes in, understood piece by piece. */
export const chunks: Area = (service) => {
  const { db, route } = service

  route('PUT /v1/notes/:id/chunks/:index', { answer: ChunkResult }, async (call) => {
    const meeting = meetingOf(service, call.params.id, call.caller.person.id)
    const index = wholeNumber(call.params.index)
    if (index === undefined || index >= NOTES_MAX_CHUNKS) refuse('bad_request', 'index: Not allowed')
    const startMs = wholeNumber(call.header(CHUNK_START_HEADER) ?? '')
    if (startMs === undefined) return refuse('bad_request', `${CHUNK_START_HEADER}: Not allowed`)
    const file = await call.bytes(CHUNK_BYTES)
    // `known` is asked inside the queue, not before it: when the same chunk is sent twice at once,
    // the second waits, finds the row of the first and is answered from it instead of being
    // inserted again.
    const result = await inOrder(
      meeting.id,
      () => known(meeting, index!) ?? take(meeting, index!, startMs, file),
    )
    service.talkReader?.ahead(transcriptOf(service, meeting))
    return result
  })

  function known(meeting: MeetingRow, index: number): ChunkResult | undefined {
    const row = db.get<{
      start_ms: number
      duration_ms: number
      silent_you: number
      silent_them: number
    }>('SELECT * FROM meeting_chunk WHERE meeting_id = ? AND number = ?', meeting.id, index)
    return (
      row && {
        index,
        startMs: row.start_ms,
        durationMs: row.duration_ms,
        duplicate: true,
        silent: { you: row.silent_you === 1, them: row.silent_them === 1 },
        lines: linesOf(meeting, index),
      }
    )
  }

  /** As far as can be told by now: what the other side says at its end may be understood only with the next chunk. */
  const linesOf = (meeting: MeetingRow, index: number) =>
    transcriptOf(service, meeting).filter(({ chunk }) => chunk === index)

  async function take(
    meeting: MeetingRow,
    index: number,
    startMs: number,
    file: Buffer,
  ): Promise<ChunkResult> {
    // Both channels run side by side, so they begin at the same time.
    const lanes = lanesIn(file).map((samples) => ({ startMs, samples }))
    // One that was late is understood by itself: what waits belongs to the latest.
    const isLatest = !db.get(
      'SELECT 1 FROM meeting_chunk WHERE meeting_id = ? AND number > ?',
      meeting.id,
      index,
    )
    // The results keep the order of `LANES`, on which `heard[0]` and `heard[1]` rely below.
    const heard = await Promise.all(
      LANES.map(async (speaker, lane) => {
        // A channel that the file doesn't have gets the samples of `NOTHING`.
        const sound = lanes[lane] ?? { startMs, samples: NOTHING.samples }
        const listener = listenerFor(service, meeting, speaker, index)
        const parts = isLatest ? joined(restOf(service, meeting.id, speaker), sound) : [sound]
        // Only the last part can end in the middle of a sentence, so it alone is cut at its last
        // pause. `pop` also takes it out of `parts`, or it would be heard twice in the next step.
        // A late chunk is heard whole and leaves nothing over.
        const { complete, rest } = isLatest
          ? untilLastPause(parts.pop()!)
          : { complete: parts.pop()!, rest: NOTHING }
        const lines = await Promise.all(
          [...parts, complete].map((part) => heardIn(service, meeting, part, listener)),
        )
        // Silence is judged by the sound of this chunk alone, without what waited from the one
        // before.
        return { speaker, rest, silent: !hasSpeech(sound), lines: lines.flat() }
      }),
    )
    const durationMs = durationOf(lanes[0]!.samples)
    const [you, them] = [heard[0]!.silent, heard[1]!.silent]
    // All hearing is done by now. If it fails, the chunk has no row, so sending it again has it
    // understood anew instead of answered as a duplicate.
    db.write(() => {
      // Somebody may have deleted the note meanwhile.
      meetingOf(service, meeting.id, meeting.person_id)
      db.run(
        'INSERT INTO meeting_chunk VALUES (?, ?, ?, ?, ?, ?, ?)',
        meeting.id,
        index,
        startMs,
        durationMs,
        you,
        them,
        JSON.stringify(heard.flatMap(({ lines }) => lines)),
      )
      // A late chunk has not used the waiting sound, so it must not replace it either.
      if (isLatest) for (const { speaker, rest } of heard) keepRest(service, meeting.id, speaker, rest)
      // A meeting that is done may be taken up again.
      db.run("UPDATE meeting SET status = 'recording', ended_at = NULL WHERE id = ?", meeting.id)
    })
    const lines = linesOf(meeting, index)
    return { index, startMs, durationMs, duplicate: false, silent: { you, them }, lines }
  }
}

/**
 * Takes one to ten digits and nothing else: "12" gives 12, while "", "-1" and "1.5" give
 * undefined.
 */
const wholeNumber = (text: string): number | undefined => (/^\d{1,10}$/.test(text) ? Number(text) : undefined)

const listenerFor = (service: Service, meeting: MeetingRow, speaker: Speaker, chunk: number): Listener => ({
  recogniser: service.recogniser,
  speaker,
  words: JSON.parse(meeting.words),
  locale: localeOf(service, meeting.person_id, meeting.language),
  chunk,
})

/** The lines of a sound. What their voices sound like is kept, too. */
async function heardIn(service: Service, { id }: MeetingRow, sound: Sound, listener: Listener) {
  const lines = await linesIn(sound, listener)
  await keepPrints(service, id, sound, lines)
  return lines
}

function lanesIn(file: Buffer): Buffer[] {
  try {
    // `Buffer.from` takes the whole underlying memory without copying it, so each lane needs a
    // buffer of its own. Files that are no WAV and those that fail to parse end in the same
    // refusal below.
    if (isWav(file)) return lanesOfWav(file, LANES.length).map(({ buffer }) => Buffer.from(buffer))
  } catch {}
  return refuse('unsupported_format', 'This recording can’t be read')
}

function restOf({ db }: Service, id: string, speaker: Speaker): Sound {
  const rest = db.get<{ start_ms: number; base64: string }>(
    'SELECT start_ms, base64 FROM meeting_rest WHERE meeting_id = ? AND speaker = ?',
    id,
    speaker,
  )
  return rest ? { startMs: rest.start_ms, samples: Buffer.from(rest.base64, 'base64') } : NOTHING
}

function keepRest({ db }: Service, id: string, speaker: Speaker, rest: Sound): void {
  // A rest without speech also removes the older row, which would otherwise be put before the next
  // chunk a second time.
  if (!hasSpeech(rest)) db.run('DELETE FROM meeting_rest WHERE meeting_id = ? AND speaker = ?', id, speaker)
  else
    db.run(
      'INSERT OR REPLACE INTO meeting_rest VALUES (?, ?, ?, ?)',
      id,
      speaker,
      Math.round(rest.startMs),
      rest.samples.toString('base64'),
    )
}

/**
 * The last piece of work for each meeting, by its id. It lives in memory, so it orders the work of
 * this process only.
 */
const working = new Map<string, Promise<unknown>>()

/** One piece of a meeting after the other: each is understood with what the one before has left. */
export async function inOrder<T>(id: string, work: () => T | Promise<T>): Promise<T> {
  // Reading the map and setting it happen without an `await` between them, so no two callers wait
  // for the same predecessor. `done` never rejects: a failed piece reaches its own caller through
  // `mine`, and the next one still runs.
  const mine = (working.get(id) ?? Promise.resolve()).then(work)
  const done = mine.catch(() => {})
  working.set(id, done)
  try {
    return await mine
  } finally {
    // If someone has queued up meanwhile, the entry is theirs and must stay.
    if (working.get(id) === done) working.delete(id)
  }
}

/** Understands the sound that still waited for its sentence to end. */
export async function hearTheRest(service: Service, meeting: MeetingRow): Promise<void> {
  const { db } = service
  // These lines are read before the hearing and written back whole after it, so no other work may
  // change this row in between.
  const last = db.get<{ number: number; lines: string }>(
    'SELECT number, lines FROM meeting_chunk WHERE meeting_id = ? ORDER BY number DESC LIMIT 1',
    meeting.id,
  )
  // Without a chunk, no sound can be waiting.
  if (!last) return
  const more = await Promise.all(
    LANES.map((speaker) =>
      heardIn(
        service,
        meeting,
        restOf(service, meeting.id, speaker),
        listenerFor(service, meeting, speaker, last.number),
      ),
    ),
  )
  // The new lines and the removal of the rest belong together: a rest that stayed would be heard
  // and added again by the next call.
  db.write(() => {
    db.run(
      'UPDATE meeting_chunk SET lines = ? WHERE meeting_id = ? AND number = ?',
      JSON.stringify([...JSON.parse(last.lines), ...more.flat()]),
      meeting.id,
      last.number,
    )
    db.run('DELETE FROM meeting_rest WHERE meeting_id = ?', meeting.id)
  })
}
