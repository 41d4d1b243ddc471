/*
 * Pins down the pure rules behind the setup steps: how steps are numbered, counted and walked
 * back, how a dictation key is named and found, and how a reading is followed. The functions are
 * called directly with plain values, without rendering anything. Most expectations depend on the
 * platform, so the same input is often run for the Mac and for others.
 */
import { expect, it } from 'vitest'
import { legendsOf } from '../../kit/keyboard-layout'
import { hotkeyFromKeyCode, type KeyFacts, keyLabelOf, otherKey, whereIsKey } from './key-texts'
import { followReading, LISTEN_START, spokenWord } from './listen-intro'
import { keyboardPart } from './pictures/keyboard-part'
import { dotsOf, progressOf, stepBefore, stepEvents } from './steps'

/**
 * Flattens each event into one string, so a whole sequence can be compared at a glance.
 */
const told = (...args: Parameters<typeof stepEvents>) =>
  stepEvents(...args).map(({ step, index, action }) => `${step} ${index} ${action}`)

it('counts each step that is passed, by where it is on this system', () => {
  expect(told(null, 0, true)).toEqual(['welcome 1 viewed'])
  // Going from 1 to 6 completes the step that is left, skips those between and views the one
  // reached. The list, step 5, isn't reported as skipped, because it is optional.
  expect(told(1, 6, true)).toEqual([
    'microphone 2 completed',
    'accessibility 3 skipped',
    'key_test 4 skipped',
    'practice_email 5 skipped',
    'listen 6 viewed',
  ])
  // Without the accessibility step the later indexes are one lower: the key test is 3 here and 4
  // on the Mac.
  expect(told(1, 6, false)).toEqual([
    'microphone 2 completed',
    'key_test 3 skipped',
    'practice_email 4 skipped',
    'listen 5 viewed',
  ])
  // Email and list share index 4, as the list has no dot of its own. Going back from 5 to 4
  // reports only the view and completes nothing.
  expect(told(4, 5, false)).toEqual(['practice_email 4 completed', 'practice_list 4 viewed'])
  expect(told(5, 4, false)).toEqual(['practice_email 4 viewed'])
  // The last step, number 8, is the eighth on the Mac and the seventh elsewhere, where the dots
  // leave out 2 as well as 5.
  expect([progressOf(8, true), progressOf(8, false), dotsOf(false)]).toEqual([8, 7, [0, 1, 3, 4, 6, 7, 8]])
})

it('goes back past the steps that would only come again by themselves', () => {
  const nothing = { microphone: false, access: false }
  // Results stand in the order of the steps tried, from 8 down to 1.
  const back = (isMac: boolean, granted = nothing) =>
    [8, 6, 5, 4, 3, 2, 1].map((step) => stepBefore(step, isMac, granted))
  // From 6 the way back leads to 4, past the optional list. From 3 it leads to 2 on the Mac but to
  // 1 elsewhere.
  expect(back(true)).toEqual([7, 4, 4, 3, 2, 1, 0])
  expect(back(false)).toEqual([7, 4, 4, 3, 1, 0, 0])
  // With both permissions granted their steps would be passed at once, so Back from 3 goes
  // straight to 0.
  expect(back(true, { microphone: true, access: true })).toEqual([7, 4, 4, 3, 0, 0, 0])
})

/**
 * Base cases; the rows below change only the facts they are about.
 */
const mac: KeyFacts = { hotkey: 'rightOption', platform: 'darwin', isForeign: false, isJis: false }
const pc: KeyFacts = { ...mac, hotkey: 'rightAlt', platform: 'win32' }

