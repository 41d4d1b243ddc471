/** Small synced lists of phrases, each kept whole as one setting. */
export type StoredSet =
  'learned_words_v1' | 'dismissed_learned_words_v1' | 'learned_snippets_v1' | 'dismissed_snippets_v1'

export interface StoredSetsDeps {
  store: {
    getSetting(key: string): Promise<string | null>
    setSetting(key: string, value: string): Promise<void>
  }
  /** After every change. */
  pokeSync(): void
}

const MOST = 1000

/** The form in which phrases stand in the sets. */
export const setKey = (phrase: string): string => phrase.trim().toLowerCase()

export class StoredSets {
  private readonly queues = new Map<StoredSet, Promise<void>>()

  constructor(private readonly deps: StoredSetsDeps) {}

  /** Empty when there is none, or none that can be read. */
  read(name: StoredSet): Promise<Set<string>> {
    return this.stored(name).catch(() => new Set())
  }

  /**
   * `edit` answers whether it changed the set. Changes of one set follow each other; one that fails is lost. Nothing is
   * written over a set that can't be read at the moment.
   */
  change(name: StoredSet, edit: (set: Set<string>) => boolean): Promise<void> {
    const work = async () => {
      const set = await this.stored(name)
      if (!edit(set)) return
      await this.deps.store.setSetting(name, JSON.stringify([...set].slice(-MOST)))
      this.deps.pokeSync()
    }
    const done = (this.queues.get(name) ?? Promise.resolve()).then(work).catch(() => {})
    this.queues.set(name, done)
    return done
  }

  private async stored(name: StoredSet): Promise<Set<string>> {
    return new Set(phrasesIn(await this.deps.store.getSetting(name)))
  }
}

function phrasesIn(text: string | null): string[] {
  try {
    const list: unknown = JSON.parse(text || '[]')
    return Array.isArray(list) ? list.filter((it) => typeof it === 'string' && it) : []
  } catch {
    return []
  }
}

/** Adds or removes phrases; answers whether that changed anything. */
export const addTo =
  (...phrases: string[]) =>
  (set: Set<string>): boolean => {
    const before = set.size
    for (const phrase of phrases) set.add(phrase)
    return set.size > before
  }

export const removeFrom =
  (...phrases: string[]) =>
  (set: Set<string>): boolean =>
    phrases.map((phrase) => set.delete(phrase)).includes(true)
