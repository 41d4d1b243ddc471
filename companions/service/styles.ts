/*
 * Keeps one instruction text for each person and kind of application, and shows what such a text
 * would do to a sample. Saving and listing work on the table alone; the try route stores nothing
 * and asks the language model first, with the rules as its fallback. The two functions at the end
 * read the same table for a given service.
 */
import { withoutLastStops } from '@ravvel/contract/abbreviations'
import {
  CategoryInstructions,
  CategoryInstructionsInput,
  CategoryInstructionsList,
  CustomStyleTry,
  CustomStyleTryResult,
  StyleCategory,
} from '@ravvel/contract/styles'
import { styledAsWished } from './language-model/styles'
import { refuse } from './refusal'
import type { Caller } from './router'
import type { Area, Service } from './service'
import { format, languageOf, phrasesOf } from './text/format'
import { asWished } from './text/wishes'

/** What people write about how their texts should sound, for each kind of application. */
export const styles: Area = (service) => {
  const { db, migrate, now, route } = service
  migrate('styles', [
    `CREATE TABLE style_instructions (
      person_id TEXT NOT NULL REFERENCES person ON DELETE CASCADE,
      kind TEXT NOT NULL,
      instructions TEXT NOT NULL,
      updated_at INTEGER NOT NULL,
      PRIMARY KEY (person_id, kind)
    );`,
  ])

  route('GET /v1/styles/instructions', { answer: CategoryInstructionsList }, ({ caller }) => {
    const written = instructionsOf(service, caller.person.id)
    // A category without a row is answered as empty with time 0, so the list has an entry for each
    // category, in the order of the contract.
    const none = { instructions: '', updatedAt: 0 }
    return {
      categories: StyleCategory.options.map(
        (kind) => written.find((it) => it.kind === kind) ?? { kind, ...none },
      ),
    }
  })

  route(
    'PUT /v1/styles/instructions/:kind',
    { body: CategoryInstructionsInput, answer: CategoryInstructions },
    ({ body: { instructions }, params, caller }) => {
      const kind = StyleCategory.safeParse(params.kind)
      if (!kind.success) return refuse('not_found', 'There is no such category')
      const updatedAt = now()
      // The key of person and kind makes a second text replace the first. The values go in by
      // position, so they must keep the order of the table's columns.
      db.run(
        'INSERT OR REPLACE INTO style_instructions VALUES (?, ?, ?, ?)',
        caller.person.id,
        kind.data,
        instructions,
        updatedAt,
      )
      return { kind: kind.data, instructions, updatedAt }
    },
  )

  route(
    'POST /v1/styles/custom/try',
    { body: CustomStyleTry, answer: CustomStyleTryResult },
    async ({ body, signal }) => {
      const { text, instructions, type, tone = 'neutral' } = body
      // A kind that is sent wins over a type; with neither, "social" leads to "other".
      const kind = body.kind ?? KIND_OF_TYPE[type ?? 'social']
      const phrases = phrasesOf(text, body.language)
      const before = format(phrases, [], { kind, tone })
      const toned = (text: string) => (tone === 'casual' ? withoutLastStops(text) : text)
      const patience = { withinMs: PREVIEW_MS, signal }
      // The model gets the sample with the tone already applied, and its answer is taken as it
      // comes. Only when it gives none do the rules work on the untoned text, and the last stops
      // go afterwards, so that a wish can't bring them back in a casual text.
      const after =
        (await styledAsWished(service.languageModel, toned(before), instructions, patience)) ??
        toned(asWished(before, instructions, languageOf(phrases) === 'en'))
      return { before, after }
    },
  )
}

/** The Style screen waits for 20 seconds. */
const PREVIEW_MS = 18_000

/**
 * Read only while a request is handled, so it may stand below the routes that use it.
 */
const KIND_OF_TYPE = {
  email: 'email',
  chat: 'messaging',
  docs: 'docs',
  code: 'code',
  social: 'other',
} as const

/** What the person has written, for each kind of application that they thought of. */
export const instructionsOf = ({ db }: Service, personId: string): CategoryInstructions[] =>
  db.all<CategoryInstructions>(
    'SELECT kind, instructions, updated_at AS updatedAt FROM style_instructions WHERE person_id = ?',
    personId,
  )

/** Empty when the person has written none, or nobody is signed in. */
export function instructionsFor({ db }: Service, { person }: Caller, kind: StyleCategory): string {
  const row = db.get<{ instructions: string }>(
    'SELECT instructions FROM style_instructions WHERE person_id = ? AND kind = ?',
    person?.id,
    kind,
  )
  return row?.instructions ?? ''
}
