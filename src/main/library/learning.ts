import { messageOf } from '../message-of'
import type { LearnedWord } from '../service/learning'
import type { StoreHub } from '../store/hub'
import { editedSpan, type PostPasteEdit } from './edited-span'
import type { LearnedNotice } from './learned-notice'
import { isLegacyLearnedJunk } from './ordinary-terms'
import { addTo, type StoredSets, setKey } from './stored-sets'

export interface LearningDeps {
  store: StoreHub
  sets: StoredSets
  notice: LearnedNotice
  /** Whether there is a person whom the service could learn from. */
  isOnline(): boolean
  /** Whether they want it to. */
  isWanted(): boolean
  /** The service adds the words that it learns to the dictionary; they come with the next sync. */
  learn(edit: { pasted: string; edited: string; existingWords: string[] }): Promise<LearnedWord[]>
  learnedIds(): Promise<string[] | null>
  libraryChanged(): void
  pokeSync(): void
  log(line: string): void
  now?(): number
}

const REFRESH_GAP_MS = 60_000
const CLEANED = 'learned_words_cleanup_v2'

/** Turns what the person corrects after a paste into words of their dictionary, and back at their Undo. */
export class Learning {
  /** The words that the service added, as far as this run knows. */
  private ids = new Set<string>()
  private askedAt = Number.NEGATIVE_INFINITY
  /** Taken back, perhaps before they have arrived. */
  private readonly unwanted = new Set<string>()

  constructor(private readonly deps: LearningDeps) {}

  async autoLearnFromPostPasteEdit(edit: PostPasteEdit): Promise<void> {
    const { store, sets, notice, isWanted, isOnline, learn, libraryChanged, pokeSync, log } = this.deps
    if (!isWanted() || !isOnline() || !store.available) return
    const span = editedSpan(edit)
    if (!span) return log('learn from edit: no edited span')

    const { personId } = store
    const words = await learn({ ...span, existingWords: store.listWords().map(({ text }) => text) })
    log(`learn from edit: ${words.length} spelling(s) added`)
    if (words.length === 0 || store.personId !== personId) return
    for (const { id } of words) this.ids.add(id)
    await sets.change('learned_words_v1', addTo(...words.map(({ term }) => setKey(term))))
    pokeSync()
    libraryChanged()
    notice.show(words)
  }

  /** Takes back the words that the bar just told of. */
  async forgetLearned(): Promise<void> {
    const { sets, notice, libraryChanged, pokeSync } = this.deps
    const { words } = notice
    if (words.length === 0) return
    notice.end()
    for (const { id } of words) this.unwanted.add(id)
    this.removeUnwanted()
    pokeSync()
    await sets.change('dismissed_learned_words_v1', addTo(...words.map(({ term }) => setKey(term))))
    libraryChanged()
  }

  /** After each sync: a word can arrive long after its Undo. */
  removeUnwanted(): void {
    for (const id of this.unwanted) {
      try {
        this.deps.store.removeWord(id)
        this.unwanted.delete(id)
      } catch {
        // It hasn't arrived yet.
      }
    }
  }

  hasLearned(id: string): boolean {
    return this.ids.has(id)
  }

  /** Words may have been learned on any computer of the person. */
  async refreshAutoIds(): Promise<void> {
    const now = this.deps.now?.() ?? Date.now()
    if (!this.deps.isOnline() || now - this.askedAt < REFRESH_GAP_MS) return
    this.askedAt = now
    const ids = await this.deps.learnedIds()
    if (ids) this.ids = new Set(ids)
  }

  /** Removes, once for each account, what an earlier version learned without reason; never a word added by hand. */
  async cleanUp(): Promise<void> {
    const { store, sets, libraryChanged, log } = this.deps
    const isDone = async () => (await store.getSetting(CLEANED).catch(() => null)) === '1'
    if (!store.available || (await isDone())) return
    let removed = 0
    await sets.change('learned_words_v1', (learned) => {
      for (const { id, text } of store.listWords()) {
        const isJunk = learned.has(setKey(text)) && isLegacyLearnedJunk(text)
        if (!isJunk || !this.removes(id)) continue
        learned.delete(setKey(text))
        removed += 1
      }
      return removed > 0
    })
    await store.setSetting(CLEANED, '1').catch((error) => log(`dictionary cleanup v2: ${messageOf(error)}`))
    if (removed === 0) return
    log(`dictionary cleanup v2: removed ${removed} legacy auto-learned entries`)
    libraryChanged()
  }

  private removes(id: string): boolean {
    try {
      this.deps.store.removeWord(id)
      return true
    } catch {
      return false
    }
  }
}
