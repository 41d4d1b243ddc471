/*
 * Puts the application's icon in the tray or menu bar and ties it to menus made from `listenItems`
 * and `updateLine`. Where the program pops the menu up itself, it builds a new one per click; on
 * Linux the menu is attached beforehand and replaced through `refresh` when its content differs.
 * The Mac icon is redrawn on `refresh`, to show or drop the update badge. `listenItems` is
 * asynchronous, so the code checks that the tray still exists before it hands over a menu.
 */
import { app, Menu, type NativeImage, nativeImage, Tray } from 'electron'
import { getLocale, t } from '../../shared/i18n'
import { messageOf } from '../message-of'
import { createMacTrayIcon, type MacTrayIcon } from './mac-icon'
import {
  buildMacTrayMenuTemplate,
  buildTrayMenuTemplate,
  type MenuItems,
  type TrayActions,
  type UpdateLine,
} from './menu'

export interface TrayOptions {
  platform: string
  actions: TrayActions
  /** Answers soon, whatever happens: the menu waits for it. */
  listenItems(): Promise<MenuItems>
  updateLine(): UpdateLine | null
  log(line: string): void
}

/** The icon that stays when every window is closed. */
export interface TrayIcon {
  /** The language, what is read aloud or the update may have changed. */
  refresh(): void
  destroy(): void
}

export async function createDesktopTray(options: TrayOptions & { iconPath?: string }): Promise<TrayIcon> {
  const { platform, actions, listenItems, updateLine, iconPath, log } = options
  const tray = new Tray(await desktopIcon(platform, iconPath, log))
  tray.setToolTip('Ravvel')
  tray.on('click', actions.openRavvel)

  const template = async () =>
    buildTrayMenuTemplate({ actions, listen: await listenItems(), update: updateLine() }, platform)
  if (platform !== 'linux') {
    tray.on('right-click', async () => {
      const menu = Menu.buildFromTemplate(await template())
      if (!tray.isDestroyed()) tray.popUpContextMenu(menu)
    })
    // Nothing to refresh: each right-click builds its menu from the current state.
    return { refresh() {}, destroy: () => tray.destroy() }
  }

  // The desktop shows the menu by itself, so it has to be there beforehand.
  let attached = ''
  async function refresh(): Promise<void> {
    const items = await template()
    // JSON leaves out the click functions, so the key holds the language, labels and structure.
    const key = `${getLocale()}|${JSON.stringify(items)}`
    if (key === attached || tray.isDestroyed()) return
    attached = key
    tray.setContextMenu(Menu.buildFromTemplate(items))
  }
  await refresh()
  return { refresh: () => void refresh(), destroy: () => tray.destroy() }
}

async function desktopIcon(platform: string, path: string | undefined, log: TrayOptions['log']) {
  const icon = path ? nativeImage.createFromPath(path) : nativeImage.createEmpty()
  // Linux gets even an empty image; elsewhere the executable's own icon replaces a missing one,
  // and the empty image remains if that fails too.
  if (!icon.isEmpty() || platform === 'linux') return icon
  return app.getFileIcon(process.execPath, { size: 'normal' }).catch((error): NativeImage => {
    log(`tray icon fallback failed: ${messageOf(error)}`)
    return icon
  })
}

/** The menu-bar item; `isDark` tells whether the menu bar is. */
export function createMacTray(options: TrayOptions & { icon: MacTrayIcon; isDark(): boolean }): TrayIcon {
  const { actions, listenItems, updateLine, icon, isDark, log } = options
  const tray = new Tray(createMacTrayIcon(icon))
  let opening = false

  async function open(): Promise<void> {
    // Clicks that come while the items load are dropped, so two menus can't pile up; `finally`
    // lets the next click through even after a failure.
    if (opening) return
    opening = true
    try {
      const template = buildMacTrayMenuTemplate({
        actions,
        listen: await listenItems(),
        update: updateLine(),
      })
      if (!tray.isDestroyed()) tray.popUpContextMenu(Menu.buildFromTemplate(template))
    } finally {
      opening = false
    }
  }
  tray.on('click', open)
  tray.on('right-click', open)

  let drawn = ''
  function refresh(): void {
    const update = updateLine()
    const dark = isDark()
    const key = `${getLocale()}|${update?.label ?? ''}|${dark}`
    if (key === drawn) return
    drawn = key
    try {
      tray.setImage(createMacTrayIcon(update ? { ...icon, badge: { dark } } : icon))
      tray.setToolTip(update ? t('main.tray.tooltipWithUpdate', { label: update.label }) : 'Ravvel')
    } catch (error) {
      log(`tray update line failed: ${messageOf(error)}`)
    }
  }
  // The first call always draws, since a key contains '|' and so can't equal the initial `drawn`;
  // this sets badge and tooltip at the start.
  refresh()
  return { refresh, destroy: () => tray.destroy() }
}
