import { app } from 'electron'

/** From now on windows load and draw, but never come up, take the focus or stand in the taskbar. */
export function haunt(): void {
  const nothing = () => {}
  app.on('browser-window-created', (_event, window) => {
    Object.assign(window, { show: nothing, showInactive: nothing, focus: nothing, moveTop: nothing })
    window.setSkipTaskbar(true)
  })
}
