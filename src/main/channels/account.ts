import { t } from '../../shared/i18n'
import type { AccountView } from '../../shared/records/account'
import type { Answers, Listeners } from '../channels'

export interface AccountChannelDeps {
  view(): AccountView
}

const refused = () => ({ ok: false as const, message: t('main.startingTryAgain') })

export const accountAnswers = ({ view }: AccountChannelDeps) =>
  ({
    accountGet: view,
    accountEmailStart: refused,
    accountEmailVerify: refused,
    accountPasswordSignIn: refused,
    accountPasswordResetStart: refused,
    accountPasswordResetComplete: refused,
    accountSignInWith: refused,
    accountCheckProviders: () => null,
    accountSignOut: () => ({ ok: true }),
    accountSendDownloadLink: () => ({ ok: false, error: t('main.startingTryAgain') }),

    photoSet: refused,
    photoRemove: refused,

    meDeletion: refused,
    meSchedule: refused,
    meKeep: refused,
    meExport: refused,
    meSignOutAll: refused,
    meWeb: refused,
  }) satisfies Answers

export const accountListeners = {
  accountCancelSignIn() {},
  accountDismiss() {},
} satisfies Listeners
