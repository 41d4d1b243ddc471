/*
 * Runs the real application against a service started by the test, and follows people through
 * sign-in, loss of the connection, teams and the deletion of an account. Each person has a desk
 * with a data directory of its own, and calls go through the same object that the pages use. The
 * service's clock is moved by hand, so that expiry and deletion need no waiting. The tests build
 * on each other and must run in order: sessions, workspaces and roles carry over, and the secrets
 * gathered on the way are searched for at the end of the first group.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { until } from '../companions/helper/testing'
import { TestService } from '../companions/service/accounts/testing'
import type { AccountView } from '../src/shared/records/account'
import type { JoinCard, WorkspaceDetail, WorkspaceOp } from '../src/shared/records/workspace'
import { type RunningApp, startApp } from './control'

/**
 * The code is typed as present so that calls which mail one can be destructured at once. Other
 * answers lack it, as the exact comparisons with { ok: true } show.
 */
interface Answer {
  ok: boolean
  message?: string
  reason?: string
  devCode: string
}

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

/** The application as one person uses it, through the calls of its pages. */
class Desk {
  /**
   * Unset until the first open. Both open and close test for that, in spite of the type.
   */
  private app!: RunningApp
  /** Everything that must stay between the person and the service. */
  readonly secrets: string[] = []
  /** What earlier runs have logged and opened. */
  readonly said: string[] = []
  /**
   * Made once for each desk and kept between runs: a restart finds the account, the settings and
   * the databases of the run before.
   */
  readonly dataDir = mkdtempSync(join(tmpdir(), 'ravvel-account-'))

  constructor(
    private readonly service: TestService,
    readonly email: string,
  ) {}

  async open(): Promise<this> {
    // As people run it: without an account, their computer is nobody to the service.
    const env = { RAVVEL_TEST_DEVICE_CALLS: '0', RAVVEL_EXPORT_PATH: join(this.dataDir, 'export.json') }
    // Only the first start is handed settings. Later ones must get by with what the data directory
    // has kept.
    const settings = this.app ? undefined : { serviceUrl: this.service.address }
    this.app = await startApp({ fake: false, dataDir: this.dataDir, settings, env })
    await this.app.openApp('home')
    return this
  }

  /**
   * Tokens, log and opened addresses are collected before quitting, since all three are asked of
   * the running application. A desk that never opened has nothing to close.
   */
  async close(): Promise<void> {
    if (!this.app) return
    this.secrets.push(...(await this.tokens()))
    this.said.push(...this.app.log, ...(await this.app.opened()))
    await this.app.quit()
  }

  remove(): void {
    rmSync(this.dataDir, { recursive: true, force: true })
  }

  /**
   * The arguments travel as JSON inside the source that is evaluated: ask('ws.accept', 'x') runs
   * ravvel.ws.accept(...["x"]). A function can't be passed this way, and undefined arrives as
   * null.
   */
  ask<T = Answer>(call: string, ...args: unknown[]): Promise<T> {
    return this.app.eval<T>('app', `ravvel.${call}(...${JSON.stringify(args)})`)
  }

  account = () => this.ask<AccountView>('account.get')
  act = (operation: WorkspaceOp) => this.ask<Answer & { sent?: number; url?: string }>('ws.act', operation)
  workspace = async () => (await this.ask<{ detail: WorkspaceDetail }>('ws.load')).detail

  /**
   * The address is given with spaces around it first and without them afterwards; both must mean
   * the same person. The mailed code joins the secrets before it is used.
   */
  async signIn(): Promise<Answer> {
    const { devCode } = await this.ask('account.emailStart', ` ${this.email} `)
    this.secrets.push(devCode)
    return this.ask('account.emailVerify', this.email, devCode)
  }

