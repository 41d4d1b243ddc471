/*
 * Follows a dictated text to its end: pasted, typed, or left on the clipboard. A test scripts what
 * the helper answers about the focus and the insert, speaks, and waits until the controller's
 * timing names an outcome. Changing `rig.helper.front` or an answer between those steps stands for
 * a person who moves on while the text is on its way. Where keys or a return to the application
 * hold the text up, the wait itself passes time on the rig's clock.
 */
import { setImmediate as turn } from 'node:timers/promises'
import { afterEach, expect, it } from 'vitest'
import { createRig, FakeStream, type Rig, refuse } from './testing/rig'
import { until } from './testing/until'

let rig: Rig
afterEach(() => rig.dispose())

/**
 * Undefined until a dictation has an outcome, so it serves as the condition for `until` as well.
 */
const outcome = () => rig.controller.timing?.outcome
const spoken = 'Streamed.'

// The middle column is the helper's answer to the insert. One sign of arrival is enough; with
// none, or with a field that shrank from 20 to 12 although nothing was selected, a second request
// copies the text.
it.each([
  ['was read by the application', { read: true }, 'pasted'],
  ['was seen in the field', { verified: true }, 'pasted'],
  ['made the field longer', { lengthBefore: 5, lengthAfter: 14 }, 'pasted'],
  ['was typed by the helper', { route: 'type', steps: 9 }, 'retyped'],
  ['left no trace', {}, 'copied'],
  ['made the field shorter', { lengthBefore: 20, lengthAfter: 12 }, 'copied'],
])('a text that %s', async (_, answer, landing) => {
  rig = createRig()
  rig.helper.answers.insert = () => answer
  rig.speak()
  await until(outcome)
  expect(outcome()).toBe(landing)
  // The first request names no route. 'retyped' also needs just one, because there the helper
  // reports by itself that it typed.
  expect(rig.helper.asked('insert').map(({ route }) => route)).toEqual(
    landing === 'copied' ? [undefined, 'copy'] : [undefined],
  )
})

it('types once into a field that the paste left as it was', async () => {
  rig = createRig()
  // The paste leaves the length at 3, so the text is asked for again with the route 'type'. That
  // takes the field to 15, which is 12 more: the length of 'Hello there.'.
  rig.helper.answers.insert = ({ route }) => ({ lengthBefore: 3, lengthAfter: route === 'type' ? 15 : 3 })
  rig.speak()
  await until(outcome)
  expect(outcome()).toBe('retyped')
})

it.each([
  ['shrinks by the difference', 15, 4, 'pasted', [undefined]],
  // The new text may be there already: typing it again could put it there twice.
  ['keeps its length', 15, 15, 'copied', [undefined, 'copy']],
])('over selected text, a field that %s', async (_, lengthBefore, lengthAfter, landing, routes) => {
  rig = createRig(() => ({ stream: () => new FakeStream().factory }))
  // The selection is 11 characters longer than the text that replaces it. A paste that worked
  // therefore takes 11 off the field, from 15 to 4, and counts as landed although the field got
  // shorter.
  const selected = 'x'.repeat(spoken.length + 11)
  rig.helper.answers.focus = ({ maxChars }) => ({
    ...rig.helper.front,
    ...(maxChars === 200 && { text: { selected } }),
  })
  rig.helper.answers.insert = () => ({ lengthBefore, lengthAfter })
  rig.helper.emit('gesture', { kind: 'pressStart' })
  // The question about the selected text has to be out before the dictation goes on, since the
  // lengths can't be judged without it.
  await until(() => rig.helper.asked('focus').length === 2)
  rig.speak()
  await until(outcome)
  expect(outcome()).toBe(landing)
  expect(rig.helper.asked('insert').map(({ route }) => route)).toEqual(routes)
})

