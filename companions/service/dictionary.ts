import { diffComm } from 'node-diff3'
import * as z from 'zod'
import { sentencesIn } from './answers/sentences'
import type { Area } from './service'
import { addRow } from './sync/changes'
import { DAYS_AND_MONTHS, properNames } from './text/names'
import { isCommon } from './text/own-words'
import { spelledToday } from './text/spellings'

const PostPasteEdit = z.object({
  signal: z.literal('post_paste_edit'),
  pasted: z.string().max(50_000),
  edited: z.string().max(110_000),
  existingWords: z.array(z.string()),
})

const Learned = z.object({ added: z.array(z.object({ id: z.string(), term: z.string() })) })
const LearnedIds = z.object({ ids: z.array(z.string()) })

/** Learns special spellings, names above all, from what people correct in a dictation. */
export const dictionary: Area = (service) => {
  const { db, migrate, route } = service
  migrate('dictionary', [
    `CREATE TABLE learned_word (
      id TEXT PRIMARY KEY,
      person_id TEXT NOT NULL REFERENCES person ON DELETE CASCADE
    );`,
  ])

  /** The terms that the person took back; their applications keep them as a setting. */
  const dismissed = (personId: string): string[] =>
    db
      .all<{ value: string }>(
        `SELECT term.value FROM sync_row,
           json_each(iif(json_valid(row ->> 'value'), row ->> 'value', '[]')) AS term
         WHERE space = ? AND entity = 'setting' AND deleted_at IS NULL
           AND row ->> 'key' = 'dismissed_learned_words_v1'`,
        personId,
      )
      .map(({ value }) => String(value))

  route('POST /v1/dictionary/extract', { body: PostPasteEdit, answer: Learned }, async ({ body, caller }) => {
    const { pasted, edited, existingWords } = body
    // Its tables take half a second to load.
    const { eld } = await import('eld/extrasmall')
    const isGerman = eld.detect(edited).language === 'de'
    const known = new Set(
      [...existingWords, ...dismissed(caller.person.id)].map((term) => term.toLowerCase()),
    )
    const terms = correctedTerms(pasted, edited, isGerman).filter((term) => !known.has(term.toLowerCase()))
    const added = terms.map((term) => {
      const id = addRow(service, caller, 'word', { text: term, visibility: 'private' })
      db.run('INSERT INTO learned_word VALUES (?, ?)', id, caller.person.id)
      return { id, term }
    })
    return { added }
  })

  route('GET /v1/dictionary/auto', { answer: LearnedIds }, ({ caller }) => {
    const learned = db.all<{ id: string }>(
      'SELECT id FROM learned_word WHERE person_id = ?',
      caller.person.id,
    )
    return { ids: learned.map(({ id }) => id) }
  })
}

const wordsOf = (text: string): string[] => text.match(/[\p{L}\p{N}][\p{L}\p{M}\p{N}'’-]*/gu) ?? []

/** Whoever replaces more words at once says something else, in place of correcting how it is written. */
const LONGEST_CORRECTION = 4

/** The names and other specially written words that took the place of similar ones. */
export function correctedTerms(pasted: string, edited: string, isGerman = false): string[] {
  const before = wordsOf(pasted)
  // Every sentence begins with a capital, and in German every noun; one that stands elsewhere says something.
  const special = sentencesIn(edited).flatMap((sentence) =>
    wordsOf(sentence).filter((word, index) => /\p{Lu}/u.test(index && !isGerman ? word : word.slice(1))),
  )
  const corrected = diffComm(before, wordsOf(edited)).flatMap(({ buffer1 = [], buffer2 = [] }) =>
    Math.max(buffer1.length, buffer2.length) > LONGEST_CORRECTION
      ? []
      : buffer2.filter((word) => buffer1.some((other) => isCorrection(word, other))),
  )
  return [...new Set(special)].filter((word) => corrected.includes(word) && !before.includes(word))
}

function isCorrection(word: string, other: string): boolean {
  const [small, wrong] = [word.toLowerCase(), other.toLowerCase()]
  if (isOrdinary(word) || isCommon(word)) return false
  return small === wrong ? spelledToday(properNames(small)) !== word : areSimilar(small, wrong)
}

/** "I", "I’m", and another day or month than was said. */
const isOrdinary = (word: string): boolean => /^I(?:$|['’])/.test(word) || DAYS_AND_MONTHS.includes(word)

/** Whether at most half of the letters differ. */
function areSimilar(a: string, b: string): boolean {
  let distances = Array.from(b, (_, index) => index + 1)
  Array.from(a).forEach((letter, row) => {
    let [left, above] = [row + 1, row]
    distances = distances.map((up, column) => {
      left = Math.min(left + 1, up + 1, above + (letter === b[column] ? 0 : 1))
      above = up
      return left
    })
  })
  return distances.at(-1)! <= Math.max(a.length, b.length) / 2
}
