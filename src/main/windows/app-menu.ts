/*
 * Builds the application menu from translated labels and hands it to Electron, then does so again
 * whenever the interface language changes. Templates are made by functions, not kept as constants,
 * because t() yields a label in the language of that moment. Items either carry a click handler
 * given by the caller or a role that Electron carries out.
 */
import { app, Menu, type MenuItemConstructorOptions } from 'electron'
import { type MessageKey, onLocaleChange, t } from '../../shared/i18n'

export interface AppMenuOptions {
  openSettings(): void
  openSupport(): void
  /**
   * Without it the Help menu has the support item alone.
   */
  replayTour?(): void
}

type Role = MenuItemConstructorOptions['role']

export const SEPARATOR: MenuItemConstructorOptions = { type: 'separator' }
/**
 * The accelerator is written out here because an item without a role has no default key.
 */
const own = (key: MessageKey, click: () => void, accelerator?: string): MenuItemConstructorOptions => ({
  label: t(key),
  click,
  accelerator,
})
/** An item that the system carries out, under our own words. */
export const system = (key: MessageKey, role: Role): MenuItemConstructorOptions => ({
  label: t(key),
  role,
})

const view = (): MenuItemConstructorOptions => ({
  label: t('appmenu.view'),
  submenu: [system('appmenu.fullScreen', 'togglefullscreen')],
})

/** Never shown, since our windows have no frame for it; in its place Electron would put one for developers. */
const pcMenuTemplate = (): MenuItemConstructorOptions[] => [
  view(),
  {
    label: t('appmenu.window'),
    submenu: [system('appmenu.minimize', 'minimize'), system('appmenu.close', 'close')],
  },
]

/**
 * The roles in the Edit menu matter beyond the menu itself: on macOS the Command keys for copying,
 * pasting and undoing work in text fields through them. Window and Help keep their role beside an
 * explicit submenu, so the system still treats them as its standard menus.
 */
function macMenuTemplate(options: AppMenuOptions): MenuItemConstructorOptions[] {
  const { openSettings, openSupport, replayTour } = options
  return [
    {
      label: app.name,
      submenu: [
        system('appmenu.about', 'about'),
        SEPARATOR,
        own('appmenu.settings', openSettings, 'Command+,'),
        SEPARATOR,
        system('appmenu.services', 'services'),
        SEPARATOR,
        system('appmenu.hide', 'hide'),
        system('appmenu.hideOthers', 'hideOthers'),
        system('appmenu.showAll', 'unhide'),
        SEPARATOR,
        system('appmenu.quit', 'quit'),
      ],
    },
    {
      label: t('appmenu.edit'),
      submenu: [
        system('appmenu.undo', 'undo'),
        system('appmenu.redo', 'redo'),
        SEPARATOR,
        system('appmenu.cut', 'cut'),
        system('appmenu.copy', 'copy'),
        system('appmenu.paste', 'paste'),
        system('appmenu.pasteAndMatchStyle', 'pasteAndMatchStyle'),
        system('appmenu.delete', 'delete'),
        system('appmenu.selectAll', 'selectAll'),
      ],
    },
    view(),
    {
      ...system('appmenu.window', 'windowMenu'),
      submenu: [
        system('appmenu.minimize', 'minimize'),
        system('appmenu.zoom', 'zoom'),
        system('appmenu.close', 'close'),
        SEPARATOR,
        system('appmenu.front', 'front'),
      ],
    },
    {
      ...system('appmenu.help', 'help'),
      submenu: [
        ...(replayTour ? [own('appmenu.replayTour', replayTour)] : []),
        own('appmenu.support', openSupport),
      ],
    },
  ]
}

/** Only a Mac shows a menu of the application's own, in the interface language; elsewhere it has its keys alone. */
export function installAppMenu(options: AppMenuOptions): void {
  // A function, so that install() builds a fresh template each time; a stored one would keep the
  // labels of the first language.
  const template = () => (process.platform === 'darwin' ? macMenuTemplate(options) : pcMenuTemplate())
  const install = () => Menu.setApplicationMenu(Menu.buildFromTemplate(template()))
  install()
  onLocaleChange(install)
}
