import { expect, it } from 'vitest'
import { serviceAuth } from './auth'

it.each([
  ['setup isn’t done', true, { setupDone: () => false }],
  ['setup is open', true, { setupOpen: () => true }],
  ['the service doesn’t know yet that the person said no', true, { optOutPending: () => true }],
  ['none of this holds', false, {}],
])('while %s, dictations ask the service to keep nothing: %s', (_, expected, state) => {
  const auth = serviceAuth({
    account: () => null,
    setupDone: () => true,
    setupOpen: () => false,
    optOutPending: () => false,
    forgetWorkspace() {},
    ...state,
  })
  expect(auth.noLog()).toBe(expected)
})
