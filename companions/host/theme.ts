/*
 * Decides whether dark colours are wanted: by the application's own choice, or by the desktop's
 * while `themeSource` is `system`. Either input may change, and listeners hear of it through
 * `updated`.
 */
import { EventEmitter } from 'node:events'

class NativeTheme extends EventEmitter<{ updated: [] }> {
  #source: 'system' | 'light' | 'dark' = 'system'
  #systemDark = false

  get themeSource() {
    return this.#source
  }

  set themeSource(source: 'system' | 'light' | 'dark') {
    this.#change(() => {
      this.#source = source
    })
  }

  get shouldUseDarkColors(): boolean {
    return this.#source === 'system' ? this.#systemDark : this.#source === 'dark'
  }

  /** The desktop's own choice has been read, or has changed. */
  followSystem(dark: boolean): void {
    this.#change(() => {
      this.#systemDark = dark
    })
  }

  /**
   * Compares the outcome, not the input: going from `system` on a dark desktop to `dark` emits
   * nothing.
   */
  #change(apply: () => void): void {
    const before = this.shouldUseDarkColors
    apply()
    if (this.shouldUseDarkColors !== before) this.emit('updated')
  }
}

export const nativeTheme = new NativeTheme()
