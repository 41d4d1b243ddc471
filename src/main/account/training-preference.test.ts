/*
 * Checks how a "no" to sharing dictations holds while the service fails, the account changes or
 * the service lacks the route. Tests steer a fake service by changing the `state` that `choice`
 * hands out, and compare the three getters at once through `seen`.
 */
import { AccountFailure } from '@ravvel/contract/errors'
import { expect, it } from 'vitest'
import { TrainingPreference } from './training-preference'

/**
 * The message must match the preference's own path word for word; a 404 alone isn't taken for an
 * unknown route.
 */
const unknownRoute = new AccountFailure(404, 'not_found', 'No route for /v1/me/data-sharing')
const offline = new AccountFailure(0, 'offline', 'Could not reach the service')

/** The choice of Ada, whose service holds `helpImprove` or fails. */
function choice(optOuts = new Set<string>()) {
  const state = { key: 'ada' as string | null, helpImprove: true, failure: null as Error | null, calls: 0 }
  const training = new TrainingPreference({
    account: () =>
      state.key === null
        ? null
        : {
            key: state.key,
            async authed(_method, _path, body) {
              state.calls += 1
              await Promise.resolve()
              if (state.failure) throw state.failure
              if (body) state.helpImprove = (body as typeof state).helpImprove
              const { helpImprove } = state
              const rest = {
                offInWorkspaces: [],
                collecting: false,
                hasCollected: false,
                deletionQueued: false,
              }
              return { helpImprove, changedAt: null, ...rest }
            },
          },
    hasOptOut: (key) => optOuts.has(key),
    // The set comes from the test, so a key put in beforehand looks like an opt-out left by an
    // earlier run.
    setOptOut: (key, pending) => void (pending ? optOuts.add(key) : optOuts.delete(key)),
  })
  const seen = () => [training.value, training.noLog, training.unavailable]
  return { training, state, seen }
}

it('stops the logging before the service has agreed, and until it has', async () => {
  const { training, state, seen } = choice()
  state.failure = offline
  // Not awaited: `save` records the opt-out before its first wait, so the getters show it while
  // the call is still open.
  const change = training.save(false)
  expect(seen()).toEqual([false, true, false])
  await expect(training.save(true)).rejects.toThrow('already being saved')
  await expect(change).rejects.toBe(offline)
  // The load fails too, but a pending opt-out answers for it instead of the error.
  expect(await training.load()).toBe(false)

  state.failure = null
  // The service still says yes: it never heard of the wish.
  expect(await training.load()).toBe(false)
  // Now the service confirms, so the opt-out is dropped and `value` stays false through the
  // confirmed answer.
  await training.save(false)
  expect(seen()).toEqual([false, false, false])
})

it('keeps an opt-out for its account alone, across restarts', async () => {
  const optOuts = new Set(['ada'])
  const { state, training, seen } = choice(optOuts)
  expect(seen()).toEqual([false, true, false])
  state.key = 'ben'
  expect(seen()).toEqual([true, false, false])
  state.key = null
  expect(seen()).toEqual([true, false, false])
  await expect(training.load()).rejects.toThrow('Sign in to change your training choice.')
  state.key = 'ada'
  state.helpImprove = false
  await training.load()
  // The service's own "no" makes the pending opt-out needless.
  expect(optOuts.size).toBe(0)
})

it('logs nothing at a service that doesn’t know of the choice', async () => {
  const { training, state, seen } = choice()
  state.failure = new AccountFailure(404, 'not_found', 'No such person')
  // Another 404 is passed on and records no opt-out.
  await expect(training.load()).rejects.toBe(state.failure)
  state.failure = unknownRoute
  expect(await training.load()).toBe(false)
  expect(seen()).toEqual([false, true, true])
})

it('sends nothing that the service knows already', async () => {
  const { training, state } = choice()
  await training.load()
  await training.save(true)
  // The one call is the load; `save` returns early because the confirmed value equals the wish.
  expect(state.calls).toBe(1)
})
