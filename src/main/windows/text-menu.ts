import { app, BrowserWindow, Menu, type MenuItemConstructorOptions, type WebContents } from 'electron'
import { inMenu } from '../tray/menu'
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

/** Better spellings of the word under the pointer. */
const corrections = (page: WebContents, words: string[]): MenuItemConstructorOptions[] =>
  words.length === 0
    ? []
    : [
        ...words.map((word) => ({ label: inMenu(word), click: () => page.replaceMisspelling(word) })),
        SEPARATOR,
      ]

/** A right click on a text offers what can be done with it; pages have no such menu by themselves. */
export function offerTextMenus(): void {
  app.on('web-contents-created', (_event, page) => {
    page.on('context-menu', (_event, { isEditable, selectionText, dictionarySuggestions }) => {
      const items = isEditable
        ? [...corrections(page, dictionarySuggestions), ...editing()]
        : selectionText.trim()
          ? copying()
          : []
      const window = BrowserWindow.fromWebContents(page)
      if (items.length > 0 && window) Menu.buildFromTemplate(items).popup({ window })
    })
  })
}
