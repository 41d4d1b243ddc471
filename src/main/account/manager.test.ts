/*
 * Drives an `AccountManager` over HTTP against a service started for the test, then checks which
 * requests arrived, what the view shows and what stays in the secrets. `signedIn` sets up the
 * cases: it stores a session, answers requests from a table keyed by the last piece of the path,
 * and returns `state`, which holds the clock, the address and the picked workspace. The account
 * reads `state` through functions, so a test changes it between calls to let time pass or to move
 * the service. Each `signedIn` also replaces `end`, which the teardown runs.
 */
import { randomUUID } from 'node:crypto'
import type { ServerResponse } from 'node:http'
import { EmailStart, type Session } from '@ravvel/contract/account'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { plainNetwork } from '../service/network'
import { refusal, startService } from '../service/test-service'
import { AccountManager } from './manager'
import { MemorySecrets } from './secrets'
import type { AccountDeps } from './session-keeper'

const SECOND = 1000
const MINUTE = 60 * SECOND
const DAY = 24 * 60 * MINUTE
/**
 * A fixed instant in milliseconds. Tokens and the account's clock both count from it, so a token
 * ages when a test adds to `state.now`, without any waiting.
 */
const NOW = 1_800_000_000_000
/**
 * The session names this one as its workspace, which makes it the person's own. `TEAM` is one they
 * merely belong to.
 */
const OWN = randomUUID()
const TEAM = randomUUID()
const PERSON = { id: randomUUID(), email: 'ada@example.com', name: 'Ada' }
const SIGNED_OUT = 'You were signed out. Sign in again.'

/**
 * Without a body the service sends the refusal `internal`, so `[401]` alone is a 401 that carries
 * neither `unauthorized` nor a reason.
 */
type Answer = [status: number, body?: unknown]
const expired: Answer = [401, refusal('unauthorized', 'session_expired')]

const workspace = (id: string) => ({ id, name: 'Studio', role: 'owner', memberCount: 1, deleteAt: null })
const me = (...ids: string[]) => ({
  person: PERSON,
  deviceId: randomUUID(),
  devices: [],
  workspaces: ids.map(workspace),
  invitations: [],
  domainWorkspaces: [],
})

/**
 * Counted up so that no two sessions share a token, and a renewed one can be told from the one
 * before it.
 */
let tokens = 0
/**
 * `life` is what the access token has left at `NOW`; a negative one has already ended. The refresh
 * token lasts 60 days whatever `life` says.
 */
const session = (life = 15 * MINUTE): Session => ({
  accessToken: `access token number ${++tokens}`,
  accessExpiresAt: NOW + life,
  refreshToken: `refresh token number ${tokens}`,
  refreshExpiresAt: NOW + 60 * DAY,
  person: PERSON,
  deviceId: randomUUID(),
  workspaceId: OWN,
  created: false,
})

/**
 * Does nothing until `signedIn` replaces it, so the teardown can call it in any case.
 */
let end: () => Promise<unknown> = async () => {}
afterEach(() => end())

/** Somebody who is signed in, at a service that answers `/v1/…` as given. */
async function signedIn(
  answers: Record<string, Answer | (() => Answer | Promise<Answer>)> = {},
  { life = 15 * MINUTE, ...given }: Partial<AccountDeps> & { life?: number } = {},
) {
  // The test's own answers come last and win over these two, which let a renewal succeed and list
  // both workspaces.
  const known: typeof answers = { refresh: () => [200, session()], me: [200, me(OWN, TEAM)], ...answers }
  const service = await startService(async (response: ServerResponse) => {
    // `/v1/auth/sign-out` is looked up as `sign-out`. A path without an entry gets 200 and an
    // empty object; a function is called anew for each request, so its answers may change from one
    // to the next.
    const answer = known[response.req.url!.split('/').at(-1)!] ?? [200, {}]
    const [status, body] = typeof answer === 'function' ? await answer() : answer
    response.writeHead(status).end(JSON.stringify(body ?? refusal('internal')))
  })
  const secrets = new MemorySecrets()
  // Stored before the manager is made, as if the application had been started again after a
  // sign-in.
  secrets.set('session', JSON.stringify(session(life)))
  const state = { picked: null as string | null, url: service.url, now: NOW }
  const deps: AccountDeps = {
    secrets,
    serviceUrl: () => state.url,
    network: plainNetwork,
    deviceCalls: false,
    deviceName: 'Studio iMac',
    devicePlatform: 'macos',
    workspaceId: () => state.picked,
    setWorkspaceId: (id) => {
      state.picked = id
    },
    localIds: () => null,
    providers: () => ({ googleClientId: '', appleServicesId: '', appleRedirectUri: '' }),
    openExternal: async () => {},
    log: () => {},
    now: () => state.now,
    ...given,
  }
  const account = new AccountManager(deps)
  end = async () => {
    account.dispose()
    await service.stop()
  }
  // Gives the paths in the order they arrived, so a test can check the sequence and not just the
  // number.
  const asked = () => service.requests.map(({ path }) => path.replace('/v1/', ''))
  return { account, deps, secrets, state, asked, requests: service.requests }
}

