import { app } from 'electron'
import { log } from '../log'
import { testCommands } from '../test-control/commands'
import { startTestControl } from '../test-control/server'
import { buildMacTrayMenuTemplate } from '../tray/menu'
import { accountView } from './account'
import { statusOf } from './helper'
import { wireLibraryView } from './library'
import { trayListenItems } from './listen'
import { historyChanged, type Parts } from './parts'

const nothing = () => {}
const NO_ACTIONS = {
  openRavvel: nothing,
  startDictation: nothing,
  recordMeeting: nothing,
  newQuickNote: nothing,
  checkForUpdates: nothing,
  quitRavvel: nothing,
}

/** Test runs read the fields of their own window the way a screen reader does. */
export function showFieldsToTests({ launch }: Parts): void {
  if (launch.testing && process.env.RAVVEL_TEST_TARGET === '1') app.setAccessibilitySupportEnabled(true)
}

/** Opens the application to the commands of an automated run, when there is one. */
export async function serveTestRun(parts: Parts): Promise<void> {
  const { launch, settings, helper, windows, links } = parts
  if (!launch.controlSocket) return
  const commands = testCommands({
    ...parts,
    reader: parts.listen.reader,
    act: parts.barAct,
    helper: helper.manager,
    keys: helper.keys,
    permissions: helper.permissions,
    fakes: parts.speech.fakes,
    status: () => statusOf(parts),
    account: () => accountView(parts),
    secrets: () => parts.secrets,
    person: parts.account,
    trayMenu: async () =>
      buildMacTrayMenuTemplate({ actions: NO_ACTIONS, listen: await trayListenItems(parts), update: null }),
    libraryView: wireLibraryView(parts),
    settingsChanged() {
      parts.applyUiLanguage(settings.get().uiLanguage)
      parts.tray?.refresh()
    },
    historyChanged: () => historyChanged(parts),
    activate: windows.systemActivate,
    handleUrl: links.handleUrl,
  })
  const server = await startTestControl(launch.controlSocket, commands, log)
  // The next copy may already be on its way, and listens at the same place.
  app.once('before-quit', () => server.close())
}
