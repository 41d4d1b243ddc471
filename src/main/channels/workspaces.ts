/*
 * Carries out what pages ask about workspaces, through the account manager or the workspace
 * client. Whatever changes which workspace is active, or what may be seen in it, also syncs and
 * then tells the windows to read their data again. Arguments from a page are turned into strings
 * or checked here, since their types don't hold at run time.
 */
import { t } from '../../shared/i18n'
import type { JoinAnswer, JoinCard, WorkspaceOp, WorkspaceOpAnswer } from '../../shared/records/workspace'
import type { AccountManager } from '../account/manager'
import type { WorkspaceClient } from '../account/workspace-client'
import type { SyncManager } from '../store/sync'
import type { Answers } from './answer'

export interface WorkspaceChannelDeps {
  account(): AccountManager
  workspaces: WorkspaceClient
  sync: SyncManager
  /** History and the library belong to the workspace: windows read them again. */
  dataChanged(): void
  openJoinLink(link: string): Promise<JoinCard | null>
}

/**
 * The union type is gone at run time, so this list decides what `wsAct` passes on. A new operation
 * must be added here too, or it is refused.
 */
const OPERATIONS: Array<WorkspaceOp['op']> = [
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
    // A failed sync is swallowed: the change itself has gone through, so the windows must read
    // again even when offline.
    await sync.syncNow().catch(() => false)
    dataChanged()
  }

  /** Answers what was asked, after the data of the new workspace has come. */
  async function moving<T extends { ok: boolean }>(move: Promise<T>): Promise<T> {
    const answer = await move
    if (answer.ok) await syncNow()
    return answer
  }

  async function startTeam(name: unknown): Promise<WorkspaceOpAnswer> {
    const made = await moving(account().createWorkspace(String(name), true))
    return made.ok ? { ok: true } : made
  }

  /** Who has joined goes on in that workspace; who only asked stays where they are. */
  async function join(move: Promise<JoinAnswer>, id?: string): Promise<JoinAnswer> {
    const answer = await move
    // A refusal or a mere request ends here, without touching the active workspace.
    if (!answer.ok || answer.status !== 'joined') return answer
    // The workspace named in the answer comes first. With a token there is no `id` to fall back
    // on; joining by domain has one.
    account().pickWorkspace(answer.workspaceId ?? id ?? null)
    await syncNow()
    return answer
  }

  return {
    workspacePick(_asker, id) {
      // Windows turn to the new workspace at once with what is stored, and the sync follows
      // without holding up the answer.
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
      return id ? workspaces.load(id) : refused(t('main.workspace.signInRequired'))
    },
    async wsAct(_asker, operation) {
      const id = account().activeWorkspaceId()
      if (!id) return refused(t('main.workspace.signInRequired'))
      // An `operation` of null gives undefined here, which isn't in the list, so the lines below
      // can read it freely.
      if (!OPERATIONS.includes(operation?.op)) return refused(t('main.actionNotAllowed'))
      if (operation.op === 'startTeam') return startTeam(operation.name)
      const answer = workspaces.act(id, operation)
      return MOVING.includes(operation.op) ? moving(answer) : answer
    },
    wsOpenLink: (_asker, link) => openJoinLink(String(link)),
    wsRequestNew: (_asker, token) => workspaces.requestNew(String(token)),
    wsAccept: (_asker, token) => join(workspaces.accept(String(token))),
    wsJoinDomain: (_asker, id) => join(workspaces.joinDomain(String(id)), String(id)),
    wsRemoveDevice: (_asker, id) => workspaces.removeDevice(String(id)),
  } satisfies Answers
}
