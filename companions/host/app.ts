import { EventEmitter } from 'node:events'
import { homedir } from 'node:os'
import path from 'node:path'
import { settings, startPlatform, stopPlatform } from './platform'
import { BrowserWindow } from './window'

class App extends EventEmitter {
  name = 'Electron'
  isPackaged = false
  #ready = false
  #quitting = false
  #paths = new Map<string, string>()
  #whenReady = new Promise<void>((resolve) => this.once('ready', () => resolve()))

  getName(): string {
    return this.name
  }

  setName(name: string): void {
    this.name = name
  }

  getPath(name: string): string {
    const known = this.#paths.get(name)
    if (known) return known
    const home = homedir()
    if (name === 'home') return home
    if (name === 'appData') return process.env.XDG_CONFIG_HOME || path.join(home, '.config')
    if (name === 'userData') return path.join(this.getPath('appData'), this.name)
    throw new Error(`Failed to get '${name}' path`)
  }

  setPath(name: string, to: string): void {
    this.#paths.set(name, to)
  }

  isReady(): boolean {
    return this.#ready
  }

  whenReady(): Promise<void> {
    return this.#whenReady
  }

  quit(): void {
    if (this.#quitting) return
    this.#quitting = true
    this.emit('before-quit', {})
    for (const window of BrowserWindow.getAllWindows()) window.close()
    this.emit('will-quit', {})
    void this.exit(0)
  }

  async exit(code = 0): Promise<void> {
    this.emit('quit', {}, code)
    await stopPlatform()
    process.exit(code)
  }

  /** The main script has been read: start what it needs, then tell it. */
  async start(): Promise<void> {
    settings.profile = path.join(this.getPath('userData'), 'pages')
    await startPlatform()
    this.#ready = true
    this.emit('ready', {})
  }
}

export const app = new App()
