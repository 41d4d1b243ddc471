import type { HelperShortcut } from '@ravvel/contract/helper'
import { describe, expect, it } from 'vitest'
import { HOLD_MS, HOTKEYS, type Key, NOTHING_PRESSED, nextKeys } from './keys'

const SHORTCUTS: HelperShortcut[] = [
  { name: 'edit', keyCode: 69, modifiers: ['rightAlt'] },
  { name: 'translate', keyCode: 84, modifiers: ['control', 'super'] },
  { name: 'listen', modifiers: ['control', 'super', 'alt'] },
]

const codes: Record<string, number> = { Escape: 27, A: 65, E: 69, Q: 81, T: 84, W: 87 }

/**
 * Plays keys and answers what the application hears. "+rightAlt" presses, "-rightAlt" lets go, letters stand for their
 * own keys, "mouse" for the mouse button, and a number lets so many milliseconds pass.
 */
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

describe('the dictation key', () => {
  it.each([
    ['a tap', '+rightAlt 100 -rightAlt', 'pressStart, release, tap'],
    ['a hold', '+rightAlt 800 -rightAlt', 'pressStart, holdStart, release, holdEnd'],
    [
      'two taps',
      '+rightAlt 90 -rightAlt 200 +rightAlt 90 -rightAlt',
      'pressStart, release, tap, doubleTap, release',
    ],
    [
      'three taps: the third begins anew',
      '+rightAlt 50 -rightAlt 50 +rightAlt 50 -rightAlt 50 +rightAlt 50 -rightAlt',
      'pressStart, release, tap, doubleTap, release, pressStart, release, tap',
    ],
    [
      'a slow second tap',
      '+rightAlt 90 -rightAlt 400 +rightAlt 90 -rightAlt',
      'pressStart, release, tap, pressStart, release, tap',
    ],
    ['typing with it', '+rightAlt 50 +Q 50 -Q +W -W -rightAlt', 'pressStart, cancel'],
    ['typing during a hold', '+rightAlt 400 +Q -Q -rightAlt', 'pressStart, holdStart, cancel'],
    ['Escape during a hold', '+rightAlt 400 +Escape -Escape -rightAlt', 'pressStart, holdStart, escape'],
    ['another modifier first', '+leftShift +rightAlt 50 -rightAlt -leftShift', ''],
    ['a letter not yet let go', '+A +rightAlt -A 50 -rightAlt', 'pressStart, release, tap'],
    [
      'the mouse button',
      '+mouse 100 -mouse 100 +mouse 100 -mouse',
      'pressStart, release, tap, doubleTap, release',
    ],
    [
      'typing while the mouse button is held',
      '+mouse 400 +Q -Q -mouse',
      'pressStart, holdStart, release, holdEnd',
    ],
  ])('%s', (_, script, heard) => {
    expect(play(script)).toBe(heard)
  })

  it('can be two keys, in any order and on either side', () => {
    expect(play('+leftCtrl +rightSuper 400 -leftCtrl -rightSuper', 'ctrlSuper')).toBe(
      'pressStart, holdStart, release, holdEnd',
    )
    expect(play('+leftSuper +leftCtrl 50 -leftCtrl 50 +leftCtrl 50 -leftSuper -leftCtrl', 'ctrlSuper')).toBe(
      'pressStart, release, tap, doubleTap, release',
    )
  })
})

describe('shortcuts', () => {
  it.each([
    [
      'take over from the dictation key',
      '+rightAlt 50 +E 500 -E -rightAlt',
      'pressStart, edit down, edit up',
    ],
    ['end with their first key', '+rightAlt +E 50 -rightAlt -E', 'pressStart, edit down, edit up'],
    [
      'repeat while the modifier stays down',
      '+rightAlt +E -E +E -E',
      'pressStart, edit down, edit up, edit down, edit up',
    ],
    ['tell left Alt from right Alt', '+leftAlt +E -E -leftAlt', ''],
    ['want no further modifier', '+rightAlt +leftShift +E -E', 'pressStart, cancel'],
    ['may be modifiers alone', '+leftAlt +leftCtrl +leftSuper 50 -leftAlt', 'listen down, listen up'],
  ])('%s', (_, script, heard) => {
    expect(play(script)).toBe(heard)
  })

  it('grow out of a dictation key of two keys', () => {
    expect(play('+leftCtrl +leftSuper 50 +T -T', 'ctrlSuper')).toBe(
      'pressStart, translate down, translate up',
    )
  })
})
