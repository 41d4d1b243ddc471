/*
 * Checks nextKeys against a table of scripts. Each script runs through play, which keeps its own
 * clock and feeds every resulting state into the next step, so no real time passes.
 */
import { expect, it } from 'vitest'
import { CASES, SHORTCUTS } from './cases'
import { HOLD_MS, HOTKEYS, type Key, NOTHING_PRESSED, nextKeys } from './keys'

const codes: Record<string, number> = { Escape: 27, A: 65, E: 69, Q: 81, T: 84, W: 87 }

/** Plays keys and answers what the application hears. */
function play(script: string, hotkey = 'rightAlt'): string {
  const watched = { hotkey: HOTKEYS[hotkey]!, shortcuts: SHORTCUTS }
  let state = NOTHING_PRESSED
  let now = 0
  let pressedAt = 0
  const heard: string[] = []
  const apply = (input: Parameters<typeof nextKeys>[1]) => {
    const wasPressed = state.press !== null
    const step = nextKeys(state, input, watched)
    state = step.state
    // Moves along with every input until a press is in progress, so it ends up at the input that
    // began the press.
    if (!wasPressed) pressedAt = now
    for (const said of step.out) {
      if ('gesture' in said) heard.push(said.gesture)
      else if ('shortcut' in said) heard.push(`${said.shortcut} ${said.down ? 'down' : 'up'}`)
      else heard.push('escape')
    }
  }
  for (const word of script.split(' ')) {
    const ms = Number(word)
    if (ms > 0) {
      const holdsAt = pressedAt + HOLD_MS
      // Stands in for the hold timer. Pressed at 0, the waits 200 and 150 cross 300 in the second
      // one, which applies 'holding' once; later waits start beyond 300.
      if (state.press && now < holdsAt && now + ms >= holdsAt) apply({ type: 'holding' })
      now += ms
      continue
    }
    const down = word.startsWith('+')
    const name = word.slice(1)
    if (name === 'mouse') apply({ type: 'mouse', down, at: now })
    else apply({ type: 'key', key: codes[name] ?? (name as Key), down, at: now })
  }
  return heard.join(', ')
}

it.each(CASES)('hears %s', (_, script, heard, hotkey) => {
  expect(play(script, hotkey)).toBe(heard)
})
