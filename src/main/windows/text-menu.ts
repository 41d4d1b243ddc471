import { app, BrowserWindow, Menu, type MenuItemConstructorOptions } from 'electron'
import { SEPARATOR, system } from './app-menu'

const copying = () => [system('appmenu.copy', 'copy')]

const editing = (): MenuItemConstructorOptions[] => [
  system('appmenu.undo', 'undo'),
  system('appmenu.redo', 'redo'),
  SEPARATOR,
  system('appmenu.cut', 'cut'),
  ...copying(),
  system('appmenu.paste', 'paste'),
  SEPARATOR,
  system('appmenu.selectAll', 'selectAll'),
]

/** A right click on a text offers what can be done with it; pages have no such menu by themselves. */
export function offerTextMenus(): void {
  app.on('web-contents-created', (_event, page) => {
    page.on('context-menu', (_event, { isEditable, selectionText }) => {
      const items = isEditable ? editing() : selectionText.trim() ? copying() : []
      const window = BrowserWindow.fromWebContents(page)
      if (items.length > 0 && window) Menu.buildFromTemplate(items).popup({ window })
    })
  })
}