// The limit is 60 seconds: with 61 left the call goes straight out, with 59 the renewal has to
// come before it.
it.each([
  [61 * SECOND, ['home']],
  [59 * SECOND, ['auth/refresh', 'home']],
])('renews a token before a call when it has less than a minute left: %i ms', async (life, expected) => {
  const { account, asked } = await signedIn({}, { life })
  await account.authed('GET', '/v1/home')
  expect(asked()).toEqual(expected)
})

// The wait is the life less a minute, but at least a second: 60 minutes give 59, while 30 seconds
// would give minus 30 and are raised to one.
it.each([
  [30 * SECOND, SECOND],
  [60 * MINUTE, 59 * MINUTE],
])('renews a token by itself a minute before its end: %i ms', async (life, wait) => {
  const timer = vi.spyOn(globalThis, 'setTimeout')
  const { state, asked } = await signedIn({}, { life })
  // The timer is found by its delay and its callback is run by hand, so nobody waits 59 minutes.
  const [renew] = timer.mock.calls.find(([, ms]) => ms === wait)!
  timer.mockRestore()
  // One millisecond short of the wait. For the hour-long token 60,001 ms are then left, so a timer
  // that fires a little early must renew even though the rule for calls would not yet ask for it.
  state.now += wait - 1
  renew()
  await expect.poll(asked).toEqual(['auth/refresh'])
})

// With 30 seconds left, every call first tries a renewal and gets 503, yet still goes through with
// the old token. Only the first failure may reach the listener.
it('tells of nothing when a renewal fails again, so that whoever then asks anew comes to an end', async () => {
  const { account } = await signedIn({ refresh: [503], home: [200, {}] }, { life: 30 * SECOND })
  const views: unknown[] = []
  account.onChange((view) => {
    views.push(view)
    // The listener calls again, as a window might. If each failure were told, this would go round
    // for ever; the limit of nine turns that into a wrong count.
    if (views.length < 9) void account.authed('GET', '/v1/home')
  })
  for (let call = 0; call < 3; call++) await account.authed('GET', '/v1/home')
  expect(views).toHaveLength(1)
})

// Three calls go out with the same token. Two are refused together and must share one renewal; the
// third is refused after it, and has to be repeated with the new token instead of renewing again.
it('renews a refused token once, also for a call whose refusal comes late', async () => {
  let refuseLate = () => {}
  const late = new Promise<void>((resolve) => {
    refuseLate = resolve
  })
  // Refuses the first request to a path and accepts the repeat.
  const once = (answer: () => Answer | Promise<Answer>) => {
    let calls = 0
    return () => (calls++ === 0 ? answer() : ([200, {}] as Answer))
  }
  const { account, asked } = await signedIn({
    a: once(() => expired),
    b: once(() => expired),
    c: once(() => late.then(() => expired)),
  })
  const lateCall = account.authed('GET', '/v1/c')
  await Promise.all([account.authed('GET', '/v1/a'), account.authed('GET', '/v1/b')])
  // Let go only now, when `a` and `b` are done and the token that `c` was sent with has been
  // replaced.
  refuseLate()
  await lateCall
  expect(asked().filter((path) => path === 'auth/refresh')).toHaveLength(1)
})

// The columns are the reason, how often `home` is asked, and the notice. An expired session or a
// missing reason leads to a renewal and one repeat, and the session outlives a second refusal. The
// other reasons end it at once, without a repeat.
it.each([
  ['session_expired', 2, null],
  [undefined, 2, null],
  ['device_revoked', 1, SIGNED_OUT],
  ['refresh_reused', 1, SIGNED_OUT],
  ['account_deleted', 1, SIGNED_OUT],
])('answers a refusal with the reason %s', async (reason, calls, notice) => {
  const { account, secrets, asked } = await signedIn({ home: [401, refusal('unauthorized', reason)] })
  await expect(account.authed('GET', '/v1/home')).rejects.toMatchObject({ status: 401 })
  expect(asked().filter((path) => path === 'home')).toHaveLength(calls)
  expect(account.view()).toMatchObject({ status: notice ? 'none' : 'signedIn', notice })
  expect(secrets.get('session') === null).toBe(notice !== null)
  // `cutOff` sets a session ended by the service apart from a deleted account, though both show
  // the same notice here.
  expect(account.cutOff).toBe(notice !== null && reason !== 'account_deleted')
})