// Each row gives the facts, then the expected label, a pattern for the place description, the
// other key offered with its text, and the keys lit in the drawing.
it.each<[KeyFacts, label: string, where: RegExp, other: string, lit: string[]]>([
  [mac, 'right ⌥ Option', /second key right/, 'fn: Use fn instead', ['altR']],
  [{ ...mac, hotkey: 'fn' }, 'fn', /bottom-left key/, 'rightOption: No fn key? Use right Option', ['fn']],
  [
    { ...mac, hotkey: 'fn', isJis: true },
    'fn',
    /just right/,
    'rightCommand: Use right ⌘ Command instead',
    ['fn'],
  ],
  [{ ...mac, isForeign: true }, 'right Alt', /AltGr/, 'rightControl: Use right Ctrl instead', ['altR']],
  [{ ...mac, isJis: true }, 'right ⌥ Option', /second key/, 'fn: Use fn instead', ['metaR']],
  [pc, 'right Alt', /AltGr/, 'ctrlWin: Use Ctrl + ⊞ instead', ['altR']],
  [
    { ...pc, hotkey: 'ctrlWin' },
    'Ctrl + ⊞',
    /Windows logo/,
    'rightAlt: Use right Alt instead',
    ['ctrlL', 'metaL'],
  ],
  [
    { ...pc, platform: 'linux', hotkey: 'rightSuper' },
    'Right Super',
    /Right Super/,
    'rightAlt: Use right Alt instead',
    ['ctrlR'],
  ],
])('names a key, finds it and offers another: %o', (facts, label, where, other, lit) => {
  expect(keyLabelOf(facts)).toBe(label)
  expect(whereIsKey(facts)).toMatch(where)
  expect(`${otherKey(facts).hotkey}: ${otherKey(facts).text}`).toBe(other)
  expect(keyboardPart(facts, false, false).lit).toEqual(lit)
})

it('draws the keys that only Japanese keyboards have as they look, whichever keyboard is there', () => {
  const legends = legendsOf({ kind: 'pc', layout: 'ansi' })
  // The last line of the drawing is a string of key names parted by spaces. Whatever follows a
  // colon in a name is cut off, so that the rest can be looked up among the legends.
  const keys = keyboardPart(pc, false, true).lines.at(-1)!.split(' ')
  expect(keys.map((key) => legends[key.replace(/:.*/, '')])).toEqual(['', '変換', 'カナ', 'Alt', 'Ctrl'])
})

it('takes no key that types something', () => {
  // One ordinary letter stands beside two modifiers: `KeyA` gives `null` on all three platforms,
  // and `MetaRight` does so on win32 too.
  const codes = ['AltRight', 'MetaRight', 'KeyA']
  const keys = (platform: string) => codes.map((code) => hotkeyFromKeyCode(code, platform))
  expect(keys('darwin')).toEqual(['rightOption', 'rightCommand', null])
  expect(keys('linux')).toEqual(['rightAlt', 'rightSuper', null])
  expect(keys('win32')).toEqual(['rightAlt', null, null])
})

it('follows a reading to its end, but not beside the sample', () => {
  const playing = { status: 'playing', progress: 0.5, text: 'two three' } as const
  const idle = { status: 'idle', progress: 0, text: '' } as const
  // The same idle player means two things, depending on what came before: after a reading it is
  // the end, and progress jumps from 0.5 to 1, while at the start it changes nothing. A reported
  // problem turns the end into a failure.
  const reading = followReading(LISTEN_START, playing)
  expect(reading).toMatchObject({ phase: 'reading', progress: 0.5, isUsed: true })
  expect(followReading(reading, idle)).toMatchObject({ phase: 'done', progress: 1 })
  // `toBe` asks for the very same object, so an update without effect must not build a new state.
  expect(followReading(LISTEN_START, idle)).toBe(LISTEN_START)
  expect(followReading(reading, { ...idle, problem: 'failed' })).toMatchObject({ phase: 'failed' })
  const sample = { ...LISTEN_START, isSample: true }
  expect(followReading(sample, playing)).toBe(sample)

  // Progress runs through the spoken part, 'two three', but the range returned points into the
  // whole text. At 0 it covers 'two' and at 0.4 already 'three'; at 1 no word is marked, and the
  // fallback `[0, 0]` turns a missing range into an empty string.
  const word = (progress: number) =>
    'one two three'.slice(...(spokenWord('one two three', 'two three', progress) ?? [0, 0]))
  expect([0, 0.4, 1].map(word)).toEqual(['two', 'three', ''])
})
