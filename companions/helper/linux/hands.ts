import type { Hands, Window } from '../system'
import { pasteKeys } from './paste-keys'

/** What is pressed for what, whichever way a key gets to a window. */
export abstract class LinuxHands implements Hands {
  abstract type(text: string): Promise<number>

  /** Presses keys together, in the order given, for example Control_L and v; answers whether it could. */
  protected abstract press(...names: string[]): Promise<boolean>

  paste(into: Window): Promise<boolean> {
    return this.press(...pasteKeys(into).keys)
  }

  /** Ctrl+Insert copies like Ctrl+C, but stops no program in a terminal that we don't know. */
  async copy(): Promise<void> {
    await this.press('Control_L', 'Insert')
  }

  async selectAll(): Promise<void> {
    await this.press('Control_L', 'a')
  }

  async pressReturn(): Promise<void> {
    await this.press('Return')
  }
}
