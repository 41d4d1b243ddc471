import { EventEmitter } from 'node:events'
import type { NativeImage } from './image'
import type { Menu } from './menu'
import { refuseBeforeReady } from './ready'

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
    refuseBeforeReady('Cannot create Tray before app is ready')
    this.image = image
    trays.add(this)
  }

  setImage(image: NativeImage | string): void {
    this.#refuseWhenGone()
    this.image = image
  }

  setToolTip(toolTip: string): void {
    this.#refuseWhenGone()
    this.toolTip = toolTip
  }

  setContextMenu(menu: Menu | null): void {
    this.#refuseWhenGone()
    this.menu = menu
  }

  /** Only macOS and Windows leave that to the application. */
  popUpContextMenu(_menu?: Menu): void {
    this.#refuseWhenGone()
  }

  destroy(): void {
    trays.delete(this)
  }

  isDestroyed(): boolean {
    return !trays.has(this)
  }

  #refuseWhenGone(): void {
    if (this.isDestroyed()) throw new Error('Tray is destroyed')
  }
}
