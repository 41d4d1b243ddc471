import { join } from 'node:path'
import { app, BrowserWindow, ipcMain } from 'electron'
import { CH } from '../shared/ipc'
import { answer, listen, push } from './channels'
import { wireUiLanguage } from './i18n'
import { SettingsFile } from './settings'
import { createAppWindow, createBarWindow, createSetupWindow } from './windows'

const dataDir = process.env.RAVVEL_DATA_DIR || join(app.getPath('appData'), 'Ravvel Dev')
app.setPath('userData', dataDir)

const settings = new SettingsFile(join(dataDir, 'settings.json'))

const applyUiLanguage = wireUiLanguage({
  preferredLanguages: () => app.getPreferredSystemLanguages(),
  applicationLocale: () => app.getLocale(),
  override: process.env.RAVVEL_LOCALE,
  answerPages: (locale) =>
    ipcMain.on(CH.uiLocaleSync, (event) => {
      event.returnValue = locale()
    }),
  tellWindows: (locale) => {
    for (const window of BrowserWindow.getAllWindows()) push(window, 'uiLocale', locale)
  },
})

app.whenReady().then(() => {
  applyUiLanguage(settings.get().uiLanguage)
  answer({})
  listen({})
  createBarWindow()
  if (settings.get().setupDone) createAppWindow('home', 'focus')
  else createSetupWindow('focus')
})
