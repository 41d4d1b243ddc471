import type { LibraryAnswer, Visibility } from '../../shared/records/library'
import type { Answers } from '../channels'
import { coreMessage } from '../store/core'
import type { StoreHub } from '../store/hub'

export interface LibraryChannelDeps {
  store: StoreHub
  libraryChanged(): void
  log(line: string): void
}

const visibilityOf = (value: unknown): Visibility => (value === 'shared' ? 'shared' : 'private')

export function libraryAnswers({ store, libraryChanged, log }: LibraryChannelDeps) {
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

  return {
    libraryGet: () => ({
      available: store.available,
      words: store.listWords(),
      snippets: store.listSnippets(),
      styles: store.listStyles(),
      formatting: store.getStyleFormatting(),
      suggestions: [],
    }),
    libraryAddWord: (_asker, text, visibility) =>
      libWrite(() => store.addWord(String(text), visibilityOf(visibility))),
    libraryEditWord: (_asker, id, text, visibility) =>
      libWrite(() => store.editWord(String(id), String(text), visibilityOf(visibility))),
    libraryRemoveWord: (_asker, id) => libWrite(() => store.removeWord(String(id))),
    libraryAddSnippet: (_asker, phrase, expansion, visibility) =>
      libWrite(() => store.addSnippet(String(phrase), String(expansion), visibilityOf(visibility))),
    libraryEditSnippet: (_asker, id, phrase, expansion, visibility) =>
      libWrite(() =>
        store.editSnippet(String(id), String(phrase), String(expansion), visibilityOf(visibility)),
      ),
    libraryRemoveSnippet: (_asker, id) => libWrite(() => store.removeSnippet(String(id))),
    libraryAcceptSnippetSuggestion: (_asker, phrase, expansion) =>
      libWrite(() => store.addSnippet(String(phrase).trim(), String(expansion).trim(), 'private')),
    libraryDismissSnippetSuggestion: () => ({ ok: true }),
    librarySetStyle: (_asker, kind, tone, picked) => libWrite(() => store.setStyle(kind, tone, picked ?? {})),
    librarySetStyleFormatting: (_asker, formatting) =>
      libWrite(() =>
        store.setStyleFormatting({
          finalPeriod: formatting?.finalPeriod !== false,
          lists: formatting?.lists === 'numbers' ? 'numbers' : 'bullets',
        }),
      ),
  } satisfies Answers
}
