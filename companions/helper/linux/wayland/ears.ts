import { spawn } from 'node:child_process'
import { existsSync, type FSWatcher, watch } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { devicesWith, EARS, EVENTS, hasEars, isAtComputer } from './devices'

const AGAIN_MS = 1000

/** Hears the keys of every keyboard, whatever window is in front, by a program that may read them. */
export class Ears {
  isOpen = false
  private readonly heard = new Set<string>()
  private buttons: number[] = []
  private watching: FSWatcher | null = null

  /** `onKey` is given the kernel's number of a key or button; 0 stands for any that is nobody's business. */
  constructor(private readonly onKey: (code: number, down: boolean) => void) {}

  /** Answers whether the person has allowed it. */
  async open(): Promise<boolean> {
    if (this.isOpen || !hasEars()) return this.isOpen
    this.isOpen = await this.hear(devicesWith(this.buttons))
    // Keyboards come and go.
    if (this.isOpen) this.watching ??= watch(EVENTS, () => this.hearNew())
    return this.isOpen
  }

  /** Mice are listened to for the sake of these only. */
  setButtons(buttons: number[]): void {
    this.buttons = buttons
    if (this.isOpen) this.hearNew()
  }

  private hearNew(): void {
    for (const device of this.heard) if (!existsSync(join(EVENTS, device))) this.heard.delete(device)
    const news = devicesWith(this.buttons).filter((device) => !this.heard.has(device))
    if (news.length > 0) void this.hear(news)
  }

  /** Resolves once they are listened to, or can't be. */
  private hear(devices: string[]): Promise<boolean> {
    for (const device of devices) this.heard.add(device)
    const program = spawn('pkexec', ['--disable-internal-agent', EARS, ...devices], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    return new Promise((resolve) => {
      let wasHeard = false
      program.on('error', () => resolve(false))
      program.on('exit', () => {
        resolve(false)
        for (const device of devices) this.heard.delete(device)
        // Those that are still there can be heard again; whoever was refused would be so once more.
        if (wasHeard) setTimeout(() => this.hearNew(), AGAIN_MS)
      })
      createInterface({ input: program.stdout }).on('line', (line) => {
        const [code, down] = line.split(' ').map(Number)
        if (down === undefined) {
          wasHeard = true
          resolve(true)
        } else if (down === 0 || isAtComputer()) {
          // A key that goes up counts in any case, or it would be held for ever.
          this.onKey(code!, down === 1)
        }
      })
    })
  }
}
