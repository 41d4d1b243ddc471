/*
 * Connects the choice of the interface language with Electron: system languages and texts from
 * disk go in, answers to pages and news to open windows come out. The stored setting is applied
 * once, and the returned function serves later changes.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DEFAULT_LOCALE } from '@ravvel/i18n'
import { app, BrowserWindow, ipcMain } from 'electron'
import { CH } from '../../shared/ipc'
import { wireUiLanguage } from '../i18n'
import { push } from '../windows/push'
import type { Parts } from './parts'

/** Pages ask for the language while they load, maybe before the platform is ready. */
export function followUiLanguage({ settings }: Parts): Parts['applyUiLanguage'] {
  const applyUiLanguage = wireUiLanguage({
    preferredLanguages: () => app.getPreferredSystemLanguages(),
    applicationLocale: () => app.getLocale(),
    override: process.env.RAVVEL_LOCALE,
    textsOf(locale) {
      const file = join(__dirname, '../pages/languages', `${locale}.js`)
      if (locale === DEFAULT_LOCALE || !existsSync(file)) return undefined
      // Everything from the first brace to the end of the script must be plain JSON; even a
      // closing semicolon would make the parsing throw.
      const script = readFileSync(file, 'utf8')
      return JSON.parse(script.slice(script.indexOf('{')))
    },
    answerPages: (locale) =>
      ipcMain.on(CH.uiLocaleSync, (event) => {
        // A page that asks synchronously stands still until returnValue is set.
        event.returnValue = locale()
      }),
    tellWindows: (locale) => {
      for (const window of BrowserWindow.getAllWindows()) push(window, 'uiLocale', locale)
    },
  })
  applyUiLanguage(settings.get().uiLanguage)
  return applyUiLanguage
}
