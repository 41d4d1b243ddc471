/*
 * Keeps what the service says of the signed-in person and turns account actions into service
 * calls. Tokens and the session itself are left to `SessionKeeper`, and signing in to two helpers
 * whose functions are offered here as the manager's own. Most changes run through `change`, which
 * makes the call, reads `/v1/me` again and turns a failure into a sentence. `me` is null until a
 * first read succeeds, so code that uses it must tell "not known" from "not a member". `epoch` and
 * `reads` are noted before a request and compared after it, so that a late answer can't overwrite
 * newer state.
 */
import { PhotoChanged, SendDownloadLinkResponse, type Session } from '@ravvel/contract/account'
import { RawBody } from '@ravvel/contract/errors'
import {
  Me,
  type Member,
  Members,
  type UpdateWorkspace,
  Workspace,
  WorkspaceSummary,
} from '@ravvel/contract/workspaces'
import type { AccountView, PhotoAnswer, PhotoTarget } from '../../shared/records/account'
import type { Refusal, Result } from '../../shared/records/result'
import type { JoinAnswer } from '../../shared/records/workspace'
import { messageOf } from '../message-of'
import { BrowserSignIn } from './browser-sign-in'
import { recordIn, servicePath } from './call'
import { acceptInvitation, invitePeople } from './invitations'
import { refusal, sentenceFor } from './sentences'
import { SessionKeeper } from './session-keeper'
import { SignIn } from './sign-in'
import { accountView, photoOf } from './view'

/** The person's account: who they are, how they sign in, and in which workspace they work. */
export class AccountManager extends SessionKeeper {
  /** What the service last said of the signed-in person. */
  private me: Me | null = null
  /**
   * The read that was started last; `refreshMe` waits until this one is done.
   */
  private newestRead = Promise.resolve()
  /**
   * The number of the newest read. An older one sees that it differs from its own and stores
   * nothing.
   */
  private reads = 0
  private syncFailing = false
  private syncFairUseNotice: string | null = null

  /**
   * Fields are set from top to bottom once the base constructor is done: this one needs `deps`,
   * `byBrowser` needs this one, and the functions below need both.
   */
  private readonly byAddress = new SignIn({
    ...this.deps,
    deviceCredential: () => this.device.credential(),
    // Reaches the override below, so a finished sign-in also cancels one that is still open in the
    // browser.
    signedIn: (session) => this.signedIn(session),
  })
  private readonly byBrowser = new BrowserSignIn(this.byAddress, {
    ...this.deps,
    onStates: () => this.emit(),
  })

  /**
   * Taken off their objects, these run with the manager as `this`, so they have to be bound where
   * they are defined.
   */
  readonly emailStart = this.byAddress.emailStart
  readonly emailVerify = this.byAddress.emailVerify
  readonly passwordSignIn = this.byAddress.passwordSignIn
  readonly passwordResetStart = this.byAddress.passwordResetStart
  readonly passwordResetComplete = this.byAddress.passwordResetComplete
  readonly checkProviders = this.byBrowser.checkProviders
  readonly signInWith = this.byBrowser.signInWith
  readonly cancelSignIn = this.byBrowser.cancelSignIn
  readonly leaveSignIn = this.byBrowser.leaveSignIn
  readonly deliverCallback = this.byBrowser.deliverCallback

  /**
   * A registered device counts only while there is no session. The person comes from the stored
   * session, so they can be shown before `me` has been read.
   */
  view(): AccountView {
    return accountView({
      status: this.session ? 'signedIn' : this.device.isRegistered ? 'device' : 'none',
      offline: this.offline,
      notice: this.notice,
      deleted: this.deleted,
      person: this.session?.person ?? null,
      me: this.me,
      activeWorkspaceId: this.activeWorkspaceId(),
      ownWorkspaceId: this.ownWorkspaceId(),
      providers: this.byBrowser.states,
      syncFailing: this.syncFailing,
      syncFairUseNotice: this.syncFairUseNotice,
    })
  }

