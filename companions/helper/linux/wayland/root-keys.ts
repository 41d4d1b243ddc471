import { type ChildProcess, spawn } from 'node:child_process'
import { EventEmitter, once } from 'node:events'
import { type FSWatcher, watch } from 'node:fs'
import { createInterface } from 'node:readline'
import { devicesWith, EVENTS, isInstalled, PROGRAM } from './devices'

const AGAIN_MS = 1000

/** X counts keys from 8 on, the kernel from 0. */
export const X_OFFSET = 8

/**
 * Every keyboard of the computer, and one more that we play, whatever window is in front. They belong to root, so a
 * program of root's hears and presses keys for us, and does neither while another person sits at the computer.
 */
export class RootKeys extends EventEmitter<{
  /** The kernel's number of a key or button; 0 stands for any that is nobody's business. */
  key: [code: number, down: boolean]
  /** They were opened or lost. */
  change: []
}> {
  isOpen = false
  private program: ChildProcess | null = null
  private opening: Promise<boolean> | null = null
  private watching: FSWatcher | null = null
  private buttons: number[] = []
  /** Those who wait to learn whether their keys were pressed. */
  private readonly presses: Array<(done: boolean) => void> = []

  /** Answers whether the person has allowed it; they may have done so since the last time. */
  async open(): Promise<boolean> {
    if (!isInstalled()) return false
    this.opening ??= this.start()
    return this.opening
  }

  /** Starts the program that is installed by now, in place of one that runs. */
  async restart(): Promise<boolean> {
    if (this.isOpen && this.program) {
      this.program.stdin?.end()
      await once(this.program, 'exit')
    }
    return this.open()
  }

  /** Mice are listened to for the sake of these only. */
  setButtons(buttons: number[]): void {
    this.buttons = buttons
    this.listen()
  }

  /**
   * Presses strokes, each of them keys that go down together, by X's numbers. Answers whether the person sits at the
   * computer; without a stroke that is all it does.
   */
  press(...strokes: number[][]): Promise<boolean> {
    if (!this.isOpen) return Promise.resolve(false)
    const words = strokes.map((keys) => keys.map((key) => key - X_OFFSET).join('+'))
    this.tell('press', ...words)
    return new Promise((resolve) => this.presses.push(resolve))
  }

  close(): void {
    this.isOpen = false
    this.watching?.close()
    this.program?.stdin?.end()
  }

  private start(): Promise<boolean> {
    const program = spawn('pkexec', ['--disable-internal-agent', PROGRAM], {
      stdio: ['pipe', 'pipe', 'inherit'],
    })
    this.program = program
    return new Promise((resolve) => {
      const end = () => {
        resolve(false)
        this.lose()
      }
      program.on('error', end)
      program.on('exit', end)
      program.stdin.on('error', () => {})
      createInterface({ input: program.stdout }).on('line', (line) => {
        const [code, down] = line.split(' ').map(Number)
        if (down !== undefined) this.emit('key', code!, down === 1)
        else if (line !== 'listening') this.presses.shift()?.(line === 'pressed')
        else {
          this.isOpen = true
          // Keyboards come and go.
          this.watching = watch(EVENTS, () => this.listen())
          this.listen()
          resolve(true)
          this.emit('change')
        }
      })
    })
  }

  private lose(): void {
    const wasOpen = this.isOpen
    this.isOpen = false
    this.opening = null
    this.watching?.close()
    for (const fail of this.presses.splice(0)) fail(false)
    if (!wasOpen) return
    this.emit('change')
    // Whoever was refused would be so once more, but this one had begun.
    setTimeout(() => this.open(), AGAIN_MS)
  }

  private listen(): void {
    if (this.isOpen) this.tell('hear', ...devicesWith(this.buttons))
  }

  private tell(...words: string[]): void {
    this.program?.stdin?.write(`${words.join(' ')}\n`)
  }
}
