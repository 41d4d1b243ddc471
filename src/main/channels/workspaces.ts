import { t } from '../../shared/i18n'
import type { JoinCard } from '../../shared/records/workspace'
import type { AccountManager } from '../account/manager'
import type { Answers } from '../channels'
import type { Workspaces } from '../wiring/account'
import type { Sync } from '../wiring/sync'

export interface WorkspaceChannelDeps {
  account(): AccountManager
  workspaces(): Workspaces | null
  sync: Sync
  /** History and the library belong to the workspace: windows read them again. */
  dataChanged(): void
  openJoinLink(link: string): Promise<JoinCard | null>
}

const OPERATIONS = [
  'startTeam',
  'rename',
  'joinRule',
  'role',
  'remove',
  'leave',
  'transfer',
  'deleteSchedule',
  'deleteCancel',
  'invite',
  'resend',
  'cancelInvite',
  'copyLink',
]
/** These change what the person may see. */
const MOVING = ['leave', 'transfer', 'role']

const refused = (message: string) => ({ ok: false as const, message })

export function workspaceAnswers(deps: WorkspaceChannelDeps) {
  const { account, workspaces, sync, dataChanged, openJoinLink } = deps

  async function syncNow(): Promise<void> {
    await sync.syncNow().catch(() => false)
    dataChanged()
  }

  /** Answers what was asked, after the data of the new workspace has come. */
  async function moving<T extends { ok: boolean }>(move: Promise<T>): Promise<T> {
    const answer = await move
    if (answer.ok) await syncNow()
    return answer
  }

  async function startTeam(name: unknown) {
    const made = await moving(account().createWorkspace(String(name), true))
    return made.ok ? { ok: true as const } : refused(made.message ?? '')
  }

  return {
    workspacePick(_asker, id) {
      if (!account().pickWorkspace(String(id))) return
      dataChanged()
      void sync.syncNow()
    },
    workspaceCreate: (_asker, name) => moving(account().createWorkspace(String(name))),
    workspaceJoin: (_asker, token) => moving(account().acceptInvitation(String(token))),
    workspaceInvite: (_asker, id, emails) =>
      account().invite(String(id), Array.isArray(emails) ? emails.map(String) : []),
    workspaceUpdate: (_asker, id, changes) => account().updateWorkspace(String(id), changes),

    wsLoad() {
      const id = account().activeWorkspaceId()
      return workspaces() && id ? workspaces()!.load(id) : refused(t('main.workspace.signInRequired'))
    },
    async wsAct(_asker, op) {
      const id = account().activeWorkspaceId()
      const client = workspaces()
      if (!client || !id) return refused(t('main.workspace.signInRequired'))
      if (!OPERATIONS.includes(op?.op)) return refused(t('main.actionNotAllowed'))
      if (op.op === 'startTeam') return startTeam(op.name)
      const answer = client.act(id, op)
      return MOVING.includes(op.op) ? moving(answer) : answer
    },
    wsOpenLink: (_asker, link) => openJoinLink(String(link)),
    wsRequestNew: (_asker, token) =>
      workspaces()?.requestNew(String(token)) ?? refused(t('main.startingTryAgain')),
    async wsAccept(_asker, token) {
      const answer = await workspaces()?.accept(String(token))
      if (!answer) return refused(t('main.workspace.signInToJoin'))
      if (!answer.ok) return answer
      if (answer.workspaceId) account().pickWorkspace(answer.workspaceId)
      await syncNow()
      return answer
    },
    async wsJoinDomain(_asker, id) {
      const answer = await workspaces()?.joinDomain(String(id))
      if (!answer) return refused(t('main.workspace.signInToJoin'))
      if (!answer.ok || answer.status !== 'joined') return answer
      account().pickWorkspace(String(id))
      await syncNow()
      return answer
    },
    wsRemoveDevice: (_asker, id) =>
      workspaces()?.removeDevice(String(id)) ?? refused(t('main.auth.signInFirst')),
  } satisfies Answers
}
