/*
 * Gives the stored lines of a meeting new voices in one pass over all of its chunks. The parsed
 * lines are shared between the chunks and the sorted list, so setting a voice on a line also
 * changes the chunk that is written back. Either all the lines that count get their voice from
 * `voicesOf`, or nothing is written.
 */
import type { Service } from '../service'
import { type Said, voicesOf } from './likeness'
import { printsOf } from './prints'
import type { HeardLine } from './voices'

/** Gives each line of a meeting its voice, once the model has heard all of them. */
export function tellApart(service: Service, id: string): void {
  const { db } = service
  const chunks = db
    .all<{ number: number; lines: string }>(
      'SELECT number, lines FROM meeting_chunk WHERE meeting_id = ?',
      id,
    )
    .map(({ number, lines }) => ({ number, lines: JSON.parse(lines) as HeardLine[] }))
  const all = chunks.flatMap(({ lines }) => lines).sort((a, b) => a.startMs - b.startMs)
  const theirs = all.filter(({ speaker }) => speaker === 'Them')
  // In one room, everybody speaks into the microphone.
  const heard = theirs.length > 0 ? theirs : all
  const printOf = printsOf(service, id)
  const said = heard.flatMap((line): Said[] => {
    const print = printOf(line)
    return print ? [{ print, voice: line.voice }] : []
  })
  // `voices` is matched to `heard` by position below, so a single line without a print would shift
  // all the voices after it.
  if (said.length < heard.length) return
  const voices = voicesOf(said)
  // Lines without a voice don't count as another person.
  const isAlone = new Set(voices.filter(Boolean)).size < 2
  if (theirs.length === 0 && isAlone) return
  for (const [at, line] of heard.entries()) line.voice = voices[at]
  db.write(() => {
    for (const { number, lines } of chunks)
      db.run(
        'UPDATE meeting_chunk SET lines = ? WHERE meeting_id = ? AND number = ?',
        JSON.stringify(lines),
        id,
        number,
      )
  })
}
