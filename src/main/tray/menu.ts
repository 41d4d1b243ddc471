import type { MenuItemConstructorOptions } from 'electron'
import { type MessageKey, t } from '../../shared/i18n'

export type MenuItems = MenuItemConstructorOptions[]

/** What the tray's menu can set off. */
export interface TrayActions {
  openRavvel(): void
  startDictation(): void
  recordMeeting?(): void
  newQuickNote(): void
  checkForUpdates(): void
  quitRavvel(): void
}

/** The line that offers a waiting update. */
export interface UpdateLine {
  label: string
  onClick(): void
}

export interface TrayMenu {
  actions: TrayActions
  /** The items of reading aloud. */
  listen: MenuItems
  update: UpdateLine | null
}

const SEPARATOR: MenuItems[number] = { type: 'separator' }

/** A menu takes a single "&" for the mark of a letter to press, and doesn't show it. */
export const inMenu = (text: string): string => text.replaceAll('&', '&&')

const item = (key: MessageKey, click: () => void): MenuItems[number] => ({ label: t(key), click })

/** The menu of the tray on Windows and Linux. */
export function buildTrayMenuTemplate({ actions, listen, update }: TrayMenu, platform = 'win32'): MenuItems {
  const linux = platform === 'linux'
  const { recordMeeting, newQuickNote } = actions
  const doing = linux
    ? [
        item('main.tray.dictate', actions.startDictation),
        item('main.tray.meetingNotes', recordMeeting ?? newQuickNote),
      ]
    : [
        item('main.tray.startDictation', actions.startDictation),
        ...(recordMeeting ? [item('main.tray.recordMeeting', recordMeeting)] : []),
        item('main.tray.newQuickNote', newQuickNote),
      ]
  const check = linux ? 'main.tray.checkForUpdatesLinux' : 'main.tray.checkForUpdatesWin'
  return [
    item('main.tray.open', actions.openRavvel),
    SEPARATOR,
    ...doing,
    ...listen,
    SEPARATOR,
    update ? { label: update.label, click: update.onClick } : item(check, actions.checkForUpdates),
    SEPARATOR,
    item(linux ? 'main.tray.quit' : 'main.tray.quitRavvel', actions.quitRavvel),
  ]
}

/** The menu of the menu-bar icon on a Mac. */
export function buildMacTrayMenuTemplate({ actions, listen, update }: TrayMenu): MenuItems {
  return [
    ...(update ? [{ label: update.label, click: update.onClick }, SEPARATOR] : []),
    item('main.tray.open', actions.openRavvel),
    SEPARATOR,
    item('main.tray.dictate', actions.startDictation),
    ...(actions.recordMeeting ? [item('main.tray.recordMeeting', actions.recordMeeting)] : []),
    ...listen,
    SEPARATOR,
    ...(update ? [] : [item('main.tray.checkForUpdatesMac', actions.checkForUpdates), SEPARATOR]),
    item('main.tray.quitRavvel', actions.quitRavvel),
  ]
}
