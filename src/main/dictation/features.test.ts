/*
 * Plays edit by voice, translation and the setup practice through the rig's controller and checks
 * where the result lands. A test builds its rig with the dependencies it needs, scripts the
 * answers, emits shortcuts and gestures, and waits with `until` for a state or a saved item. Time
 * is passed by hand on `rig.clock`. The helpers below read the shared `rig`, so it has to be
 * assigned before they are called.
 */
import { readdirSync } from 'node:fs'
import { afterEach, describe, expect, it, vi } from 'vitest'
import type { EditService } from '../service/edit'
import type { DictationPractice } from './deps'
import { createRig, FakeStream, failWith, type Rig } from './testing/rig'
import { until } from './testing/until'

let rig: Rig
afterEach(() => rig.dispose())

const shortcut = (name: string, down: boolean) => rig.helper.emit('shortcut', { name, down })
const kind = () => rig.controller.current.kind

describe('Edit by voice', () => {
  // One mock serves the whole block and nothing here clears it, so calls of earlier tests can
  // still be in `edit.mock.calls`.
  const edit = vi.fn<EditService['edit']>()
  // `meanwhile` runs inside the edit request: after the selection was read and before the new text
  // is back. This returns once the shortcut is let go, so the test itself has to wait for the
  // result.
  const instruct = async (meanwhile = () => {}, selection: object = { text: 'Bad.' }) => {
    edit.mockImplementation(async () => {
      meanwhile()
      return { formatted: 'Nicer.', raw: 'make it nicer', summary: 'Nicer' }
    })
    rig = createRig(() => ({ edit: () => ({ edit }), stream: () => new FakeStream().factory }))
    rig.helper.answers.selection = () => ({ editable: true, ...selection })
    shortcut('edit', true)
    rig.clock.pass(900)
    shortcut('edit', false)
  }

  it('puts the new text in the place of the selection, and keeps nothing of the instruction', async () => {
    await instruct()
    await until(() => kind() === 'done')
    expect(edit).toHaveBeenCalledWith(expect.objectContaining({ selection: 'Bad.' }), expect.anything())
    expect(rig.helper.field).toBe('Nicer.')
    rig.clock.pass(300)
    await until(() => readdirSync(rig.recordingsDir).length === 0)
    expect(rig.history).toEqual([])
  })

  // The last column is what the helper reports at the press, the middle one what it reports once
  // the request is under way. In the third row the text is 'Bad.' both times and only `wholeField`
  // differs, so comparing texts alone would miss it.
  it.each([
    ['pressed End', { text: '' }, { text: 'Bad.' }],
    ['typed into the field', { text: 'Bad. And', wholeField: true }, { text: 'Bad.', wholeField: true }],
    ['selected a part of the field', { text: 'Bad.' }, { text: 'Bad.', wholeField: true }],
  ])('is copied for somebody who %s in the meantime', async (_, now, before) => {
    await instruct(() => {
      rig.helper.answers.selection = () => ({ editable: true, ...now })
    }, before)
    await until(() => kind() === 'done')
    expect(rig.helper).toMatchObject({ field: '', clipboard: 'Nicer.' })
    expect(rig.views.at(-1)?.toast?.text).toMatch(/^Copied/)
  })

  it('changes a text once when the next edit begins before the first has landed', async () => {
    let selected = 'Bad.'
    // Holds the requests open: an edit gets its text only when its entry here is called.
    const answers: (() => void)[] = []
    edit.mockImplementation(async ({ requestId }) => {
      await new Promise<void>((resolve) => answers.push(resolve))
      return { formatted: `Nicer in ${requestId}.`, raw: 'make it nicer', summary: 'Nicer' }
    })
    rig = createRig(() => ({ edit: () => ({ edit }), stream: () => new FakeStream().factory }))
    const { insert } = rig.helper.answers
    rig.helper.answers.selection = () => ({ text: selected, editable: true })
    rig.helper.answers.insert = (fields) => {
      // A paste uses the selection up, so whoever asks afterwards finds it empty. A copy leaves it
      // as it was.
      if (fields.route !== 'copy') selected = ''
      return insert!(fields)
    }
    for (const count of [1, 2]) {
      rig.helper.emit('gesture', { kind: 'pressStart' })
      shortcut('edit', true)
      rig.clock.pass(900)
      shortcut('edit', false)
      // The second round starts while the first request is still unanswered, which is the overlap
      // under test.
      await until(() => answers.length === count)
      rig.clock.pass(500)
    }
    // The last two calls belong to this test, whatever the mock has recorded before. The request
    // id in the text tells which edit landed in the field and which went to the clipboard.
    const [first, second] = edit.mock.calls.slice(-2).map(([{ requestId }]) => `Nicer in ${requestId}.`)
    for (const answer of answers) answer()
    await until(() => rig.helper.clipboard)
    expect(rig.helper).toMatchObject({ field: first, clipboard: second })
  })

  it('edits again after a failure, instead of typing the instruction', async () => {
    // Goes before the lasting implementation that `instruct` sets afterwards: the first request
    // fails, and the retry gets 'Nicer.'.
    edit.mockImplementationOnce(failWith('offline'))
    await instruct()
    await until(() => kind() === 'failed')
    rig.controller.act('retry')
    await until(() => kind() === 'done')
    expect(rig.helper.field).toBe('Nicer.')
  })
})

it('translates what was dictated, also when the shortcut comes after the key', async () => {
  const stream = new FakeStream()
  rig = createRig(() => ({ stream: () => stream.factory }))
  rig.service.next = [() => ({ formatted: 'Hola.', raw: 'hello', translatedTo: 'es' })]
  rig.helper.emit('gesture', { kind: 'pressStart' })
  shortcut('translate', true)
  // The live stream has begun with the press and is given up as soon as the shortcut arrives; the
  // text then comes from the service, which is told the language.
  expect(stream.isCancelled).toBe(true)
  rig.clock.pass(900)
  shortcut('translate', false)
  await until(() => rig.history.length === 1)
  expect(rig.helper.field).toBe('Hola.')
  expect(rig.service.inputs).toMatchObject([{ translateTo: 'es' }])
})

describe('a practice', () => {
  const practice = (): DictationPractice => ({
    kind: 'email',
    app: { name: 'Mail' },
    onText: vi.fn(),
    onFailed: vi.fn(),
  })

  it('gets the text instead of the focused application', async () => {
    rig = createRig()
    const setup = practice()
    rig.controller.setPractice(setup)
    rig.speak()
    await until(() => rig.history.length === 1)
    expect(setup.onText).toHaveBeenCalledWith(expect.objectContaining({ formatted: 'Hello there.' }))
    expect(rig.helper.asked('insert')).toEqual([])
    expect(rig.service.inputs).toMatchObject([{ language: 'en', noLog: true, style: { kind: 'email' } }])
    // Without a `capture` name, `saveToHistory` takes the general practice name instead of 'Mail'.
    expect(rig.history).toMatchObject([{ appName: 'Ravvel setup' }])
  })

  it('tells what to say again, or ends with its screen', async () => {
    rig = createRig(() => ({ practiceProblem: () => 'Say the names, too' }))
    const setup = practice()
    rig.controller.setPractice(setup)
    rig.speak()
    await until(() => kind() === 'idle')
    expect(setup.onFailed).toHaveBeenCalledWith('Say the names, too', expect.any(String))

    rig.helper.emit('gesture', { kind: 'pressStart' })
    rig.controller.setPractice(null)
    // Checked without waiting: taking the practice away ends a dictation that is under way at
    // once.
    expect(kind()).toBe('idle')
  })
})
