import { t } from '../../shared/i18n'
import type { Answers } from '../channels'

const refused = () => ({ ok: false as const, message: t('main.workspace.signInRequired') })

export const workspaceAnswers = () =>
  ({
    workspacePick() {},
    workspaceCreate: refused,
    workspaceInvite: refused,
    workspaceJoin: refused,
    workspaceUpdate: refused,
    wsLoad: refused,
    wsAct: refused,
    wsOpenLink: () => null,
    wsRequestNew: refused,
    wsAccept: refused,
    wsJoinDomain: refused,
    wsRemoveDevice: refused,
  }) satisfies Answers