  /** Does what the person would in the browser, and answers where that leads them. */
  async browse(provider: 'google' | 'apple'): Promise<string> {
    const address = new URL(
      await until('the provider’s page', async () => {
        // The newest address may still be that of an earlier sign-in, or there may be none yet.
        // Throwing makes the wait try again until the provider's own page was opened.
        const last = (await this.app.opened()).at(-1) ?? ''
        if (!last.includes(`${provider}.com`)) throw new Error(last)
        return last
      }),
    )
    // The test service plays the provider: it gets the path and query that the application made,
    // with the person's email added. The email is appended with &, so the address must have a
    // query already.
    const page = `${this.service.address}${address.pathname}${address.search}&email=${this.email}`
    // Following the redirect would use up the answer here. Left alone, its target can be read and
    // handed to the test.
    const { headers } = await fetch(page, { redirect: 'manual' })
    const back = headers.get('location')!
    this.secrets.push(new URL(back).searchParams.get('code')!)
    return back
  }

  /** Points the application to where no service is. */
  cutOff = (isOff: boolean) =>
    this.app.command('serviceUrl', { url: isOff ? 'http://127.0.0.1:9' : this.service.address })

  /** Leaves the report of a crash, which waits for the service. */
  async fail(): Promise<void> {
    await this.app.command('throwInMain')
    // Returns once the crash is in the log, so that a caller can go on to look for its report.
    await this.app.logged(/uncaught exception/)
  }

  openLink = (url: string) => this.app.command('openUrl', { url })
  joinCard = () => this.app.waitFor<JoinCard>('app', 'window.joinCard')
  /**
   * Must run before a link is opened, or its card goes unheard. Each card replaces the one before.
   * The closing true makes the result a plain value, whatever onJoin returns.
   */
  watchJoinCards = () => this.app.eval('app', 'ravvel.ws.onJoin((card) => { window.joinCard = card }); true')

  /**
   * The access and refresh tokens of the present session and the refresh tokens of former ones.
   * Without a secrets file there are none.
   */
  private async tokens(): Promise<string[]> {
    const file = join(this.dataDir, 'secrets.bin')
    if (!existsSync(file)) return []
    // Decrypted inside the main process, where Electron offers its safe storage. The path is
    // quoted as JSON, so that backslashes in it survive as source code.
    const kept = await this.app.inMain<string>(
      `return electron.safeStorage.decryptString(require('node:fs').readFileSync(${JSON.stringify(file)}))`,
    )
    // The session and the former sessions are JSON strings within the JSON, hence the second
    // parse. When either is absent, its default yields no tokens and the filter drops the
    // undefined ones.
    const { session = '{}', formerSessions = '[]' } = JSON.parse(kept)
    const { accessToken, refreshToken } = JSON.parse(session)
    const former = JSON.parse(formerSessions).map((it: { refreshToken: string }) => it.refreshToken)
    return [accessToken, refreshToken, ...former].filter(Boolean)
  }
}

let service: TestService
let ada: Desk

beforeAll(async () => {
  service = await TestService.start()
  ada = await new Desk(service, 'ada@example.com').open()
})
// Start-up may have failed halfway, so each part may be missing. A failure to quit is swallowed,
// so that the directory still goes and the service still closes.
afterAll(async () => {
  await ada?.close().catch(() => {})
  ada?.remove()
  await service?.close()
})