it.each([
  ['another application', { app: { name: 'Browser', pid: 99 } }],
  ['another field', { element: 8 }],
])('goes to the clipboard when the cursor is in %s by now', async (_, moved) => {
  rig = createRig()
  rig.service.next = [
    () => {
      // Runs while the service is working: after the press noted where the cursor was, and before
      // the text is inserted.
      Object.assign(rig.helper.front, moved)
      return { formatted: 'Late.', raw: 'late' }
    },
  ]
  rig.speak()
  await until(outcome)
  expect(rig.helper).toMatchObject({ field: '', clipboard: 'Late.' })
  expect(rig.views.at(-1)?.toast?.text).toMatch(/^Copied/)
})

it('looks again while the person speaks, when the computer was too busy to tell where the cursor is', async () => {
  rig = createRig()
  rig.helper.answers.focus = refuse('timeout')
  rig.helper.emit('gesture', { kind: 'pressStart' })
  // The refusal covers what is asked while the press is handled. From here on the helper can tell.
  rig.helper.answers.focus = () => rig.helper.front
  await until(() => rig.helper.asked('focus').length === 2)
  // A new object instead of a change to the old one: the answer above hands out `front` itself,
  // and what was seen before must stay as it was.
  rig.helper.front = { ...rig.helper.front, app: { name: 'Browser', pid: 99 } }
  rig.speak()
  await until(outcome)
  expect(rig.helper).toMatchObject({ field: '', clipboard: 'Hello there.' })
})

it('looks again before the text lands, too', async () => {
  rig = createRig()
  rig.service.next = [
    () => {
      // Refuses once and puts the normal answer back in the same call, so the next look succeeds.
      rig.helper.answers.focus = () => {
        rig.helper.answers.focus = () => rig.helper.front
        return refuse('timeout')()
      }
      return { formatted: 'Late.', raw: 'late' }
    },
  ]
  rig.speak()
  await until(outcome)
  expect(outcome()).toBe('pasted')
})

// `isNowhere` says yes in both rows. The element that the helper names decides: with 7 the text is
// pasted, without one it is copied.
it.each([
  ['is typed into the field that the helper names', 7, 'pasted'],
  ['is copied where nobody knows of a field', undefined, 'copied: moved'],
])('while our own window seems to be in front, %s', async (_, element, landing) => {
  rig = createRig(() => ({ isNowhere: async () => true }))
  rig.helper.front = { ...rig.helper.front, element, textField: element !== undefined }
  rig.speak()
  await until(outcome)
  expect(outcome()).toBe(landing)
})

it('brings the application back that a click on the bar sent behind', async () => {
  rig = createRig()
  rig.helper.emit('gesture', { kind: 'pressStart' })
  // The application has to be asked for before it is sent behind, or there would be nothing known
  // to bring back.
  await until(() => rig.helper.asked('focus').length === 1)
  const { front } = rig.helper
  rig.helper.front = { app: { name: 'Ravvel', pid: 1 } }
  rig.helper.answers.activateApp = () => {
    rig.helper.front = front
    return {}
  }
  rig.controller.act('finish')
  await until(() => rig.helper.asked('activateApp').length === 1)
  await until(() => {
    // Waiting for the application takes time on the rig's clock, so each look at the outcome moves
    // it by 25 ms.
    rig.clock.pass(25)
    return outcome()
  })
  expect(rig.helper.field).toBe('Hello there.')
})

it.each([
  ['presses Return after a second tap that came while the text was on its way', 'tap', 1],
  ['presses none when that press becomes a hold', 'holdStart', 0],
  ['presses none when that press types a character', 'cancel', 0],
])('%s', async (_, next, returns) => {
  rig = createRig()
  const { insert } = rig.helper.answers
  // The second tap begins while the insert is being asked for, and what becomes of that press is
  // known only after the insert was answered. Return has to wait for it.
  rig.helper.answers.insert = (fields) => {
    rig.helper.emit('gesture', { kind: 'doubleTap' })
    // The text lands before the key is let go.
    setImmediate(() => rig.helper.emit('gesture', { kind: next }))
    return insert!(fields)
  }
  for (const kind of ['pressStart', 'tap', 'pressStart', 'tap']) rig.helper.emit('gesture', { kind })
  await until(() => {
    rig.clock.pass(25)
    return outcome()
  })
  expect(rig.helper.asked('pressReturn')).toHaveLength(returns)
  // The field is watched for later changes only when no Return was pressed: one of the two
  // happens, not both.
  expect(rig.helper.asked('watchPostPaste')).toHaveLength(1 - returns)
})

