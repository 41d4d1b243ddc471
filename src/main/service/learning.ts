import { authedFetch, readJson, type ServiceAccess } from './request'

/** A word that the service added to the person's dictionary. */
export interface LearnedWord {
  id: string
  term: string
}

/** Shows the service what the person corrected; answers the words that it learned. Never fails. */
export async function learnFromEdit({
  pasted,
  edited,
  existingWords,
  ...access
}: ServiceAccess & { pasted: string; edited: string; existingWords: string[] }): Promise<LearnedWord[]> {
  const body = { signal: 'post_paste_edit', pasted, edited, existingWords }
  const { added } = await answerOf(access, '/v1/dictionary/extract', body)
  if (!Array.isArray(added)) return []
  return added.flatMap((word) => {
    const term = typeof word?.term === 'string' ? word.term.trim() : ''
    return typeof word?.id === 'string' && term ? [{ id: word.id, term }] : []
  })
}

/** The ids of all the words that the service ever added; null when it can't be asked. Never fails. */
export async function autoAddedWordIds(access: ServiceAccess): Promise<string[] | null> {
  const { ids } = await answerOf({ timeoutMs: 4000, ...access }, '/v1/dictionary/auto')
  return Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : null
}

async function answerOf(
  access: ServiceAccess,
  path: string,
  body?: object,
): Promise<Record<string, unknown>> {
  try {
    const answer = await authedFetch(access, path, body)
    return (answer.ok && ((await readJson(answer)) as Record<string, unknown> | null)) || {}
  } catch {
    return {}
  }
}