describe('a person', () => {
  it('signs in with a mailed code, and still is after a restart', async () => {
    // No code has been mailed yet, and the answer is the one for a wrong code.
    expect(await ada.ask('account.emailVerify', ada.email, '000000')).toMatchObject({
      ok: false,
      message: 'That code isn’t right. Check the email and try again.',
    })
    // Compared exactly: the page learns that it worked and is given no token.
    expect(await ada.signIn()).toEqual({ ok: true })
    expect(await ada.account()).toMatchObject({ status: 'signedIn', email: ada.email, devices: 1 })

    await ada.close()
    await ada.open()
    expect(await ada.account()).toMatchObject({ status: 'signedIn', email: ada.email })
  })

  it('renews an expired token for all calls that wait, also when the first answer is lost on its way', async () => {
    // Ready before the token runs out: the synchronisation may be the first to meet it.
    await service.fail({ route: 'POST /v1/auth/refresh', cutAfterBytes: 40 })
    service.pass(16 * MINUTE)
    // This result isn't checked, as the renewal cut off on its way may be the one it waits for.
    // The four calls after it go out at once, and each of them must succeed.
    await ada.ask('me.deletion')
    const calls = ['me.deletion', 'ws.load', 'me.deletion', 'calendar.get'].map((call) => ada.ask(call))
    expect((await Promise.all(calls)).map(({ ok }) => ok)).toEqual([true, true, true, true])
    // A renewal that was repeated after a lost answer must not end the session, which would show
    // as status none with a notice.
    expect(await ada.account()).toMatchObject({ status: 'signedIn', notice: null })
  })

  it('is told when the service can’t be reached, and stays signed in', async () => {
    await ada.cutOff(true)
    expect(await ada.ask('me.deletion')).toEqual({
      ok: false,
      message: 'Couldn’t reach Ravvel. Check your connection and try again.',
    })
    expect(await ada.account()).toMatchObject({ status: 'signedIn', offline: true, notice: null })

    await ada.cutOff(false)
    // The address isn't the account's, so nothing is scheduled. The refusal comes back as an
    // answer, and the account no longer counts as offline.
    expect(await ada.ask('me.scheduleDeletion', 'nobody@example.com')).toEqual({
      ok: false,
      message: 'That doesn’t match. Type your email exactly.',
    })
    expect(await ada.account()).toMatchObject({ status: 'signedIn', offline: false })
  })

  it('keeps their dictations out of the training, also while the service hasn’t heard of it', async () => {
    const choice = () => ada.ask('settings.getTraining')
    expect(await choice()).toEqual({ training: true, pendingOptOut: false, unavailable: false })
    await ada.cutOff(true)
    // The call may fail without a service. What counts is the choice afterwards: it holds on this
    // computer at once and is marked as still to be passed on.
    await ada.ask('settings.set', { training: false }).catch(() => {})
    expect(await choice()).toEqual({ training: false, pendingOptOut: true, unavailable: false })
    await ada.cutOff(false)
    // Setting it again with the service back clears the mark.
    await ada.ask('settings.set', { training: false })
    expect(await choice()).toEqual({ training: false, pendingOptOut: false, unavailable: false })
  })

  it('exports what the service keeps, and goes to the account’s web page', async () => {
    await ada.ask('library.addWord', 'Kilimandscharo', 'private')
    expect(await ada.ask('me.exportAll')).toMatchObject({ ok: true })
    // The export lands here because open names this path in the environment.
    const exported = readFileSync(join(ada.dataDir, 'export.json'), 'utf8')
    for (const theirs of [ada.email, 'Kilimandscharo']) expect(exported).toContain(theirs)
    expect(await ada.ask('me.openWeb', '/account/delete')).toEqual({ ok: true })
  })

  it('is signed out with a notice when their computer was taken off the account', async () => {
    // A second session of the same account, held by the test itself, removes the computer that the
    // application runs on.
    const elsewhere = await service.signIn(ada.email)
    const { deviceList } = await ada.account()
    const { id } = deviceList.find((device) => device.current)!
    await elsewhere.call(`DELETE /v1/devices/${id}`)
    // This call meets the refusal. The account is empty after it and carries a notice, which a
    // sign-out of the person's own choice does not leave.
    expect(await ada.ask('me.deletion')).toMatchObject({ ok: false })
    expect(await ada.account()).toMatchObject({
      status: 'none',
      email: null,
      notice: 'You were signed out. Sign in again.',
    })
  })

  it('signs in with a password that they set by mail', async () => {
    const password = 'correct horse battery'
    const passwordSignIn = (given: string) => ada.ask('account.passwordSignIn', ada.email, given)
    ada.secrets.push(password)
    // An account without a password gives a reason of its own, unlike the plain refusal of a wrong
    // password below.
    expect(await passwordSignIn(password)).toMatchObject({ ok: false, reason: 'password_not_set' })

    const { devCode } = await ada.ask('account.passwordResetStart', ada.email)
    ada.secrets.push(devCode)
    const reset = await ada.ask('account.passwordResetComplete', ada.email, devCode, password)
    expect(reset).toEqual({ ok: true })
    expect(await ada.ask('account.signOut')).toEqual({ ok: true })
    expect(await ada.account()).toMatchObject({ status: 'none', notice: null })

    expect(await passwordSignIn('wrong horse')).toMatchObject({ message: 'Incorrect email or password.' })
    expect(await passwordSignIn(password)).toEqual({ ok: true })
    expect(await ada.ask('me.signOutEverywhere')).toEqual({ ok: true })
  })

  it('signs in with Google, whose answer comes to this computer', async () => {
    // Not awaited here: the call settles when the browser's answer arrives, which browse has yet
    // to fetch. Awaiting it first would never end.
    const signedIn = ada.ask('account.signInWith', 'google')
    const back = await ada.browse('google')
    // The listener on this computer turns away other paths and a forged state. Neither may end the
    // sign-in, which the true answer completes afterwards.
    expect((await fetch(`${new URL(back).origin}//`)).status).toBe(404)
    expect((await fetch(back.replace(/state=[^&]*/, 'state=forged'))).status).toBe(400)
    expect(await (await fetch(back)).text()).toContain('You’re signed in. Return to Ravvel.')
    expect(await signedIn).toEqual({ ok: true })
    expect(await ada.account()).toMatchObject({ status: 'signedIn', email: ada.email })
    await ada.ask('account.signOut')
  })

  it('signs in with Apple, whose answer comes as a link', async () => {
    const signedIn = ada.ask('account.signInWith', 'apple')
    const back = await ada.browse('apple')
    expect(back).toMatch(/^ravvel-dev:/)
    // The forged link comes first and must neither finish nor cancel the sign-in that still waits
    // for the true one.
    await ada.openLink(back.replace(/state=[^&]*/, 'state=forged'))
    await ada.openLink(back)
    expect(await signedIn).toEqual({ ok: true })
    expect(await ada.account()).toMatchObject({ status: 'signedIn', email: ada.email })
  })

  it('stays who they are when a sign-in that was left in the browser is finished later', async () => {
    const left = ada.ask('account.signInWith', 'google')
    const back = await ada.browse('google')
    // Signing in by mail settles the waiting sign-in as cancelled.
    expect(await ada.signIn()).toEqual({ ok: true })
    expect(await left).toEqual({ ok: false, message: 'Sign-in was cancelled.' })
    // The fetch itself fails: nothing listens for the late answer any more, so it can't change who
    // is signed in.
    await expect(fetch(back)).rejects.toThrow()
    expect(await ada.account()).toMatchObject({ status: 'signedIn', email: ada.email })
  })

  it('leaves no token, code or password in anything that a run writes', async () => {
    // Reads everything anew at each call. As latin1 every byte becomes one character, so that
    // plain secrets can be found in binary files too.
    const files = () =>
      readdirSync(ada.dataDir, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => join(entry.parentPath, entry.name))
        .map((file) => [file, readFileSync(file, 'latin1')] as const)
    // With the service out of reach the report stays on disk long enough to be read.
    await ada.cutOff(true)
    await ada.fail()
    // The report goes as soon as the service is back.
    const reports = await until('the report', () => {
      const waiting = files().filter(([file]) => file.includes('pending-reports/'))
      if (waiting.length === 0) throw new Error('there is none')
      return waiting
    })
    await ada.cutOff(false)
    // Closing adds this run's tokens, log and addresses to what is searched, so it must come
    // before the search. The reports were read earlier, as they may be gone by now.
    await ada.close()
    const written = [...reports, ...files()]
    const names = written.map(([file]) => file).join()
    // Shows that the search covers the files that matter; over an empty directory it would find no
    // leak either.
    for (const expected of ['secrets.bin', 'settings.json']) expect(names).toContain(expected)
    const leaks = [...written, ['log and addresses', ada.said.join('\n')] as const].flatMap(([name, text]) =>
      ada.secrets.filter((secret) => text.includes(secret)).map((secret) => `${secret} in ${name}`),
    )
    expect(leaks).toEqual([])
    // Likewise, a search for no secrets would pass without proving anything.
    expect(ada.secrets.length).toBeGreaterThan(6)
    // The tests with two people go on with this desk, still signed in.
    await ada.open()
  })
})

