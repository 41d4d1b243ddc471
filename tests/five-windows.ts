// A main script that opens every kind of window, for the test beside it.
import { app, ipcMain } from 'electron'
import {
  createAppWindow,
  createBarWindow,
  createNubWindow,
  createPromptWindow,
  createSetupWindow,
  placePrompt,
} from '../src/main/windows/windows'
import { CH } from '../src/shared/ipc'

ipcMain.on(CH.uiLocaleSync, (event) => {
  event.returnValue = 'en'
})
app.whenReady().then(() => {
  const prompt = createPromptWindow()
  Object.assign(globalThis, {
    windows: {
      app: createAppWindow('library', 'focus'),
      setup: createSetupWindow('inactive'),
      bar: createBarWindow(),
      prompt,
      nub: createNubWindow(),
    },
    growPrompt: (height: number) => placePrompt(prompt, height, true),
  })
})
