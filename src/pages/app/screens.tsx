/*
 * Pairs each screen's rules for its place with a function that imports its component on demand.
 * The rules are imported directly, because the place of the whole window is built from them before
 * any screen has loaded.
 */
import { workspacePlace } from './account/place'
import type { ScreenEntry, ScreenName } from './app'
import { historyPlace } from './history/place'
import { homePlace } from './home/place'
import { libraryPlace } from './library/place'
import { listenPlace } from './listen/place'
import { notesPlace } from './notes/place'
import { settingsPlace } from './settings/place'

/** The code of a screen is loaded when somebody first goes there. */
const screen = <Own,>(place: ScreenEntry<Own>['place'], load: ScreenEntry<Own>['load']) => ({ place, load })

/**
 * `satisfies` demands an entry for each screen name yet keeps the entries' own types, from which
 * `Place` is derived. The three library screens share their rules but not their state, since a
 * place is kept under the screen's name. The order here is also the order of rendering.
 */
export const SCREENS = {
  home: screen(homePlace, async () => (await import('./home/home-screen')).HomeScreen),
  notes: screen(notesPlace, async () => (await import('./notes/notes-screen')).NotesScreen),
  listen: screen(listenPlace, async () => (await import('./listen/listen-screen')).ListenScreen),
  history: screen(historyPlace, async () => (await import('./history/history-screen')).HistoryScreen),
  dictionary: screen(
    libraryPlace,
    async () => (await import('./library/dictionary-screen')).DictionaryScreen,
  ),
  snippets: screen(libraryPlace, async () => (await import('./library/snippets-screen')).SnippetsScreen),
  style: screen(libraryPlace, async () => (await import('./library/style-screen')).StyleScreen),
  settings: screen(settingsPlace, async () => (await import('./settings/settings-screen')).SettingsScreen),
  workspace: screen(workspacePlace, async () => (await import('./account/workspace-screen')).WorkspaceScreen),
} satisfies Record<ScreenName, unknown>