describe('two people', () => {
  let ben: Desk

  beforeAll(async () => {
    ben = await new Desk(service, 'ben@example.com').open()
    await ben.signIn()
  })
  afterAll(async () => {
    await ben?.close()
    ben?.remove()
  })

  it('work in a team that one of them makes and the other joins by a link', async () => {
    expect(await ada.ask('workspace.create', ' North Studio ')).toMatchObject({ ok: true })
    expect((await ada.account()).workspace).toMatchObject({ name: 'North Studio', role: 'owner' })
    // Cleo has no desk: her invitation is there to be cancelled and then tried by Ben.
    expect(await ada.act({ op: 'invite', emails: [ben.email, 'cleo@example.com'] })).toMatchObject({
      sent: 2,
    })

    const { invited } = await ada.workspace()
    const [toBen, toCleo] = [ben.email, 'cleo@example.com'].map(
      (it) => invited.find(({ email }) => email === it)!,
    )
    expect(await ada.act({ op: 'copyLink', invitationId: toBen!.id })).toMatchObject({ url: toBen!.url })
    expect(await ada.act({ op: 'cancelInvite', invitationId: toCleo!.id })).toEqual({ ok: true })

    await ben.watchJoinCards()
    await ben.openLink(`ravvel://join/${toCleo!.token}`)
    expect(await ben.joinCard()).toMatchObject({ kind: 'ended', workspaceName: 'North Studio' })
    await ben.openLink(`ravvel://join/${toBen!.token}`)
    // The card of the cancelled invitation is still in the window until the new one replaces it,
    // so a single look could see the old one.
    await until('the card of the invitation', async () => {
      expect(await ben.joinCard()).toMatchObject({ kind: 'invite', signedIn: true })
    })
    // Ben is refused because the invitation was sent to Cleo's address; holding its token isn't
    // enough.
    expect(await ben.ask('ws.accept', toCleo!.token)).toMatchObject({
      message: 'This invitation was sent to another email address.',
    })
    expect(await ben.ask('ws.accept', toBen!.token)).toMatchObject({ ok: true, status: 'joined' })
    expect((await ben.account()).workspace).toMatchObject({
      name: 'North Studio',
      role: 'member',
      memberCount: 2,
    })
  })

  it('change roles, hand the workspace over, delete it and keep it', async () => {
    const personId = (await ben.account()).personId!
    // A member may not rename. The same call passes as soon as the role is admin.
    expect(await ben.act({ op: 'rename', name: 'South Studio' })).toMatchObject({
      message: 'Only an owner or an admin can do that.',
    })
    expect(await ada.act({ op: 'role', personId, role: 'admin' })).toEqual({ ok: true })
    expect(await ben.act({ op: 'rename', name: 'South Studio' })).toEqual({ ok: true })
    // The name typed is the right one after the renaming, so the refusal is about ownership and
    // not about the confirmation.
    expect(await ada.act({ op: 'leave', confirm: 'South Studio' })).toMatchObject({
      message: 'The owner can’t leave. Transfer ownership first.',
    })
    // A refused leave brings the person back.
    expect((await ada.account()).activeWorkspaceId).toBe((await ben.account()).activeWorkspaceId)

    // The former name no longer confirms anything, while the present one does in small letters
    // too.
    expect(await ada.act({ op: 'deleteSchedule', confirm: 'North Studio' })).toMatchObject({
      message: 'That doesn’t match. Type it exactly as shown.',
    })
    expect(await ada.act({ op: 'deleteSchedule', confirm: 'south studio' })).toEqual({ ok: true })
    expect((await ada.account()).workspace?.deleteAt).toBeGreaterThan(service.now())
    expect(await ada.act({ op: 'deleteCancel' })).toEqual({ ok: true })
    expect((await ada.account()).workspace?.deleteAt).toBeNull()

    // Once Ben is the owner, the leave that was refused above goes through, and Ada lands in her
    // own workspace.
    expect(await ada.act({ op: 'transfer', personId })).toEqual({ ok: true })
    expect(await ada.act({ op: 'leave', confirm: 'South Studio' })).toEqual({ ok: true })
    const { activeWorkspaceId, ownWorkspaceId } = await ada.account()
    expect(activeWorkspaceId).toBe(ownWorkspaceId)
  })

  it('open a workspace to their domain, which joins it without an invitation', async () => {
    expect(await ben.act({ op: 'joinRule', rule: 'auto' })).toEqual({ ok: true })
    expect((await ben.workspace()).workspace).toMatchObject({ joinRule: 'auto', domain: 'example.com' })

    // Ada makes another workspace first, so that joining has to switch her from it to South
    // Studio.
    await ada.ask('workspace.create', 'Elsewhere')
    const [found] = (await ada.account()).domainWorkspaces
    expect(found).toMatchObject({ name: 'South Studio', joinRule: 'auto' })
    expect(await ada.ask('ws.joinDomain', found!.id)).toMatchObject({ ok: true, status: 'joined' })
    expect((await ada.account()).workspace?.name).toBe('South Studio')
    expect((await ben.workspace()).members).toHaveLength(2)
  })

  it('delete an account once nobody loses a workspace by it, keep it, and see it go after two days', async () => {
    const deletion = () => ben.ask('me.deletion')
    const schedule = (typed: string) => ben.ask('me.scheduleDeletion', typed)
    expect(await deletion()).toMatchObject({
      deleteAt: null,
      blockers: [{ name: 'South Studio', members: 2 }],
    })
    // The email is right this time. The refusal comes from the workspace, which Ben owns and Ada
    // is in.
    expect(await schedule(ben.email)).toEqual({
      ok: false,
      message: 'Transfer ownership of your workspaces with other people first, or delete them.',
    })
    const { personId } = await ada.account()
    expect(await ben.act({ op: 'transfer', personId: personId! })).toEqual({ ok: true })

    // Capitals and a leading space don't matter in the confirmation. The exact time can be
    // expected because the service's clock stands still between calls.
    expect(await schedule(` ${ben.email.toUpperCase()}`)).toEqual({
      ok: true,
      deleteAt: service.now() + 2 * DAY,
    })
    expect(await deletion()).toMatchObject({ deleteAt: service.now() + 2 * DAY })
    expect(await ben.ask('me.keepAccount')).toEqual({ ok: true })
    expect(await deletion()).toMatchObject({ deleteAt: null })

    const stores = () => JSON.parse(readFileSync(join(ben.dataDir, 'stores.json'), 'utf8'))
    // Finds the file through the person's id, so Ben must be signed in when it is called. The path
    // has to be taken before the account goes.
    const database = async () => {
      const { personId: bens } = await ben.account()
      const file = join(ben.dataDir, stores().people[bens!])
      expect(existsSync(file)).toBe(true)
      return file
    }
    // Waits for both traces to vanish, the entry in stores.json and the file. The empty record
    // holds because Ben is the only person in this directory.
    const isGone = (file: string) =>
      until('their database to go', () => expect([stores().people, existsSync(file)]).toEqual([{}, false]))
    const stayed = await database()
    await schedule(ben.email)
    // Moves the clock to the very moment of deletion, which is late enough.
    service.pass(2 * DAY)
    // The message is that of any lost session; that the account was deleted shows in the view
    // below.
    expect(await deletion()).toEqual({ ok: false, message: 'You were signed out. Sign in again.' })
    expect(await ben.account()).toMatchObject({ status: 'none', email: null, deleted: true })
    await isGone(stayed)
    expect((await ada.workspace()).members).toHaveLength(1)

    // Many sign out before the two days are over.
    await ben.signIn()
    // Signing in again has made a new database, whose path is noted while the person is still
    // known.
    const left = await database()
    await schedule(ben.email)
    await ben.ask('account.signOut')
    service.pass(2 * DAY)
    // Nobody is signed in when the time is up, so no call of Ben's can bring the news. The restart
    // has to be enough for the database to go.
    await ben.close()
    await ben.open()
    await isGone(left)
  })
})