it('keeps the session while the service can’t be reached, and ends it when it says no', async () => {
  // The network of a train refuses without a word of the service.
  const answers: Answer[] = [[403], [503], [503], [401, refusal('unauthorized', 'session_expired')]]
  // Each renewal that reaches the service takes the next answer, so the order of the list is the
  // order of the steps below.
  const service = { refresh: () => answers.shift()!, home: expired }
  const { account, state } = await signedIn(service, { life: SECOND })
  const address = state.url
  // Nothing is expected to listen here, so this renewal fails as offline and uses up none of the
  // answers.
  state.url = 'http://127.0.0.1:9'
  await expect(account.refresh()).rejects.toMatchObject({ code: 'offline' })
  expect(account.view()).toMatchObject({ status: 'signedIn', offline: true, notice: null })
  state.url = address
  await expect(account.refresh()).rejects.toMatchObject({ status: 403 })
  // Uses up both 503s: one second of life calls for a renewal beforehand, and the refusal of
  // `home` calls for another. The failure of that second renewal is what the caller gets.
  await expect(account.authed('GET', '/v1/home')).rejects.toMatchObject({ status: 503 })
  expect(account.view().status).toBe('signedIn')
  await expect(account.refresh()).rejects.toMatchObject({ status: 401 })
  expect(account.view()).toMatchObject({ status: 'none', notice: SIGNED_OUT })
})

it('drops the renewal of a session that has ended meanwhile', async () => {
  const { account, secrets, asked } = await signedIn({}, { life: SECOND })
  const events: string[] = []
  account.onSession((event) => events.push(event))
  // Not awaited, so that the sign-out overtakes it. Its new tokens then arrive for a session that
  // is gone, and must be neither stored nor announced.
  const renewal = account.refresh()
  await account.signOut()
  await renewal
  expect(secrets.get('session')).toBeNull()
  expect(events).toEqual(['signedOut'])
  expect(asked()).toContain('auth/sign-out')
})

// `setWorkspaceId` throws here as a full disk would, and the stored session must be cleared all
// the same.
it('signs out although the disk takes nothing any more', async () => {
  const setWorkspaceId = () => {
    throw new Error('no space left on device')
  }
  const { account, secrets } = await signedIn({}, { setWorkspaceId })
  expect(await account.signOut()).toEqual({ ok: true })
  expect(secrets.get('session')).toBeNull()
})

it('ends an expired session at the service too, and keeps nothing of its renewal', async () => {
  let calls = 0
  const signOut = (): Answer => (calls++ === 0 ? expired : [200, {}])
  const { account, secrets, asked } = await signedIn({ 'sign-out': signOut }, { life: -MINUTE })
  expect(await account.signOut()).toEqual({ ok: true })
  // The service only ends a session for a valid token, so the refused sign-out is followed by a
  // renewal and a second try. The renewed session serves that one call and is not kept.
  expect(asked()).toEqual(['auth/sign-out', 'auth/refresh', 'auth/sign-out'])
  expect(secrets.get('session')).toBeNull()
})

it('shows its tokens to no other service', async () => {
  const { account, state, requests, secrets } = await signedIn()
  // The two names of this computer count as the same service, so the session stays.
  state.url = state.url.replace('127.0.0.1', 'localhost')
  expect(await account.authHeaders()).toHaveProperty('Authorization')
  state.url = 'https://elsewhere.example.com'
  expect(await account.authHeaders()).toEqual({})
  expect(account.view()).toMatchObject({ status: 'none', notice: null })
  expect(secrets.get('session')).toBeNull()
  // The old session is dropped without a word to either address, not even a sign-out.
  expect(requests).toEqual([])
})

// `authHeaders` names a picked workspace only when it isn't the person's own.
it('names the workspace in calls that belong to it', async () => {
  const { account, state, requests } = await signedIn()
  const headerOf = async () => (await account.authHeaders())['X-Workspace-Id']
  expect(await headerOf()).toBeUndefined()
  state.picked = OWN
  expect(await headerOf()).toBeUndefined()
  // The last argument marks a call that belongs to a workspace; such a call names even the own
  // one. Without it, as in the `TEAM` call below, no workspace is sent.
  await account.authed('GET', '/v1/home', undefined, true)
  state.picked = TEAM
  expect(await headerOf()).toBe(TEAM)
  await account.authed('GET', '/v1/home')
  expect(requests.map(({ headers }) => headers['x-workspace-id'])).toEqual([OWN, undefined])
})

