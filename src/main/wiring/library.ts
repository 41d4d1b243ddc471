import type { DictationDeps } from '../dictation/deps'
import { forDictation } from '../library/apply'
import type { Parts } from './parts'

/** What a dictation takes from the library, read anew for each one. */
export const libraryForDictation =
  ({ store }: Parts): DictationDeps['library'] =>
  async (app) => {
    const library = {
      words: await store.words(),
      styles: store.listStyles(),
      snippets: store.snippetsForDictation(),
      styleFormatting: store.getStyleFormatting(),
    }
    return forDictation(library, app)
  }