  /** Reads the account again. It completes with the newest read, so that whoever waits sees what they changed. */
  async refreshMe(): Promise<void> {
    if (!this.session) return
    this.newestRead = this.readMe(this.session.person.id)
    let read: Promise<void>
    do {
      // If read B starts while A is awaited, `newestRead` is B when A ends, and the loop waits
      // again. A failed read is logged and not thrown, so the end of the wait doesn't promise a
      // fresh `me`.
      read = this.newestRead
      await read
    } while (read !== this.newestRead)
  }

  setSyncFailing(on: boolean): void {
    // Listeners hear only of a change, however often the same state is reported.
    if (on === this.syncFailing) return
    this.syncFailing = on
    this.emit()
  }

  setSyncFairUseNotice(notice: string | null): void {
    if (notice === this.syncFairUseNotice) return
    this.syncFairUseNotice = notice
    this.emit()
  }

  /** Mails the person a link to the application for their other devices. */
  async sendDownloadLink(
    target: 'mobile' | 'desktop',
  ): Promise<SendDownloadLinkResponse | { ok: false; error: string }> {
    try {
      const answer = await this.authed('POST', '/v1/account/send-download-link', { target })
      return recordIn(SendDownloadLinkResponse, answer)
    } catch (error) {
      return { ok: false, error: sentenceFor(error) }
    }
  }

  setPhoto(target: PhotoTarget, bytes: Uint8Array, type: string): Promise<PhotoAnswer> {
    return this.changePhoto('PUT', target, new RawBody(bytes, type))
  }

  removePhoto(target: PhotoTarget): Promise<PhotoAnswer> {
    return this.changePhoto('DELETE', target)
  }

  /** Null is the person's own workspace; one that isn't theirs is refused. */
  pickWorkspace(id: string | null): boolean {
    const own = this.ownWorkspaceId()
    if (!own) return false
    // The own workspace is stored as null whether it was given by id or as null, so there is one
    // form for it. Any other must be in the list, which rules them all out until `me` is read.
    const isOwn = id === null || id === own
    if (!isOwn && !this.belongsTo(id)) return false
    this.deps.setWorkspaceId(isOwn ? null : id)
    this.emit()
    return true
  }

  /** Where work from a workspace belongs: in the person's own one, once the service has told that they left it. */
  placeFor(workspaceId: string): string {
    // With `me` unread the work stays where it is. Once the list has come without the workspace,
    // the own one takes its place.
    const hasLeft = this.me !== null && !this.belongsTo(workspaceId)
    return (hasLeft && this.ownWorkspaceId()) || workspaceId
  }

  /** `claimDomain`: colleagues at the person's work address may ask to join from the start. */
  createWorkspace(name: string, claimDomain = false): Promise<Result<{ id: string }>> {
    return this.change(async () => {
      // A false `claimDomain` spreads to nothing, so the field is left out instead of being sent
      // as false.
      const body = { name: name.trim(), ...(claimDomain && { claimDomain }) }
      const workspace = recordIn(WorkspaceSummary, await this.authed('POST', '/v1/workspaces', body))
      await this.enter(workspace)
      return { id: workspace.id }
    })
  }

  invite(id: string, emails: string[]): Promise<Result> {
    return this.change(async () => {
      // `authed` is handed over as a bare function and would lose its `this` without the binding.
      await invitePeople(this.authed.bind(this), id, emails)
      await this.refreshMe()
    })
  }

  updateWorkspace(id: string, changes: UpdateWorkspace): Promise<Result<{ workspace: Workspace }>> {
    return this.change(async () => {
      const answer = await this.authed('PATCH', servicePath`/v1/workspaces/${id}`, changes)
      const workspace = recordIn(Workspace, answer)
      await this.refreshMe()
      return { workspace }
    })
  }

  acceptInvitation(token: string): Promise<JoinAnswer> {
    return this.change(async () => {
      const accepted = await acceptInvitation(this.authed.bind(this), token)
      // A request to join brings no workspace to enter, so there the account is just read again.
      if (accepted.status === 'joined') await this.enter(accepted.workspace)
      else await this.refreshMe()
      return { status: accepted.status }
    })
  }

  /**
   * Unlike the changes above, a failure here reaches the caller as a rejection.
   */
  async members(id: string): Promise<Member[]> {
    return recordIn(Members, await this.authed('GET', servicePath`/v1/workspaces/${id}/members`)).members
  }

