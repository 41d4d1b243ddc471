/** No keyboard waits longer than this before a key that is held repeats itself. */
const LONGEST_PAUSE_MS = 1500

/** Which keys are down. The desktop tells of each repetition too, and loses a release now and then while keys are grabbed. */
export class PressedKeys {
  private readonly lastHeard = new Map<number, number>()

  /** What the person did, in order: nothing for a repetition, and first the release that got lost. */
  hear(keycode: number, down: boolean, at: number): boolean[] {
    const last = this.lastHeard.get(keycode)
    if (!down) return this.lastHeard.delete(keycode) ? [false] : []
    this.lastHeard.set(keycode, at)
    if (last === undefined) return [true]
    return at - last > LONGEST_PAUSE_MS ? [false, true] : []
  }
}
