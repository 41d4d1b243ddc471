/*
 * Answers the pages' requests to read and change the library: words, snippets, suggestions,
 * imports and writing style. Single edits go through `libWrite`, which makes the store call, turns
 * a refusal into an answer and announces a success. Beside the store, `sets` holds keys of learned
 * and dismissed words and snippets; the handlers update them after the write, and only if it went
 * through. An import works on one long job and pauses now and then for other work.
 */
import { setImmediate as otherWork } from 'node:timers/promises'
import { t } from '../../shared/i18n'
import { parseDictionaryEntry } from '../../shared/library'
import type { LibraryAnswer, LibraryView, Visibility } from '../../shared/records/library'
import { addTo, removeFrom, type StoredSets, setKey } from '../library/stored-sets'
import { coreMessage } from '../store/core'
import type { StoreHub } from '../store/hub'
import type { Answers } from './answer'

export interface LibraryChannelDeps {
  store: StoreHub
  sets: StoredSets
  libraryView(): Promise<LibraryView>
  /** Tells the windows and sync. */
  libraryChanged(): void
  /** The page is being looked at: a good moment to sync. */
  pokeSync(): void
  log(line: string): void
}

/** Entries of a list added between two moments in which the rest of the application gets its turn. */
const ENTRIES_AT_ONCE = 10

/**
 * Whatever isn't exactly 'shared' counts as private, so a malformed value can't share an entry.
 */
const visibilityOf = (value: unknown): Visibility => (value === 'shared' ? 'shared' : 'private')

/** What a correction corrects to; else the word itself. */
function termOf(text: string): string {
  const entry = parseDictionaryEntry(text)
  return entry.isCorrection ? entry.right : entry.term
}

export function libraryAnswers({
  store,
  sets,
  libraryView,
  libraryChanged,
  pokeSync,
  log,
}: LibraryChannelDeps) {
  // For synchronous writes: a promise from `write` isn't awaited, so its rejection wouldn't be
  // caught. `libraryChanged` stands outside the `try`, so that an error of its own isn't told as a
  // refused write.
  function libWrite(write: () => unknown): LibraryAnswer {
    try {
      write()
    } catch (error) {
      const message = coreMessage(error)
      log(`library write refused: ${message}`)
      return { ok: false, message }
    }
    libraryChanged()
    return { ok: true }
  }

  /** Now they are the person's own words, and may be learned again. */
  async function mayBeLearned(words: string[]): Promise<void> {
    // The dismissed set is cleared of two keys for each word, that of the whole text and that of
    // its term, because `libraryRemoveWord` puts both there. For a correction the two differ; for
    // a plain word the term is the word itself.
    await sets.change('learned_words_v1', removeFrom(...words.map(setKey)))
    const keys = words.flatMap((text) => [setKey(text), setKey(termOf(text))])
    await sets.change('dismissed_learned_words_v1', removeFrom(...keys))
  }

  return {
    libraryGet() {
      pokeSync()
      return libraryView()
    },
    async libraryAddWord(_asker, given, visibility) {
      const text = String(given)
      const answer = libWrite(() => store.addWord(text, visibilityOf(visibility)))
      if (answer.ok) await mayBeLearned([text])
      return answer
    },
    libraryEditWord: (_asker, id, text, visibility) =>
      libWrite(() => store.editWord(String(id), String(text), visibilityOf(visibility))),
    async libraryRemoveWord(_asker, id) {
      // Looked up before the removal, while the id still leads to the text.
      const text = store.listWords().find((word) => word.id === id)?.text
      const answer = libWrite(() => store.removeWord(String(id)))
      if (answer.ok && text !== undefined) {
        let wasLearned = false
        // `delete` says whether the word had been learned; that decides below whether it is
        // dismissed, too.
        await sets.change('learned_words_v1', (set) => {
          wasLearned = set.delete(setKey(text))
          return wasLearned
        })
        // A word that was learned and is unwanted isn't learned again.
        if (wasLearned)
          await sets.change('dismissed_learned_words_v1', addTo(setKey(text), setKey(termOf(text))))
      }
      return answer
    },
    libraryAddSnippet: (_asker, phrase, expansion, visibility) =>
      libWrite(() => store.addSnippet(String(phrase), String(expansion), visibilityOf(visibility))),
    libraryEditSnippet: (_asker, id, phrase, expansion, visibility) =>
      libWrite(() =>
        store.editSnippet(String(id), String(phrase), String(expansion), visibilityOf(visibility)),
      ),
    libraryRemoveSnippet: (_asker, id) => libWrite(() => store.removeSnippet(String(id))),
    /** For the person and the workspace of its beginning alone. */
    async libraryImport(_asker, entries, visibility) {
      const outcome = { imported: 0, failed: 0, error: '' }
      const job = store.longJob()
      const words: string[] = []
      for (const [index, entry] of entries.entries()) {
        try {
          // Thrown inside the loop, so that without a library each entry counts as failed and the
          // outcome keeps its shape.
          if (!job) throw new Error('there is no library')
          if (typeof entry === 'string') words.push(job.store.addWord(entry, visibilityOf(visibility)).text)
          else job.store.addSnippet(String(entry.phrase), String(entry.expansion), visibilityOf(visibility))
          outcome.imported++
        } catch (error) {
          outcome.failed++
          // Only the last error is kept.
          outcome.error = coreMessage(error)
        }
        // The first entry counts, too: of 25 entries, the pauses follow the 1st, the 11th and the
        // 21st.
        if (index % ENTRIES_AT_ONCE === 0) await otherWork()
      }
      // Without a job this compares undefined with false, so the sets are left alone just as after
      // an abort.
      if (job?.signal.aborted === false) await mayBeLearned(words)
      libraryChanged()
      return outcome
    },
    async libraryAcceptSnippetSuggestion(_asker, phrase, expansion) {
      const answer = libWrite(() =>
        store.addSnippet(String(phrase).trim(), String(expansion).trim(), 'private'),
      )
      if (answer.ok) {
        await sets.change('learned_snippets_v1', addTo(setKey(String(phrase))))
        // `libWrite` made its announcement before the set changed, so there is a second one.
        libraryChanged()
      }
      return answer
    },
    async libraryDismissSnippetSuggestion(_asker, given) {
      const key = setKey(String(given))
      // A phrase that leaves an empty key is refused before it gets into the set.
      if (!key) return { ok: false, message: t('main.library.nothingToDismiss') }
      await sets.change('dismissed_snippets_v1', addTo(key))
      libraryChanged()
      return { ok: true }
    },
    librarySetStyle: (_asker, kind, tone, picked) => libWrite(() => store.setStyle(kind, tone, picked ?? {})),
    // Missing values get defaults: only an explicit false drops the final period, and only
    // 'numbers' replaces the bullets.
    librarySetStyleFormatting: (_asker, formatting) =>
      libWrite(() =>
        store.setStyleFormatting({
          finalPeriod: formatting?.finalPeriod !== false,
          lists: formatting?.lists === 'numbers' ? 'numbers' : 'bullets',
        }),
      ),
  } satisfies Answers
}
