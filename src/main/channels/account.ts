/*
 * Answers the pages' requests about the account: signing in and out, the photo, scheduled
 * deletion, the data export and the handoff to the web. Values from a page are converted or
 * checked before they reach the account manager, which `account()` looks up on each request
 * because it may not exist yet. Requests made to the service directly run inside `meCall`. Signing
 * out and exporting involve the sync first, so that recent local changes aren't left behind.
 */
import { AccountDeletion, ExportMailed, WebHandoff } from '@ravvel/contract/web'
import { Deletion } from '@ravvel/contract/workspaces'
import * as z from 'zod'
import { t } from '../../shared/i18n'
import type { AccountView, PhotoTarget } from '../../shared/records/account'
import { recordIn } from '../account/call'
import type { AccountManager } from '../account/manager'
import { replaceFile } from '../files'
import type { Outside } from '../launch/outside'
import type { SyncManager } from '../store/sync'
import type { Answers, Listeners } from './answer'
import { meCall } from './service-call'

export interface AccountChannelDeps {
  /** Fails while there is no account yet. */
  account(): AccountManager
  accountView(): AccountView
  sync: SyncManager
  outside: Outside
  /** Null when the person changed their mind. */
  chooseExportFile(title: string, name: string): Promise<string | null>
}

/**
 * Length and alphabet are checked, not where the hyphens stand; this keeps slashes, dots and
 * spaces out of an id.
 */
const UUID = /^[0-9a-f-]{36}$/i
const refused = (message: string) => ({ ok: false as const, message })

/**
 * Builds the target anew from the page's value, so extra fields don't travel along. A missing
 * value, an unknown kind or a malformed id gives null, which both photo handlers turn into a
 * refusal.
 */
function photoTarget(value: unknown): PhotoTarget | null {
  const { kind, id } = (value ?? {}) as { kind?: unknown; id?: unknown }
  if (kind === 'me') return { kind }
  return kind === 'workspace' && typeof id === 'string' && UUID.test(id) ? { kind, id } : null
}

/**
 * Falls back to JPEG for whatever doesn't look like an image type: `image/png` stays, `text/html`
 * becomes `image/jpeg`.
 */
const imageType = (value: unknown): string =>
  typeof value === 'string' && /^image\/[a-z\d.+-]+$/i.test(value) ? value : 'image/jpeg'

/** Everything that the service keeps of the person, in whatever shape. */
const ExportedData = z.looseObject({})

const WEB_PAGES = ['/account', '/account/delete']

export function accountAnswers(deps: AccountChannelDeps) {
  const { account, accountView, sync, outside, chooseExportFile } = deps

  /** What waits is sent first, while the person may still send it. */
  const signOut = async () => {
    // This has to finish before the sign-out; if it rejects, the account's `signOut` isn't called.
    await sync.stop(true)
    return account().signOut()
  }

  return {
    accountGet: accountView,
    accountEmailStart: (_asker, email) => account().emailStart(String(email)),
    accountEmailVerify: (_asker, email, code) => account().emailVerify(String(email), String(code)),
    accountPasswordSignIn: (_asker, email, password) =>
      account().passwordSignIn(String(email), String(password)),
    accountPasswordResetStart: (_asker, email) => account().passwordResetStart(String(email)),
    accountPasswordResetComplete: (_asker, email, code, password) =>
      account().passwordResetComplete(String(email), String(code), String(password)),
    // Any value but 'apple' means Google, so an unknown provider can't reach the manager.
    accountSignInWith: (_asker, provider) => account().signInWith(provider === 'apple' ? 'apple' : 'google'),
    accountCheckProviders: () => account().checkProviders(),
    accountSignOut: signOut,
    accountSendDownloadLink: (_asker, target) =>
      account().sendDownloadLink(target === 'desktop' ? 'desktop' : 'mobile'),

    photoSet(_asker, wanted, bytes, type) {
      const target = photoTarget(wanted)
      if (!target) return refused(t('main.actionNotAllowed'))
      // An empty array counts as unreadable, just like a value that isn't bytes.
      const isPicture = bytes instanceof Uint8Array && bytes.length > 0
      return isPicture
        ? account().setPhoto(target, bytes, imageType(type))
        : refused(t('main.photo.readFailed'))
    },
    photoRemove(_asker, wanted) {
      const target = photoTarget(wanted)
      return target ? account().removePhoto(target) : refused(t('main.actionNotAllowed'))
    },

    meDeletion: () =>
      meCall(async () => {
        const answer = await account().authed('GET', '/v1/me/deletion')
        const { deleteAt, blockers } = recordIn(AccountDeletion, answer)
        return { ok: true as const, deleteAt, blockers }
      }),
    meSchedule: (_asker, confirm) =>
      meCall(async () => {
        const answer = await account().authed('POST', '/v1/me/deletion', { confirm: String(confirm) })
        // It is scheduled, also when the answer was cut off before the time.
        return { ok: true as const, deleteAt: Deletion.safeParse(answer).data?.deleteAt ?? null }
      }),
    meKeep: () =>
      meCall(async () => {
        await account().authed('DELETE', '/v1/me/deletion')
        return { ok: true as const }
      }),
    meExport: () =>
      meCall(async () => {
        // What was written here a moment ago belongs to it, too.
        await sync.syncNow()
        const data = recordIn(ExportedData, await account().authed('GET', '/v1/me/export'))
        // The service may mail the export instead of handing it over; then there is nothing to
        // save and no dialog opens.
        if (ExportMailed.safeParse(data).success) {
          return { ok: true as const, message: t('main.account.exportEmailed') }
        }
        const name = `Ravvel data ${new Date().toISOString().slice(0, 10)}.json`
        const file = await chooseExportFile(t('main.account.exportTitle'), name)
        // A closed dialog is a refusal with `cancelled` set, which tells it apart from a failure.
        if (!file) return { ...refused(t('main.export.cancelled')), cancelled: true as const }
        replaceFile(file, JSON.stringify(data, null, 2))
        return { ok: true as const, message: t('main.account.exportDone') }
      }),
    meSignOutAll: () =>
      meCall(async () => {
        // The sync goes on, should the service refuse.
        await sync.syncNow().catch(() => false)
        // A failed sync doesn't hold this back, as its rejection was turned into false above; a
        // refusal here does reach `meCall`.
        await account().signOutEverywhere()
        return { ok: true as const }
      }),
    meWeb: (_asker, wanted) =>
      meCall(async () => {
        // A page outside the list is replaced by the account page rather than refused.
        const next = WEB_PAGES.includes(wanted) ? wanted : '/account'
        const answer = await account().authed('POST', '/v1/web/handoff', { next })
        await outside.openFromService(recordIn(WebHandoff, answer).url)
        return { ok: true as const }
      }),
  } satisfies Answers
}

/**
 * No page waits for these, so a failing `account()` ends up in the log that `listen` writes.
 */
export const accountListeners = ({ account }: Pick<AccountChannelDeps, 'account'>) =>
  ({
    accountCancelSignIn: () => account().cancelSignIn(),
    accountDismiss: () => account().dismissNotice(),
  }) satisfies Listeners
