/*
 * Runs a whole service for each test and drives it through its routes, from the first code to the
 * last sign-out. Time moves only where a test passes it on, so expiry is checked without waiting.
 * Most checks compare the status and the reason of a refusal, because the reason tells a device
 * why it was signed out.
 */
import { DeviceRegistration, Session } from '@ravvel/contract/account'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { TestService } from './testing'

const MINUTE = 60_000

let service: TestService
beforeEach(async () => {
  service = await TestService.start()
})
afterEach(() => service.close())

test('a mailed code signs in once, keeps the ids of the device, and survives a restart', async () => {
  const local = {
    personId: '0a1b2c3d-0000-4000-8000-00000000000a',
    workspaceId: '0a1b2c3d-0000-4000-8000-0000000000a1',
  }
  const device = { platform: 'linux', name: 'Desk' }
  const anna = await service.signIn('Anna@Example.com', { local, device })
  expect(anna.session).toMatchObject({
    created: true,
    person: { id: local.personId },
    workspaceId: local.workspaceId,
  })

  await service.restart()
  // Anna has taken these ids already, so Bob must not get her person by sending the same ones.
  const bob = await service.signIn('bob@example.com', { local })
  expect(bob.id).not.toBe(local.personId)
  // The address is written in small letters this time and must still find the same person.
  const again = await service.signIn('anna@example.com', { device: { platform: 'macos' } })
  expect(again.session).toMatchObject({
    created: false,
    person: { id: local.personId, email: 'anna@example.com' },
  })
  expect(await again.me()).toMatchObject({
    devices: [
      { name: 'Desk', current: false },
      { platform: 'macos', current: true, lastSeenAt: service.now() },
    ],
    workspaces: [{ id: local.workspaceId, role: 'owner', memberCount: 1 }],
  })
})

test('wrong, old and too many codes are refused', async () => {
  const email = 'anna@example.com'
  const verify = (code: string) => service.refusal('POST /v1/auth/email/verify', { email, code })
  const code = await service.code('/v1/auth/email/start', email)
  // Whatever code was drawn, this one differs from it.
  const wrong = code === '000000' ? '000001' : '000000'
  expect(await verify(wrong)).toBe('401 code_invalid')
  service.pass(61 * MINUTE)
  expect(await verify(code)).toBe('401 code_expired')

  const last = await service.code('/v1/auth/email/start', email)
  // Five wrong tries use the code up, so even the right one is then refused as if it were too old.
  for (let n = 0; n < 5; n++) await verify(wrong)
  expect(await verify(last)).toBe('401 code_expired')
  expect(await verify(await service.code('/v1/auth/email/start', email))).toBe('accepted')
  for (let n = 0; n < 10; n++) await service.code('/v1/auth/email/start', email)
  expect(await service.refusal('POST /v1/auth/email/start', { email })).toBe('429 code_limit')
})

test('an access token runs out, and a refresh token that is used again ends the session', async () => {
  const anna = await service.signIn('anna@example.com')
  // One minute more than an access token lasts; the refresh token is still good.
  service.pass(16 * MINUTE)
  expect(await anna.refusal('GET /v1/me')).toBe('401 session_expired')
  const { refreshToken } = anna.session
  const renewed = Session.parse(await service.call('POST /v1/auth/refresh', { refreshToken }))
  const authorized = { Authorization: `Bearer ${renewed.accessToken}` }
  // This call shows that the new tokens arrived. Without it, the old refresh token could be
  // exchanged again.
  await service.call('GET /v1/me', undefined, authorized)

  expect(await service.refusal('POST /v1/auth/refresh', { refreshToken })).toBe('401 refresh_reused')
  // The reuse ends the whole session, so the tokens that were renewed properly fail too.
  expect(await service.refusal('GET /v1/me', undefined, authorized)).toBe('401 refresh_reused')
  expect(await service.refusal('POST /v1/auth/refresh', renewed)).toBe('401 refresh_reused')
})

test('a refresh whose answer was lost is repeated, until something shows that it arrived', async () => {
  const anna = await service.signIn('anna@example.com')
  const refresh = async (session: Session) =>
    Session.parse(await service.call('POST /v1/auth/refresh', { refreshToken: session.refreshToken }))
  const call = (session: Session) =>
    service.refusal('GET /v1/me', undefined, { Authorization: `Bearer ${session.accessToken}` })

  const lost = await refresh(anna.session)
  // The second exchange makes the tokens in `lost` worthless, though nobody has used them.
  await refresh(anna.session)
  // The former access token is still good, and tells nothing about the answers.
  expect(await call(anna.session)).toBe('accepted')
  // Every access token so far has run out, but the first refresh token may still be repeated, as
  // no newer token was shown.
  service.pass(60 * MINUTE)
  const renewed = await refresh(anna.session)
  // With this call the answer counts as arrived, and repeating is over.
  expect(await call(renewed)).toBe('accepted')
  expect(await call(lost)).toBe('401 session_expired')

  // Somebody else has caught the lost answer.
  expect(await service.refusal('POST /v1/auth/refresh', lost)).toBe('401 refresh_reused')
  expect(await call(renewed)).toBe('401 refresh_reused')
})

test('devices are registered, adopted at sign-in, removed and signed out', async () => {
  const { deviceId, credential } = DeviceRegistration.parse(
    await service.call('POST /v1/devices', { platform: 'linux', name: 'Desk' }),
  )
  const device = { Authorization: `Device ${credential}` }
  // The credential names a device but no person, which is too little for this route.
  expect(await service.refusal('GET /v1/me', undefined, device)).toBe('401 sign_in_required')
  const desk = await service.signIn('anna@example.com', {}, device)
  expect(desk.session.deviceId).toBe(deviceId)
  const laptop = await service.signIn('anna@example.com')

  // Bob signs in on Anna's device: it keeps its id, changes its owner, and her session there ends.
  const other = await service.signIn('bob@example.com', {}, device)
  expect(await desk.refusal('GET /v1/me')).toBe('401 device_adopted')
  // The device is Bob's now, so Anna's laptop can't find it among her own.
  expect(await laptop.refusal(`DELETE /v1/devices/${deviceId}`)).toBe('404 not_found')
  expect(other.session.deviceId).toBe(deviceId)

  const phone = await service.signIn('anna@example.com')
  await laptop.call(`DELETE /v1/devices/${phone.session.deviceId}`)
  expect(await phone.refusal('GET /v1/me')).toBe('401 device_revoked')
  const tablet = await service.signIn('anna@example.com')
  await laptop.call('POST /v1/auth/sign-out-everywhere')
  for (const { refusal, session } of [laptop, tablet].map((it) => ({
    refusal: it.refusal('GET /v1/me'),
    session: it.session,
  }))) {
    expect(await refusal).toBe('401 session_expired')
    // The refresh token has not expired, but its session has ended, and that decides.
    expect(await service.refusal('POST /v1/auth/refresh', session)).toBe('401 session_expired')
  }
  // Bob's session on the device that was once Anna's isn't touched when she signs out everywhere.
  await other.me()
})
