/*
 * Runs the accounts part of the service end to end: a fresh TestService for each test, real HTTP
 * calls, and time that moves when a test calls pass. The helpers divide the work: call returns an
 * answer's body, while refusal returns a short string, either 'accepted' or the status with its
 * reason, so one line can check a failure. Mails land in an array that is emptied before each
 * test. Some tests restart the service and then read its data file as raw bytes. The photo test
 * also needs the programs ffmpeg and heif-enc on the machine.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { AuthConfig } from '@ravvel/contract/auth-config'
import { DataSharing } from '@ravvel/contract/data-sharing'
import { WorkspaceSummary } from '@ravvel/contract/workspaces'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { pictureIn } from './pictures'
import { codeFor } from './providers'
import { type Someone, TestService } from './testing'

const MINUTE = 60_000

let service: TestService
let mails: string[]
beforeEach(async () => {
  mails = []
  service = await TestService.start({ mail: (address, text) => mails.push(`${address}: ${text}`) })
})
afterEach(() => service.close())

test('a password registers, signs in, locks after wrong tries and is set anew with a mailed code', async () => {
  const email = 'anna@example.com'
  // One route both registers and signs in, so the same call serves for a new address, a known one
  // and a wrong password.
  const signIn = (password: string) => service.refusal('POST /v1/auth/password', { email, password })
  expect(await signIn('short')).toBe('400 password_weak')
  expect(await signIn('correct horse')).toBe('accepted')
  expect(await signIn('correct horse')).toBe('accepted')
  // Four wrong tries get 401 and the fifth gets 429. From then on the right password is refused
  // too, until 15 minutes have passed.
  for (let n = 0; n < 4; n++) expect(await signIn('wrong horse')).toBe('401 invalid_credentials')
  expect(await signIn('wrong horse')).toBe('429 password_locked')
  expect(await signIn('correct horse')).toBe('429 password_locked')
  service.pass(15 * MINUTE)
  expect(await signIn('correct horse')).toBe('accepted')

  const code = await service.code('/v1/auth/password/reset/start', email)
  const reset = { email, code, password: 'battery staple' }
  // A code mailed for setting a password doesn't sign in. Being refused here must not use it up
  // either, since the next call hands in the same code.
  expect(await service.refusal('POST /v1/auth/email/verify', reset)).toBe('401 code_invalid')
  await service.call('POST /v1/auth/password/reset/complete', reset)
  expect(await signIn('correct horse')).toBe('401 invalid_credentials')
  expect(await signIn('battery staple')).toBe('accepted')

  // Bob's account comes from signing in without a password. The password route must not quietly
  // give him one, so it answers with a conflict.
  await service.signIn('bob@example.com')
  const bob = { email: 'bob@example.com', password: 'something long' }
  expect(await service.refusal('POST /v1/auth/password', bob)).toBe('409 password_not_set')
})

test('Google and Apple are played by the service, which checks what the application promised', async () => {
  const { google, apple } = AuthConfig.parse(await service.call('GET /v1/auth/config'))
  // The provider's page gets only hashes of the verifier and the nonce. The plain values follow
  // later with the code, and the service compares the two.
  const hash = (text: string, encoding: 'hex' | 'base64url') =>
    createHash('sha256').update(text).digest(encoding)
  const [codeVerifier, nonce, redirectUri] = ['v'.repeat(64), 'n', 'http://127.0.0.1:5/oauth/google']
  const query = new URLSearchParams({
    client_id: google.desktopClientId!,
    redirect_uri: redirectUri,
    state: 's"<',
    code_challenge: hash(codeVerifier, 'base64url'),
    nonce: hash(nonce, 'hex'),
  })
  const page = `${service.address}/o/oauth2/v2/auth?${query}`
  // Without an email in the query the page shows a form. The state holds a quote and an angle
  // bracket, which would break out of the value attribute if they were not escaped.
  expect(await (await fetch(page)).text()).toContain('value="s&quot;&lt;"')
  // With an email the page answers at once with a redirect. It is not followed, because only its
  // location header matters and the redirect address is just a sample.
  const back = await fetch(`${page}&email=anna@example.com&name=Anna`, { redirect: 'manual' })
  const answer = new URL(back.headers.get('location')!)
  expect(answer.href).toContain(redirectUri)
  expect(answer.searchParams.get('state')).toBe('s"<')

  const body = { code: answer.searchParams.get('code'), codeVerifier, redirectUri, nonce }
  // Each entry spoils one field and leaves the others right, so every check is tested by itself.
  // The intact body is still accepted afterwards, so a failed exchange doesn't use up the code.
  for (const wrong of [
    { codeVerifier: 'w'.repeat(64) },
    { nonce: 'x' },
    { redirectUri: 'http://127.0.0.1:6/' },
    { code: 'x' },
  ])
    expect(await service.refusal('POST /v1/auth/google', { ...body, ...wrong })).toBe('401 identity_provider')
  expect(await service.call('POST /v1/auth/google', body)).toMatchObject({
    created: true,
    person: { name: 'Anna' },
  })

  expect(apple).toMatchObject({ enabled: true, codeFlow: true })
  // Apple's part skips the page: codeFor makes the code directly, and the name travels beside it
  // in the call.
  const code = codeFor({ email: 'bob@example.com' })
  expect(await service.call('POST /v1/auth/apple', { code, name: 'Bob' })).toMatchObject({
    person: { name: 'Bob' },
  })
})

test('photos are checked, served by address and removed', async () => {
  const anna = await service.signIn('anna@example.com')
  // Just enough of a PNG to be measured: the signature, then the width at byte 16 and the height
  // at byte 20. No pixels follow, so a PNG must be accepted on its header alone.
  const png = (width: number, height: number) => {
    const file = Buffer.alloc(64)
    file.write('\x89PNG\r\n\x1a\n', 'latin1')
    file.writeUInt32BE(width, 16)
    file.writeUInt32BE(height, 20)
    return file
  }
  const jpeg = Buffer.from('ffd8ffe000044a46ffc0001108010001000301', 'hex')
  const put = (file: Buffer) => anna.refusal('PUT /v1/me/photo', file)
  expect(await put(Buffer.from('<svg/>'))).toBe('415 photo_type')
  expect(await put(png(40, 400))).toBe('400 photo_too_small')
  // Cut after 18 bytes, the file ends in the middle of the width, which takes up bytes 16 to 19.
  expect(await put(png(400, 400).subarray(0, 18))).toBe('400 photo_invalid')
  // One byte over 10 MiB. The zeros are no picture either, so an answer of 413 instead of 415
  // shows that the size is judged before the type.
  expect(await put(Buffer.alloc(10 * 1024 * 1024 + 1))).toBe('413 photo_too_large')
  expect(await put(jpeg)).toBe('accepted')
  expect(await put(png(400, 300))).toBe('accepted')

  const { photoUrl, photo } = (await anna.me()).person
  const served = await fetch(photoUrl!)
  expect(Buffer.from(await served.arrayBuffer())).toEqual(png(400, 300))
  // The address asks for WebP, but the content type has to name what is really sent, here the PNG
  // as it was uploaded.
  expect((await fetch(`${photo!.base}/512.webp`)).headers.get('content-type')).toBe('image/png')

  const picture = join(mkdtempSync(join(tmpdir(), 'ravvel-photo-')), 'iphone')
  const source = ['-f', 'lavfi', '-i', 'testsrc=200x100', '-frames:v', '1']
  execFileSync('ffmpeg', ['-v', 'error', ...source, `${picture}.jpg`])
  // One entry of a camera's notes, which tell where a photo was taken.
  const place = Buffer.from(
    'Exif\0\0II*\0\x08\0\0\0\x01\0\x10\x01\x02\0\x08\0\0\0\x1a\0\0\0\0\0\0\0At home\0',
    'latin1',
  )
  const plain = readFileSync(`${picture}.jpg`)
  // The segment's length counts its own two bytes: the 40 bytes of notes give 42. The high byte
  // can be a fixed 0 only while the sum stays below 256.
  const notes = [Buffer.from([0xff, 0xe1, 0, place.length + 2]), place]
  // The notes go in right after the two bytes that open a JPEG, ahead of all its other segments.
  writeFileSync(`${picture}.jpg`, Buffer.concat([plain.subarray(0, 2), ...notes, plain.subarray(2)]))
  execFileSync('heif-enc', [`${picture}.jpg`, '-o', `${picture}.heic`], { stdio: 'ignore' })
  const heic = readFileSync(`${picture}.heic`)
  // Makes sure that the notes survived the conversion. Otherwise their absence from the served
  // picture would prove nothing.
  expect(heic.includes('At home')).toBe(true)
  const shown = async () => {
    const drawn = await fetch((await anna.me()).person.photoUrl!)
    expect(drawn.headers.get('content-type')).toBe('image/jpeg')
    return Buffer.from(await drawn.arrayBuffer())
  }
  // A HEIC and a JPEG with notes both come out as a JPEG of the same size, 200 by 100, with the
  // text about the place gone.
  for (const photo of [heic, readFileSync(`${picture}.jpg`)]) {
    expect(await put(photo)).toBe('accepted')
    expect(pictureIn(await shown())).toEqual({ type: 'image/jpeg', size: { width: 200, height: 100 } })
    expect((await shown()).includes('At home')).toBe(false)
  }
  // Half of the file still begins like a proper HEIC, so its opening bytes alone must not be
  // enough to accept it.
  expect(await put(heic.subarray(0, heic.length >> 1))).toBe('400 photo_invalid')
  // The width stands 8 bytes after the start of the name 'ispe': four for the name and four for
  // version and flags. The height follows 4 bytes later. The file now claims 12,000 by 12,000, or
  // 144 million pixels, and must be refused.
  const size = heic.indexOf('ispe') + 8
  heic.writeUInt32BE(12_000, size)
  heic.writeUInt32BE(12_000, size + 4)
  expect(await put(heic)).toBe('400 photo_invalid')
  expect(await anna.call('DELETE /v1/me/photo')).toEqual({ photoUrl: null, photo: null })
})

test('an account waits two days before it goes; shared workspaces hold it back', async () => {
  const anna = await service.signIn('anna@example.com')
  const bob = await service.signIn('bob@example.com')
  // Goes the whole way that people go: the owner creates a workspace and invites the guest's
  // address, and the guest accepts with the token.
  const teamOf = async (owner: Someone, guest: Someone) => {
    const { id } = WorkspaceSummary.parse(await owner.call('POST /v1/workspaces', { name: 'Team' }))
    const { invitations } = await owner.call<{ invitations: { token: string }[] }>(
      `POST /v1/workspaces/${id}/invitations`,
      { emails: [guest.session.person.email] },
    )
    await guest.call(`POST /v1/invitations/${invitations[0]!.token}/accept`)
    return id
  }
  const id = await teamOf(anna, bob)
  await teamOf(bob, anna)
  const confirm = 'ANNA@example.com'
  // Anna is in two teams, but only the one she owns holds her back. Bob's would still have its
  // owner without her.
  expect(await anna.call('GET /v1/me/deletion')).toMatchObject({ blockers: [{ name: 'Team', members: 2 }] })
  expect(await anna.refusal('POST /v1/me/deletion', { confirm })).toBe('409 owner_must_transfer')
  await anna.call(`POST /v1/workspaces/${id}/transfer`, { personId: bob.id })
  expect(await anna.refusal('POST /v1/me/deletion', { confirm: 'x' })).toBe('400 confirm_mismatch')
  await anna.call('POST /v1/me/deletion', { confirm })
  await anna.call('DELETE /v1/me/deletion')
  expect(await anna.call('GET /v1/me/deletion')).toEqual({ deleteAt: null, blockers: [] })

  // The first request was withdrawn, so this one starts a new wait of 48 hours. After 47 of them
  // she can still sign in to the same account; one more hour reaches the limit exactly, which
  // already counts as due.
  await anna.call('POST /v1/me/deletion', { confirm })
  service.pass(47 * 60 * MINUTE)
  expect((await service.signIn('anna@example.com')).session.created).toBe(false)
  service.pass(60 * MINUTE)
  expect(await anna.refusal('GET /v1/me')).toBe('401 session_expired')
  expect(await service.refusal('POST /v1/auth/refresh', anna.session)).toBe('401 account_deleted')
  await service.restart()
  // Searches the raw file, so an address that outlived its row in there would be found. This has
  // to come before Anna signs in again, which stores the address anew.
  expect(readFileSync(service.dataFile, 'latin1')).not.toContain('anna@example.com')
  const again = await service.signIn('anna@example.com')
  expect(again.session).toMatchObject({ created: true })
  // Bob keeps his own workspace and both teams, each with him as the one member left. The empty
  // object matches whatever the first workspace holds.
  expect((await (await service.signIn('bob@example.com')).me()).workspaces).toMatchObject([
    {},
    { memberCount: 1 },
    { memberCount: 1 },
  ])
})

test('the browser is signed in once, until its person signs out, and nothing secret is kept in the clear', async () => {
  const anna = await service.signIn('anna@example.com')
  // A browser reads two leading slashes as the start of another host, so checking for one slash
  // would not be enough.
  expect(await anna.refusal('POST /v1/web/handoff', { next: '//evil.example' })).toBe('400 bad_request')
  const { url } = await anna.call<{ url: string }>('POST /v1/web/handoff', { next: '/account' })
  const page = await fetch(url)
  expect(await page.text()).toContain('anna@example.com')
  expect(await (await fetch(url)).text()).toContain('has ended')
  // Sends the whole Set-Cookie value back, attributes included. That works because visitor picks
  // the token out by the cookie's name.
  const headers = { cookie: page.headers.get('set-cookie')! }
  const tools = async () => (await fetch(`${service.address}/mcp`, { headers })).text()
  expect(await tools()).toContain('Read my notes')
  await anna.call('POST /v1/auth/sign-out-everywhere')
  expect(await tools()).toContain('Sign in to connect')

  await service.call('POST /v1/auth/password', { email: 'bob@example.com', password: 'correct horse' })
  await service.restart()
  const kept = readFileSync(service.dataFile, 'latin1')
  // Shows that the search can find stored text at all, which gives the checks for absence below
  // their meaning.
  expect(kept).toContain('bob@example.com')
  for (const text of ['correct horse', anna.session.accessToken, anna.session.refreshToken])
    expect(kept).not.toContain(text)
})

test('the rest of the account answers as the application expects', async () => {
  const anna = await service.signIn('anna@example.com')
  // The spaces around the name must be gone in the answer.
  expect(await anna.call('PATCH /v1/me', { name: ' Anna ', uiLanguage: 'de' })).toMatchObject({
    name: 'Anna',
    uiLanguage: 'de',
  })
  // Nothing was chosen yet: the switch counts as on, and there is no time of change.
  expect(DataSharing.parse(await anna.call('GET /v1/me/data-sharing'))).toMatchObject({
    helpImprove: true,
    changedAt: null,
  })
  expect(await anna.call('PUT /v1/me/data-sharing', { helpImprove: false })).toMatchObject({
    helpImprove: false,
    changedAt: service.now(),
  })
  expect(await anna.call('POST /v1/account/send-download-link', { target: 'mobile' })).toMatchObject({
    ok: true,
    emailedTo: 'anna@example.com',
  })
  expect(mails.at(-1)).toBe(`anna@example.com: get Ravvel at ${service.address}/download/mobile`)
  await anna.call('PUT /v1/styles/instructions/email', { instructions: 'No exclamation marks' })
  expect(await anna.call('GET /v1/me/export')).toMatchObject({
    person: { name: 'Anna' },
    styleInstructions: [{ kind: 'email', instructions: 'No exclamation marks' }],
    word: [],
  })
  expect(await anna.call('GET /v1/tools/connections')).toEqual({ connections: [] })
})
