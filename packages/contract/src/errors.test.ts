/*
 * Checks, on hand-made `Response` objects and without a network, how failed calls become an
 * `AccountFailure` and which Retry-After values count as a wait.
 */
import { expect, test } from 'vitest'
import { offlineFailure, parseRetryAfter, refusalOf } from './errors'

test('reads a refusal, and a broken one by its status alone', async () => {
  const told = Response.json({ error: { code: 'not_found', message: 'No such note' } }, { status: 404 })
  expect(await refusalOf(told)).toMatchObject({ status: 404, code: 'not_found', message: 'No such note' })

  // HTML makes `json()` reject, which `refusalOf` catches: code and message fall back, while the
  // header's wait is still kept.
  const page = new Response('<h1>Bad gateway</h1>', { status: 502, headers: { 'Retry-After': ' 30 ' } })
  expect(await refusalOf(page)).toMatchObject({
    name: 'AccountFailure',
    status: 502,
    code: 'internal',
    message: 'HTTP 502',
    reason: undefined,
    retryAfter: 30,
  })
  expect(offlineFailure(new TypeError('fetch failed'))).toMatchObject({
    status: 0,
    code: 'offline',
    message: 'Could not reach the service: fetch failed',
  })
})

// '0' and the 400 nines both pass the digits-only pattern; the first then fails `seconds > 0`, the
// second has become Infinity.
test.each([
  ['120', 120],
  ['0', undefined],
  ['-5', undefined],
  ['1.5', undefined],
  ['', undefined],
  ['9'.repeat(400), undefined],
  ['Wed, 21 Oct 2026 07:28:00 GMT', undefined],
])('waits as Retry-After %j asks', (value, seconds) => {
  expect(parseRetryAfter(new Response(null, { headers: { 'retry-after': value } }))).toBe(seconds)
})