it.each([
  [' ada@example.com ', 'ada@example.com'],
  ['ada@bücher.example', 'ada@xn--bcher-kva.example'],
])('signs in with %s', async (typed, sent) => {
  const { account, requests } = await signedIn()
  await account.passwordSignIn(typed, 'secret')
  const sentWith = requests.find(({ path }) => path.endsWith('/auth/password'))
  // Parsing with the contract's schema also shows that the rewritten address is accepted as one.
  expect(EmailStart.parse(JSON.parse(String(sentWith?.body))).email).toBe(sent)
})

describe('a renewal', () => {
  const gone = refusal('unauthorized', 'account_deleted')
  // Answers after 20 ms, long enough for a sign-out to come first; `setTimeout` passes its third
  // argument on to `resolve`.
  const late = () => new Promise<Answer>((resolve) => setTimeout(resolve, 20, [401, gone]))

  // The stored token has 15 minutes left, yet `freshAccessToken` asks the service, and so learns
  // of the deletion.
  it('that says that the account was deleted ends the session, and tells whose it was', async () => {
    const { account } = await signedIn({ refresh: [401, gone] })
    const deleted = vi.fn()
    account.onAccountDeleted(deleted)
    expect(await account.freshAccessToken()).toBeNull()
    expect(deleted.mock.calls).toEqual([[PERSON.id]])
    expect(account.view()).toMatchObject({ status: 'none', deleted: true })
    expect(account.cutOff).toBe(false)
  })

  // Deletion is told only for a 401 with `unauthorized` and `account_deleted`, given to a renewal
  // of the current session. Each row breaks one of these conditions.
  it.each<[string, Record<string, Answer | (() => Answer | Promise<Answer>)>]>([
    ['another reason', { refresh: [401, refusal('unauthorized', 'session_expired')] }],
    ['a reused token', { refresh: [401, refusal('unauthorized', 'refresh_reused')] }],
    ['a removed device', { refresh: [401, refusal('unauthorized', 'device_revoked')] }],
    ['no reason', { refresh: [401, refusal('unauthorized')] }],
    ['a page of the network', { refresh: [401] }],
    ['a forbidden call', { refresh: [403, refusal('forbidden', 'account_deleted')] }],
    ['a failure of the service', { refresh: [500, gone] }],
    ['the reason in another answer', { home: [401, gone] }],
    ['an answer that comes after a sign-out', { refresh: late, 'sign-out': [200, {}] }],
  ])('with %s tells nobody to delete anything', async (what, answers) => {
    const { account } = await signedIn(answers)
    const deleted = vi.fn()
    account.onAccountDeleted(deleted)
    const asked = answers.home ? account.authed('GET', '/v1/home') : account.refresh(true)
    // The renewal is still under way here, so its answer finds the session already ended.
    if (what.includes('sign-out')) await account.signOut()
    await asked.catch(() => {})
    expect(deleted).not.toHaveBeenCalled()
    expect(account.view().deleted).toBe(false)
  })

  it('without a network tells nobody to delete anything', async () => {
    const { account } = await signedIn()
    const deleted = vi.fn()
    account.onAccountDeleted(deleted)
    // Stops the service, so the renewal below finds nobody to answer.
    await end()
    await account.refresh(true).catch(() => {})
    expect(deleted).not.toHaveBeenCalled()
    expect(account.view().status).toBe('signedIn')
  })
})

