import type { Hands, Window } from '../system'
import { pasteKeys } from './paste-keys'

/** What is pressed for what, whichever way a key gets to a window. */
export abstract class LinuxHands implements Hands {
  abstract type(text: string): Promise<number>

  /** Presses keys together, in the order given, for example Control_L and v. */
  protected abstract press(...names: string[]): Promise<void>

  paste(into: Window): Promise<void> {
    return this.press(...pasteKeys(into).keys)
  }

  /** Ctrl+Insert copies like Ctrl+C, but stops no program in a terminal that we don't know. */
  copy(): Promise<void> {
    return this.press('Control_L', 'Insert')
  }

  selectAll(): Promise<void> {
    return this.press('Control_L', 'a')
  }

  pressReturn(): Promise<void> {
    return this.press('Return')
  }
}
