import type { TranscriptLine } from '@ravvel/contract/notes'
import type { Area, Service } from '../service'
import { BYTES_PER_MS } from '../speech/pauses'
import type { VoicePrint } from '../speech/voice-prints'
import type { Sound } from './hearing'

/** An application may be without a connection for some days before it sends the rest of a recording. */
const UNFINISHED_MS = 7 * 24 * 60 * 60_000
/** So long after it stopped by itself, a recording can be taken up again. */
const RESUMABLE_MS = 30 * 60_000
const LOOK_MS = 60_000

/**
 * What the voices of a meeting sound like. That is a person's own: it stands in no note and no export, and is kept only
 * as long as there may be more to compare it with.
 */
export const prints: Area = (service) => {
  const { every, migrate } = service
  migrate('prints', [
    `CREATE TABLE meeting_voices (
      meeting_id TEXT PRIMARY KEY REFERENCES meeting ON DELETE CASCADE,
      forget_at INTEGER NOT NULL
    );
    CREATE TABLE voice_print (
      meeting_id TEXT NOT NULL REFERENCES meeting_voices ON DELETE CASCADE,
      -- The line that was said.
      speaker TEXT NOT NULL,
      start_ms INTEGER NOT NULL,
      spoken_ms INTEGER NOT NULL,
      base64 TEXT NOT NULL,
      PRIMARY KEY (meeting_id, speaker, start_ms)
    );
    CREATE TRIGGER voices_without_note AFTER INSERT ON sync_row
    WHEN NEW.entity = 'note' AND NEW.deleted_at IS NOT NULL
    BEGIN DELETE FROM meeting_voices WHERE meeting_id = NEW.id; END;`,
  ])
  every(LOOK_MS, () => forgetWhatIsDue(service))
  forgetWhatIsDue(service)
}

function forgetWhatIsDue({ db, now }: Service): void {
  if (db.run('DELETE FROM meeting_voices WHERE forget_at <= ?', now()) > 0) db.emptyLog()
}

type Line = Pick<TranscriptLine, 'speaker' | 'startMs' | 'endMs'>

/** Keeps a print for each line of a sound. */
export async function keepPrints(service: Service, id: string, sound: Sound, lines: Line[]): Promise<void> {
  const { db, now, voicePrints } = service
  const at = (ms: number) => (ms - sound.startMs) * BYTES_PER_MS
  const made = await Promise.all(
    lines.map(async (line) => {
      const print = await voicePrints.of(sound.samples.subarray(at(line.startMs), at(line.endMs)))
      return print ? [{ ...line, print }] : []
    }),
  )
  if (made.flat().length === 0) return
  db.write(() => {
    // Somebody may have deleted the note meanwhile.
    if (!db.get('SELECT 1 FROM meeting WHERE id = ?', id)) return
    db.run(
      'INSERT INTO meeting_voices VALUES (?, ?) ON CONFLICT DO UPDATE SET forget_at = excluded.forget_at',
      id,
      now() + UNFINISHED_MS,
    )
    for (const { speaker, startMs, print } of made.flat())
      db.run(
        'INSERT OR REPLACE INTO voice_print VALUES (?, ?, ?, ?, ?)',
        id,
        speaker,
        startMs,
        Math.round(print.spokenMs),
        Buffer.from(Float32Array.from(print.numbers).buffer).toString('base64'),
      )
  })
}

/** Once a meeting is written up, its prints wait only for somebody who resumes the recording. */
export function forgetSoon({ db, now }: Service, id: string): void {
  const sql = 'UPDATE meeting_voices SET forget_at = min(forget_at, ?) WHERE meeting_id = ?'
  db.run(sql, now() + RESUMABLE_MS, id)
}

/** The print of a line that was said in a meeting, as long as it is kept. */
export function printsOf({ db }: Service, id: string): (line: Line) => VoicePrint | undefined {
  const rows = db.all<{ speaker: string; start_ms: number; spoken_ms: number; base64: string }>(
    'SELECT * FROM voice_print WHERE meeting_id = ?',
    id,
  )
  const prints = new Map(
    rows.map(({ speaker, start_ms, spoken_ms, base64 }) => {
      const numbers = new Float32Array(new Uint8Array(Buffer.from(base64, 'base64')).buffer)
      return [`${speaker} ${start_ms}`, { numbers, spokenMs: spoken_ms }]
    }),
  )
  return ({ speaker, startMs }) => prints.get(`${speaker} ${startMs}`)
}
