/*
 * Drives an Interpretation with a translator that notes each sentence it is asked for. What it was
 * asked, and not only the result, shows which sentences were reused, dropped or tried again.
 */
import { expect, it, vi } from 'vitest'
import { Interpretation } from './interpretation'
import type { Translator } from './translator'

/** Time flies here. */
vi.mock('node:timers/promises', () => ({
  // A hundredth of the time: 20 seconds of speech give 8000 + 2000 ms of patience, here 100 ms.
  setTimeout: (ms: number, value: unknown) =>
    new Promise((resolve) => setTimeout(() => resolve(value), ms / 100)),
}))

/** Says everything in capitals, once it has a model. */
function begin() {
  // Read at each call, so a test can change it midway.
  const state = { asked: [] as string[], hasModel: true, isStuck: false }
  const translator = {
    expect: () => state.hasModel,
    translate: async (sentence: string) => {
      if (!state.hasModel) throw new Error('a model is missing')
      state.asked.push(sentence)
      if (state.isStuck) await new Promise(() => {})
      return sentence.toUpperCase()
    },
  }
  return { state, dictation: new Interpretation(translator as unknown as Translator, 'es') }
}

it('has only the last sentence left when somebody lets go of the key', async () => {
  const { state, dictation } = begin()
  await dictation.ahead('We won. It is late.', 'en')
  state.asked = []
  expect(await dictation.finish('We won. It is late. Bye.', 'en', 3000)).toBe('WE WON. IT IS LATE. BYE.')
  expect(state.asked).toEqual(['Bye.'])
})

it('translates the newest text only', async () => {
  const { state, dictation } = begin()
  // Not awaited: “We one.” is already asked for when the newer text comes, and “It is.” is then
  // refused before it reaches the translator.
  void dictation.ahead('We one. It is.', 'en')
  void dictation.ahead('We won.', 'en')
  await vi.waitFor(() => expect(state.asked).toEqual(['We one.', 'We won.']))
})

it('takes a model that arrives while somebody speaks', async () => {
  const { state, dictation } = begin()
  state.hasModel = false
  await dictation.ahead('We won.', 'en')
  state.hasModel = true
  // Works only because a failed sentence is forgotten, not kept as its answer.
  expect(await dictation.finish('We won.', 'en', 3000)).toBe('WE WON.')
})

it('lets nobody wait for ever', async () => {
  const { state, dictation } = begin()
  state.isStuck = true
  expect(await dictation.finish('We won.', 'en', 20_000)).toBeNull()
})
