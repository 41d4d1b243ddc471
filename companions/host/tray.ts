import { EventEmitter } from 'node:events'
import type { NativeImage } from './image'
import type { Menu } from './menu'

interface TrayEvents {
  click: []
  'right-click': []
  'double-click': []
}

/** The icons that the application has put up, as data: an automated run reads their menus and clicks in them. */
export const trays = new Set<Tray>()

export class Tray extends EventEmitter<TrayEvents> {
  image: NativeImage | string
  menu: Menu | null = null
  toolTip = ''

  constructor(image: NativeImage | string) {
    super()
    this.image = image
    trays.add(this)
  }

  setImage(image: NativeImage | string): void {
    this.image = image
  }

  setToolTip(toolTip: string): void {
    this.toolTip = toolTip
  }

  setContextMenu(menu: Menu | null): void {
    this.menu = menu
  }

  popUpContextMenu(menu?: Menu): void {
    this.menu = menu ?? this.menu
  }

  destroy(): void {
    trays.delete(this)
  }

  isDestroyed(): boolean {
    return !trays.has(this)
  }
}