describe('whoever was signed in', () => {
  const gone: Answer = [401, refusal('unauthorized', 'account_deleted')]
  const ben = { ...PERSON, id: randomUUID(), email: 'ben@example.com' }

  /** The person goes in some way; later, the application starts anew. Answers whose data it deletes then. */
  async function deletedAfter(
    leave: (account: AccountManager) => Promise<unknown>,
    { answer = gone, days = 2, elsewhere = false } = {},
  ) {
    // The same service plays both parts: renewals succeed while the person leaves, and give
    // `answer` once this is true.
    let later = false
    const { account, deps, state, requests, secrets } = await signedIn({
      refresh: () => (later ? answer : [200, session()]),
      password: () => [200, { ...session(), person: ben }],
      verify: () => [200, session()],
      home: [401, refusal('unauthorized', 'device_revoked')],
    })
    await leave(account)
    later = true
    state.now += days * DAY
    // Another address of the same service, which hears what is sent there.
    if (elsewhere) state.url = state.url.replace('127.0.0.1', '0.0.0.0')
    // Shares the secrets and the clock with the first one, so it knows just what was stored, as
    // after a restart.
    const next = new AccountManager(deps)
    const deleted: string[] = []
    next.onAccountDeleted((personId) => deleted.push(personId))
    // Emptied in place, because the service goes on writing to this same array; only the requests
    // of `askAfterFormer` are counted.
    requests.length = 0
    await next.askAfterFormer()
    next.dispose()
    return { deleted, asked: requests.length, kept: secrets.get('formerSessions') !== null }
  }
  const signOut = (account: AccountManager) => account.signOut()

  // However a session ends, its refresh token has to be put aside, or the deletion could not be
  // learnt later.
  it.each([
    ['signs out', signOut],
    ['signs out everywhere', (account: AccountManager) => account.signOutEverywhere()],
    [
      'is followed by somebody else',
      (account: AccountManager) => account.passwordSignIn(ben.email, 'secret'),
    ],
    [
      'is signed out by the service',
      (account: AccountManager) => account.authed('GET', '/v1/home').catch(() => {}),
    ],
  ])('and %s leaves nothing here once their account is deleted', async (_, leave) => {
    expect((await deletedAfter(leave)).deleted).toEqual([PERSON.id])
  })

  it('keeps everything after any other answer, without one, and when they are back', async () => {
    const others: Answer[] = [[200, session()], expired, [401], [503, gone[1]], [403, gone[1]]]
    for (const answer of others) expect((await deletedAfter(signOut, { answer })).deleted).toEqual([])
    // A token belongs to the service that gave it: another address isn't asked, but the entry
    // stays for when the first one is back.
    expect(await deletedAfter(signOut, { elsewhere: true })).toEqual({ deleted: [], asked: 0, kept: true })
    // After 90 days the refresh token, good for 60, has run out, so its entry is dropped unasked.
    expect(await deletedAfter(signOut, { days: 90 })).toEqual({ deleted: [], asked: 0, kept: false })
    const back = async (account: AccountManager) => {
      await account.signOut()
      await account.emailVerify(PERSON.email, '123456')
    }
    // Whoever has signed in again is no former person any more, so their entry goes.
    expect(await deletedAfter(back)).toEqual({ deleted: [], asked: 0, kept: false })
  })
})

it('lets the sign-in that is complete first count, and ends the session before it', async () => {
  const ben = { ...PERSON, id: randomUUID(), email: 'ben@example.com' }
  let answerLate = (_answer: Answer) => {}
  const { account, asked } = await signedIn({
    verify: () =>
      new Promise<Answer>((resolve) => {
        answerLate = resolve
      }),
    password: () => [200, { ...session(), person: ben }],
  })
  const events: unknown[] = []
  account.onSession((event) => events.push([event, account.person()?.email]))
  const late = account.emailVerify(PERSON.email, '123456')
  // Makes sure that the first sign-in is really under way; otherwise `answerLate` could still be
  // the empty function.
  await vi.waitFor(() => expect(asked()).toContain('auth/email/verify'))
  expect(await account.passwordSignIn(ben.email, 'secret')).toEqual({ ok: true })
  answerLate([200, session()])
  expect(await late).toEqual({ ok: false, message: 'Sign-in was cancelled.' })
  expect(events).toEqual([
    ['signedOut', undefined],
    ['signedIn', ben.email],
  ])
  expect(asked()).toContain('auth/sign-out')
})

it('goes on in a new workspace, though the account is being read for another reason', async () => {
  const made = randomUUID()
  const { account, state, asked } = await signedIn({
    workspaces: [200, workspace(made)],
    // The second read makes the first one outdated, so `createWorkspace` finds the new workspace
    // only if it waits for the second too. Starting it on the first request alone keeps the reads
    // from following each other without end.
    me() {
      // The window comes to the front at just this moment.
      if (asked().filter((path) => path === 'me').length === 1) void account.refreshMe()
      return [200, me(OWN, made)]
    },
  })
  expect(await account.createWorkspace('Studio')).toEqual({ ok: true, id: made })
  expect(state.picked).toBe(made)
})

it('returns to the own workspace when the picked one is gone', async () => {
  const { account, state } = await signedIn({ me: [200, me(OWN)] })
  state.picked = TEAM
  // Nothing has been read yet, so the account can't know that the person left, and the work stays
  // where it is.
  expect(account.placeFor(TEAM)).toBe(TEAM)
  await account.refreshMe()
  expect(account.placeFor(TEAM)).toBe(OWN)
  expect(account.activeWorkspaceId()).toBe(OWN)
  expect(account.pickWorkspace(TEAM)).toBe(false)
})
