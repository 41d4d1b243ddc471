// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest'
import { AnalyticsClient, type AnalyticsStart } from './analytics'
import type { Counter } from './analytics-counter'

/**
 * A first run with counting allowed, so a start on empty storage counts both the install and the
 * launch.
 */
const env: AnalyticsStart = {
  enabled: true,
  appVersion: '1.2.0',
  launchId: 'launch-1',
  platform: 'win32',
  usageAnalytics: true,
  firstRun: true,
}

let sent: unknown[]
let client: AnalyticsClient
/**
 * Each call lands in `sent` as an array headed by what was called. `sent` is looked up at the time
 * of the call, so the fresh array of `beforeEach` is the one that fills.
 */
const counter: Counter = {
  register: (facts) => sent.push(['register', facts]),
  capture: (event, properties) => sent.push([event, properties]),
  identify: (person) => sent.push(['identify', person]),
  reset: () => sent.push(['reset']),
  setOptedIn: (on) => sent.push(['optedIn', on]),
}
const events = () => sent.filter((it) => !['register', 'optedIn'].includes((it as string[])[0]!))

// All tests share one `launchId`, so a launch mark left in storage would hold back `app_opened` in
// the next one.
beforeEach(() => {
  localStorage.clear()
  sent = []
  client = new AnalyticsClient()
})

// Launch events come first because `start` marks the launch before it replays the queue. The null
// language is counted as 'auto', and `serviceUrl` leaves no event.
test('what came before the start is counted after it, in order, and a screen once', () => {
  client.screen('history')
  client.screen('history')
  client.settingsChanged({ accent: 'sky', language: null, serviceUrl: 'http://secret' })
  client.start(env, counter)
  expect(events()).toEqual([
    ['app_installed', {}],
    ['app_opened', {}],
    ['$screen', { $screen_name: 'history' }],
    ['settings_changed', { setting: 'brand_accent', value: 'sky' }],
    ['settings_changed', { setting: 'dictation_language', value: 'auto' }],
  ])
})

test.each<[string, Record<string, unknown>]>([
  ['pasted_text', {}],
  ['app_opened', { path: '/home/mira' }],
  ['app_error', { area: 'dictation', code: 'Could not read /home/mira' }],
  ['onboarding_step', { step: 'ready', index: 100, action: 'viewed' }],
  ['signed_in', {}],
  ['settings_changed', { setting: 'service_url', value: 'x' }],
])('%s with %j is never counted', (event, properties) => {
  // Started and opted in, the client can return false only because `isAllowed` refused the event.
  client.start(env, counter)
  expect(client.track(event, properties)).toBe(false)
})

test('somebody who turned counting off is left alone, also by what was queued', () => {
  client.screen('home')
  client.follow(false)
  client.start(env, counter)
  // The person is remembered here but not identified, which is what makes the `identify` further
  // down possible.
  client.account({ status: 'signedIn', personId: 'p1' })
  expect(events()).toEqual([])

  // Opting in identifies first and counts the change after it, hence this order.
  client.setUsageAnalytics(true)
  expect(events()).toEqual([
    ['identify', 'p1'],
    ['settings_changed', { setting: 'usage_analytics', value: true }],
  ])
  client.account({ status: 'none', personId: null })
  expect(events().at(-1)).toEqual(['reset'])
})
