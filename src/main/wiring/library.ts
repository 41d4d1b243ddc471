/*
 * Connects the person's library with dictation and with the screens that show it. Dictation reads
 * from the store and the stored sets through one function, and hands back edits made after a paste
 * through another, which passes them to the Learning object built here.
 */
import type { DictationDeps } from '../dictation/deps'
import { forDictation } from '../library/apply'
import { Learning } from '../library/learning'
import { libraryReader } from '../library/view'
import { log } from '../log'
import { messageOf } from '../message-of'
import { autoAddedWordIds, learnFromEdit } from '../service/learning'
import { isSignedIn, libraryChanged, type Parts, useFake } from './parts'

/** What a dictation takes from the library, read anew for each one. */
export const libraryForDictation =
  ({ store, storedSets }: Parts): DictationDeps['library'] =>
  async (app) => {
    const library = {
      words: await store.words(),
      styles: store.listStyles(),
      snippets: store.snippetsForDictation(),
      proposed: await storedSets.read('learned_snippets_v1'),
      styleFormatting: store.getStyleFormatting(),
    }
    return forDictation(library, app)
  }

export function wireLearning(parts: Parts): Learning {
  const { settings, store, storedSets, learned, service, sync } = parts
  return new Learning({
    store,
    sets: storedSets,
    notice: learned,
    // With the fake service this is false even for somebody signed in.
    isOnline: () => isSignedIn(parts) && !useFake(parts),
    // Fake speech turns learning off, whatever the setting says.
    isWanted: () => settings.get().autoLearnDictionary && !parts.speech.isFake(),
    learn: (edit) => learnFromEdit(service, edit),
    learnedIds: () => autoAddedWordIds(service),
    libraryChanged: () => libraryChanged(parts),
    pokeSync: () => sync.poke(),
    log,
  })
}

/** The helper tells what became of a pasted text. */
export const learnFromEdits =
  ({ learning }: Parts): DictationDeps['onPostPasteEdited'] =>
  ({ before, pasted, after, current }) => {
    const edit = { before, pasted, after, current }
    // Nobody waits for this promise, so a failure has to be caught here or it would go unhandled.
    learning.autoLearnFromPostPasteEdit(edit).catch((error) => log(`learn from edit: ${messageOf(error)}`))
  }

/**
 * The spread copies the members of parts as they are now, so those the reader uses must be set
 * before. The workspace is asked for anew through a function.
 */
export const wireLibraryView = (parts: Parts) =>
  libraryReader({
    ...parts,
    sets: parts.storedSets,
    workspace: () => parts.account.view().workspace,
    members: (id) => parts.account.members(id),
  })