it.each([['doubleTap, release, tap'], ['doubleTap, release'], ['pressStart, release, doubleTap']])(
  'sends the text, or begins the next one, whichever way a helper tells of a second tap: %s',
  async (second) => {
    rig = createRig()
    const hear = (kinds: string) => {
      for (const kind of kinds.split(', ')) rig.helper.emit('gesture', { kind })
    }
    hear('pressStart, release, tap')
    hear('pressStart, release, tap')
    hear(second)
    await until(() => {
      rig.clock.pass(25)
      return outcome()
    })
    // Return may be pressed on its own or go along with the insert as `submit`. Either way it has
    // to be one, not two.
    expect([
      ...rig.helper.asked('pressReturn'),
      ...rig.helper.asked('insert').filter((it) => it.submit),
    ]).toHaveLength(1)
    rig.controller.act('dictate')
    hear('pressStart, release, tap')
    rig.helper.emit('escape')
    hear(second)
    // After Escape no text is on its way, so the same gestures begin a new dictation instead of
    // sending one.
    expect(rig.controller.current).toMatchObject({ kind: 'listening', mode: 'handsFree' })
  },
)

it.each([
  ['of a character that is typed with the dictation key', {}, { field: 'Hello.', clipboard: '' }],
  ['that go to another window', { app: { pid: 99 } }, { field: '', clipboard: 'Hello.' }],
])('doesn’t come between the keys %s', async (_, moved, landed) => {
  rig = createRig()
  rig.service.next = [
    () => {
      // The dictation key goes down again before the text is there, and stays down until the
      // `cancel` below.
      rig.helper.emit('gesture', { kind: 'pressStart' })
      return { formatted: 'Hello.', raw: 'hello' }
    },
  ]
  rig.speak()
  await until(() => rig.service.inputs.length === 1)
  // Twenty rounds give pending promises their turn and pass 200 ms in all. The text could have
  // landed by then, so an empty field shows that it waits for the key.
  for (let step = 0; step < 20; step++) {
    await turn()
    rig.clock.pass(10)
  }
  expect(rig.helper.field).toBe('')
  Object.assign(rig.helper.front, moved)
  rig.helper.emit('gesture', { kind: 'cancel' })
  await until(() => {
    rig.clock.pass(25)
    return outcome()
  })
  expect(rig.helper).toMatchObject(landed)
})

it.each([
  ['at its end', 'See you', '', {}, '. I am late'],
  ['before more of the line', 'See you', ' soon', {}, 'I am late'],
  ['after something else', 'See you. Then', '', {}, 'I am late'],
  ['in another application', 'See you', '', { app: { pid: 43 } }, 'I am late'],
  ['after a text that the person has saved', 'See you', '', {}, 'I am late', true],
])('makes up for the full stop that a casual text was left without, %s', async (...row) => {
  const [, before, after, elsewhere, second, isSaved = false] = row
  // `finish` changes nothing, so a difference in the second text can't come from the library.
  // `endsSaved` is true in the last row only, where the missing full stop is the person's own
  // spelling.
  const library = { words: [], style: null, finish: (text: string) => text, endsSaved: () => isSaved }
  rig = createRig(() => ({ library: async () => library }))
  rig.service.next = [
    () => ({ formatted: 'See you', raw: 'See you.' }),
    () => ({ formatted: 'I am late', raw: 'I am late.' }),
  ]
  rig.speak()
  await until(() => rig.helper.field)
  // Sets what the helper reports around the cursor for the second dictation; `elsewhere` can
  // replace the application as well.
  Object.assign(rig.helper.front, { text: { before, after } }, elsewhere)
  rig.clock.pass(1000)
  rig.speak()
  await until(() => rig.helper.asked('insert').length === 2)
  expect(rig.helper.asked('insert')[1]).toMatchObject({ text: second })
})