  override dispose(): void {
    this.cancelSignIn()
    super.dispose()
  }

  protected override signedIn(session: Session): Promise<void> {
    this.cancelSignIn()
    return super.signedIn(session)
  }

  /**
   * Without this, the next person to sign in would be shown the workspaces of the one before until
   * their own were read.
   */
  protected override forgetPerson(): void {
    this.me = null
  }

  private async readMe(personId: string): Promise<void> {
    const { epoch } = this
    const read = ++this.reads
    try {
      const me = recordIn(Me, await this.authed('GET', '/v1/me'))
      // Drops an answer that was overtaken by a newer read, by a new `epoch`, or that speaks of
      // somebody else. Nothing is emitted, as nothing has changed.
      if (this.epoch !== epoch || this.reads !== read || me.person.id !== personId) return
      this.me = me
      const picked = this.deps.workspaceId()
      // Someone removed from the picked workspace falls back to their own, which null stands for.
      if (picked && !this.belongsTo(picked)) this.deps.setWorkspaceId(null)
    } catch (error) {
      this.deps.log(`reading the account failed: ${messageOf(error)}`)
    }
    // Reached after a failure too; `me` then still holds the last good answer.
    this.emit()
  }

  private belongsTo(id: string): boolean {
    // An unread `me` also gives false, so a caller for whom that matters must check for null
    // itself, as `placeFor` does.
    return this.me?.workspaces.some((workspace) => workspace.id === id) ?? false
  }

  /** Goes on in a workspace that is new to the person; the answer tells of it, should the list not come. */
  private async enter(workspace: WorkspaceSummary): Promise<void> {
    await this.refreshMe()
    // `pickWorkspace` refuses an id that isn't in the list, so after a failed read the workspace
    // is added by hand first.
    if (!this.belongsTo(workspace.id)) this.me?.workspaces.push(workspace)
    this.pickWorkspace(workspace.id)
  }

  /** Makes a change at the service; a refusal becomes a sentence. */
  private async change<T>(
    make: () => Promise<T>,
  ): Promise<({ ok: true } & T) | (Refusal & { reason?: string })> {
    try {
      // The fields of the result join `ok`: `{ id }` becomes `{ ok: true, id }`, and a change
      // without a result gives `ok` alone. The `await` has to stay inside the `try`, or a
      // rejection would slip past the `catch`.
      return { ok: true, ...(await make()) }
    } catch (error) {
      return refusal(error)
    }
  }

  private async changePhoto(
    method: 'PUT' | 'DELETE',
    target: PhotoTarget,
    body?: RawBody,
  ): Promise<PhotoAnswer> {
    const { epoch } = this
    const path = target.kind === 'me' ? '/v1/me/photo' : servicePath`/v1/workspaces/${target.id}/photo`
    try {
      const changed = recordIn(PhotoChanged, await this.authed(method, path, body))
      // If `epoch` has moved on meanwhile, the caller still hears of the success, but what is held
      // here now stays untouched.
      if (this.epoch === epoch) this.showPhoto(target, changed)
      return { ok: true, ...photoOf(changed) }
    } catch (error) {
      this.deps.log(`photo ${method} refused: ${messageOf(error)}`)
      return { ok: false, message: sentenceFor(error) }
    }
  }

  /** Everywhere at once, and after a restart too. */
  private showPhoto(target: PhotoTarget, { photoUrl = null, photo = null }: PhotoChanged): void {
    const isPerson = target.kind === 'me'
    const owner = isPerson ? this.me?.person : this.me?.workspaces.find(({ id }) => id === target.id)
    // Missing values become null, so a removal clears the old photo instead of leaving it.
    if (owner) Object.assign(owner, { photoUrl, photo })
    if (isPerson && this.session) {
      // The session has its own copy of the person, which is what the view shows before `me` is
      // read.
      this.store({ ...this.session, person: { ...this.session.person, photoUrl, photo } })
    }
    this.emit()
    // Not awaited: the photo is already shown, and the read only brings the rest up to date.
    void this.refreshMe()
  }
}
