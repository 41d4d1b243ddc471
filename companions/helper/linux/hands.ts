import type { Hands, Window } from '../system'
import type { Keymap } from './keymap'
import { pasteKeys } from './paste-keys'

/** What is pressed for what, whichever way a key gets to a window. */
export abstract class LinuxHands implements Hands {
  constructor(private readonly keyboard: { layout(): Promise<Keymap> }) {}

  abstract type(text: string): Promise<number>

  /** Presses keys together, in the order given, for example Control_L and v; answers whether it could. */
  protected abstract press(...names: string[]): Promise<boolean>

  async paste(into: Window): Promise<boolean> {
    return this.press(...pasteKeys(into, await this.keyboard.layout()).keys)
  }

  /** Ctrl+Insert copies like Ctrl+C, but stops no program in a terminal that we don't know. */
  async copy(): Promise<void> {
    await this.press('Control_L', 'Insert')
  }

  async selectAll(): Promise<void> {
    if ((await this.keyboard.layout()).keycodeOf('a')) await this.press('Control_L', 'a')
    else {
      await this.press('Control_L', 'Home')
      await this.press('Control_L', 'Shift_L', 'End')
    }
  }

  async pressReturn(): Promise<void> {
    await this.press('Return')
  }
}
