import { type ServiceAccess, type ServiceCall, ServiceClient } from './client'

/** A word that the service added to the person's dictionary. */
export interface LearnedWord {
  id: string
  term: string
}

export interface Edit {
  pasted: string
  edited: string
  existingWords: string[]
}

/** Shows the service what the person corrected; answers the words that it learned. Never fails. */
export async function learnFromEdit(
  service: ServiceAccess,
  { pasted, edited, existingWords }: Edit,
): Promise<LearnedWord[]> {
  const json = { signal: 'post_paste_edit', pasted, edited, existingWords }
  const call: ServiceCall = { method: 'POST', path: '/v1/dictionary/extract', json, timeoutMs: 8000 }
  const { added } = await answerOf(service, call)
  if (!Array.isArray(added)) return []
  return added.flatMap((word) => {
    const term = typeof word?.term === 'string' ? word.term.trim() : ''
    return typeof word?.id === 'string' && term ? [{ id: word.id, term }] : []
  })
}

/** The ids of all the words that the service ever added; null when it can't be asked. Never fails. */
export async function autoAddedWordIds(service: ServiceAccess): Promise<string[] | null> {
  const { ids } = await answerOf(service, { path: '/v1/dictionary/auto', timeoutMs: 4000 })
  return Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : null
}

async function answerOf(service: ServiceAccess, call: ServiceCall): Promise<Record<string, unknown>> {
  const answer = await new ServiceClient(service, service.auth).json(call).catch(() => null)
  return (answer as Record<string, unknown> | null | undefined) ?? {}
}
