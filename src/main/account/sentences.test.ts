/*
 * Pins down the words a person reads when an account call fails, and which failures deserve a
 * report. The cases for sentences depend on the locale, which is shared state, so the test that
 * switches to German has to switch back. The end turns from failures to input: reading the token
 * out of a pasted invitation link, and placing ids in a service path.
 */
import { AccountFailure, type ErrorReason } from '@ravvel/contract/errors'
import { describe, expect, it } from 'vitest'
import { setLocale } from '../../shared/i18n'
import { servicePath } from './call'
import { tokenFromLink } from './invitations'
import { formatResetAt, reportableSignIn, sentenceFor, syncFairUseSentence } from './sentences'
import { readSentence, wsSentence } from './workspace-sentences'

/**
 * The type admits 'new_reason' to play a reason for which there is no sentence. The message given
 * here must not turn up in what the person reads.
 */
const failure = (status: number, code: string, reason?: ErrorReason | 'new_reason', retryAfter?: number) =>
  new AccountFailure(status, code, 'words of the service', reason, retryAfter)

// The rows with 'new_reason' show the fall from reason to code to the general sentence: conflict
// has words of its own, while 'constructor' is a name that plain objects inherit and must not be
// found in a table.
it.each([
  [new Error('an answer of another shape'), 'Something went wrong. Try again.'],
  // What never reached the service comes before any reason, and a reason before its code.
  [failure(0, 'offline', 'role'), 'Couldn’t reach Ravvel. Check your connection and try again.'],
  [failure(0, 'cancelled'), 'Sign-in was cancelled.'],
  [failure(401, 'unauthorized', 'invalid_credentials'), 'Incorrect email or password.'],
  [
    failure(501, 'not_configured', 'identity_provider'),
    'Google and Apple sign-in open soon. Use email for now.',
  ],
  [failure(401, 'unauthorized', 'identity_provider'), 'That sign-in didn’t finish. Try again.'],
  [failure(401, 'unauthorized'), 'You were signed out. Sign in again.'],
  [failure(403, 'forbidden', 'role'), 'Only an owner or an admin can do that.'],
  [failure(409, 'conflict', 'new_reason'), 'That can’t be done right now.'],
  [failure(503, 'internal'), 'Something went wrong on our side. Try again.'],
  [failure(429, 'constructor', 'new_reason'), 'Something went wrong on our side. Try again.'],
])('tells %s in a sentence', (error, sentence) => {
  expect(sentenceFor(error)).toBe(sentence)
})

describe('a limit', () => {
  // Months count from 0, so 11 is December. The date is made in local time and formatted in local
  // time, so the expected hours don't depend on the time zone.
  const noon = new Date(2026, 11, 5, 12, 0).getTime()

  it('tells the moment at which it ends, in the person’s language', () => {
    // 4.5 hours after noon is 16:30. The pattern takes any white space before PM, since Intl may
    // put a narrow no-break space there.
    expect(formatResetAt(4.5 * 3600, noon)).toMatch(/^after Dec 5 at 4:30\sPM$/)
    setLocale('de')
    expect(formatResetAt(4.5 * 3600, noon)).toContain('16:30')
    setLocale('en')
    // 1e300 seconds lie beyond what a Date can hold, which makes its time NaN.
    for (const never of [undefined, 0, -5, Number.NaN, 1e300])
      expect(formatResetAt(never, noon)).toBeUndefined()
    expect(sentenceFor(failure(429, 'rate_limited', 'storage_limit', 3600))).toContain('Try again after ')
    expect(sentenceFor(failure(429, 'rate_limited', 'storage_limit'))).toContain('Try a smaller amount')
  })

  it('is read from what the core says of a refused sync', () => {
    expect(syncFairUseSentence('429 storage_limit Retry-After=600', noon)).toMatch(/at 12:10\sPM/)
    expect(syncFairUseSentence('429 storage_limit', noon)).toContain('Try fewer changes at once')
    expect(syncFairUseSentence('500 retry-after=600', noon)).toBeUndefined()
  })
})

it('reports the steps of signing in that failed through no fault of the person', () => {
  const reported = [
    failure(0, 'offline'),
    failure(0, 'timeout'),
    failure(500, 'internal'),
    new TypeError('x'),
  ]
  // No list names not_found: its status between 400 and 499 is what keeps it from being reported.
  const theirs = [
    failure(0, 'cancelled'),
    failure(400, 'bad_request', 'password_weak'),
    failure(429, 'rate_limited'),
    failure(404, 'not_found'),
  ]
  expect(reported.map(reportableSignIn)).toEqual([true, true, true, true])
  expect(theirs.map(reportableSignIn)).toEqual([false, false, false, false])
})

it('words refusals by what was tried', () => {
  const tooOften = failure(429, 'rate_limited')
  expect(wsSentence(tooOften, 'resend')).toBe(
    'This invitation was sent five times. Cancel it and invite again.',
  )
  expect(wsSentence(tooOften, 'invite')).toBe('Too many tries. Wait a minute and try again.')
  expect(wsSentence(failure(410, 'gone', 'invitation_used'))).toBe('This invitation has ended.')
  expect(readSentence(failure(502, 'internal'), 'Couldn’t load.')).toBe('Couldn’t load.')
  expect(readSentence(failure(403, 'forbidden', 'not_member'), '')).toMatch(/^You no longer have access/)
})

const TOKEN = '0b8f7a52-3f7e-4c0e-9d0a-5f6f3a1c2b4d.abc_DEF-1'
it.each([
  [`ravvel://join/${TOKEN}`, TOKEN],
  [`ravvel-dev://join/${TOKEN}`, TOKEN],
  [` https://app.example.com/join/${TOKEN}/?from=mail `, TOKEN],
  [`join/${TOKEN}`, TOKEN],
  [TOKEN, TOKEN],
  [`https://example.com/rejoin/${TOKEN}`, null],
  ['ravvel://join/two words', null],
  ['', null],
])('finds the invitation in "%s"', (link, token) => {
  expect(tokenFromLink(link)).toBe(token)
})

// Encoding leaves dots as they are, so an id of '.' or '..' would still act as a step in the path;
// such ids are refused instead.
it('leads no id to another place', () => {
  expect(servicePath`/v1/devices/${'../me?x#y'}`).toBe('/v1/devices/..%2Fme%3Fx%23y')
  for (const id of ['', '.', '..']) expect(() => servicePath`/v1/devices/${id}`).toThrow('This is no id')
})
