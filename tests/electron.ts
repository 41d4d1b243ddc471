import type { Menu } from 'electron'
import { openControl } from '../companions/host/control'
import { type Tray as HostTray, trays } from '../companions/host/tray'

// Electron loads this before the application, so that tests reach into its main process as they do in the host's.
const { Tray } = require('electron') as typeof import('electron')
const { setContextMenu } = Tray.prototype
Tray.prototype.setContextMenu = function (menu: Menu | null) {
  trays.add(Object.assign(this as unknown as HostTray, { menu }))
  setContextMenu.call(this, menu)
}
openControl(process.env.RAVVEL_HOST_CONTROL!)
