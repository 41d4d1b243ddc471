/*
 * Gathers what the handlers of the pages' channels need into one `deps` object, then registers the
 * handlers made from it. Most members are small functions that look into `parts` when a page asks,
 * so an answer follows the settings, the account and the library of that moment. The file also
 * holds the two pieces of work too long for a member: deciding on analytics, and polishing an old
 * dictation again.
 */
import { randomUUID } from 'node:crypto'
import { app, clipboard } from 'electron'
import { getLocale } from '../../shared/i18n'
import type { HistoryItem } from '../../shared/records/history'
import { allAnswers, allListeners, type ChannelDeps } from '../channels/all'
import { answer, listen } from '../channels/answer'
import { connectedKeyboards, keyboardSpec } from '../helper/keyboards'
import { createCompetitorImportService } from '../library/competitor-import'
import { log } from '../log'
import { copyNote } from '../notes/export-copy'
import { FAKE_FORMATTED } from '../service/fakes'
import { appMember, wordsMember } from '../service/metadata'
import { repolishDictation } from '../service/repolish'
import { accountView, openJoinLink } from './account'
import { chooseExportFile, chooseFolder, choosePictureFile } from './dialogs'
import { statusOf } from './helper'
import { libraryForDictation, wireLibraryView } from './library'
import { calendarChanged } from './outside-calls'
import { historyChanged, isSignedIn, libraryChanged, type Parts } from './parts'
import { changeSettings, shownSettings } from './settings'
import { openDownloadPage } from './updates'

const LOGIN_ITEMS = 'x-apple.systempreferences:com.apple.LoginItems-Settings.extension'
const POKE_GAP_MS = 5000

/** Gives every channel of the pages its handler. */
export function answerPages(parts: Parts): void {
  const { settings, store, outside, windows, notes, refreshes, reports, updates, helper, home } = parts
  const { env, platform } = process

  // The spread copies the parts as they are now, so one that is replaced later, such as `tray` or
  // `isQuitting`, keeps its old value in here. Members written after it win over parts of the same
  // name: `helper` becomes its manager, while `account` and `home` become functions.
  const deps: ChannelDeps = {
    ...parts,
    reader: parts.listen.reader,
    helper: helper.manager,
    permissions: helper.permissions,
    account: () => parts.account,
    accountView: () => accountView(parts),
    isSignedIn: () => isSignedIn(parts),
    platform,
    editionNotice: () => (helper.edition.blocked ? helper.edition.notice : null),
    appStore: process.mas === true,
    sourceFile: env.RAVVEL_AUDIO_SOURCE_FILE,
    // Read at each call, so a changed address counts without a new start.
    serviceUrl: () => settings.get().serviceUrl,
    analytics: analyticsFor(parts),
    status: () => statusOf(parts),

    // Pages get what `shownSettings` makes of the settings, the same form that is broadcast when
    // the panel's setting changes.
    publicSettings: () => shownSettings(parts),
    changeSettings: (patch) => changeSettings(parts, patch),
    setDeviceKey: (key) => parts.secrets.set('sharedKey', key),
    openLoginItemSettings: () => void outside.open(LOGIN_ITEMS),
    recordShortcut: (on) => void helper.keys.setShortcutRecordingMode(on),
    keyboards: () => connectedKeyboards({ platform, env }),
    keyboardInfo: () => {
      // Handed over as a function, so the layout is looked up when the keyboard's details are
      // worked out.
      const layout = () => settings.get().keyboardLayout
      return keyboardSpec({ helper: helper.manager, platform, env, layout, locale: getLocale })
    },

    setVoice: (voice) => changeSettings(parts, { voice }),
    sets: parts.storedSets,
    historyChanged: () => historyChanged(parts),
    libraryChanged: () => libraryChanged(parts),
    dataChanged() {
      historyChanged(parts)
      libraryChanged(parts)
    },
    pokeSync: () => refreshes.pokeSyncSoon(POKE_GAP_MS),
    repolish: (item) => repolish(parts, item),
    libraryView: wireLibraryView(parts),
    otherApps: createCompetitorImportService({
      appStore: process.mas === true,
      isSignedIn: () => isSignedIn(parts),
      coreDetect: parts.core?.detectCompetitors,
      coreInspectPath: parts.core?.inspectCompetitorPath,
      coreImport: (choice) => store.importCompetitor(choice),
      openFolderDialog: chooseFolder,
      onLibraryChanged: () => libraryChanged(parts),
      onNotesChanged: () => windows.broadcast('notesChanged', ''),
      onHistoryChanged: () => historyChanged(parts),
      onSyncedWrite: refreshes.wrote,
      log,
    }),

    home: () => home.view(),
    setTimeRange: (range) => home.setTimeRange(range),
    insights: () => home.insights(),

    openJoinLink: (link) => openJoinLink(parts, link),
    isRecordingMeeting: () => notes.meeting.current !== null,
    localCalendar: notes.calendar,
    calendarChanged: () => calendarChanged(parts),
    copy: (text) => clipboard.writeText(text),
    copyNote,
    chooseExportFile,
    choosePictureFile,
    openDownloadPage,
    relaunch: updates.relaunch,
    reportFromPage: reports.fromPage,
    log,
  }
  // Registering comes last, when `deps` is complete, because a page may ask as soon as its channel
  // has a handler.
  for (const answers of allAnswers(deps)) answer(answers)
  for (const listeners of allListeners(deps)) listen(listeners)
}

/** One start counts once, however many windows open. */
function analyticsFor({ launch }: Parts) {
  const { RAVVEL_ANALYTICS: wish } = process.env
  // '1' turns analytics on in any build and '0' turns them off in a release build. With anything
  // else, or nothing set, the build decides: on in a release, off otherwise.
  const enabled = wish === '1' || (launch.releaseBuild && wish !== '0')
  return { enabled, launchId: randomUUID(), appVersion: app.getVersion() }
}

/** What is polished again goes the way of every dictation. */
async function repolish(parts: Parts, item: HistoryItem): Promise<string> {
  // With fake speech the text is a fixed one, and neither the library nor the service is asked.
  if (parts.speech.isFake()) return FAKE_FORMATTED
  const { raw, language = 'en', appName: name, appBundleId: bundleId } = item
  // The name decides: an item that has a bundle id but no name counts as having no target.
  const target = name ? { name, bundleId } : null
  // The words and the style are those the library gives for this target now, not those of the time
  // when the item was dictated. `finish` comes from the same lookup and must be applied to the
  // service's text, as the last line does.
  const { words, style, finish } = await libraryForDictation(parts)(target)
  // A style of null becomes undefined here, so the payload never carries null for it.
  const payload = { raw, language, ...appMember(target), ...wordsMember(words), style: style ?? undefined }
  const { formatted, ownStyle } = await repolishDictation(parts.service, payload)
  return finish(formatted, ownStyle)
}
