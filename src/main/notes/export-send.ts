import { docToText, markdownToDoc } from '@ravvel/markdown'
import { t } from '../../shared/i18n'
import { titleOf } from '../../shared/notes/titles'
import { enhancedMarkdown, shareUrlOf } from '../../shared/notes/writeup'
import type { Autosent, LocalNote } from '../../shared/records/notes'
import type { Result } from '../../shared/records/result'
import { messageOf } from '../message-of'
import { type NotesApi, requestSentence } from './api'
import type { NoteSharing } from './sharing'

export interface SendDeps {
  note(id: string): LocalNote | null
  api: Pick<NotesApi, 'autosend' | 'folderSend' | 'get'>
  sharing: Pick<NoteSharing, 'getShare'>
  serviceUrl(): string
  syncNow(): Promise<unknown>
  copy(text: string): Promise<void>
  open(address: string): Promise<void>
  autosent(sent: Autosent): void
  unposted: Map<string, Autosent>
  log(line: string): void
}

/** An issue's description travels in an address, which has a limit. */
const DESCRIPTION_LENGTH = 6000

/** Posts a finished note where its folder's notes go. The service posts each of them once. */
export async function autosendNote(deps: SendDeps, id: string): Promise<void> {
  const { api, autosent, unposted, log } = deps
  const note = deps.note(id)
  if (note?.status !== 'done' || !note.folderId) return
  const { workspaceId, folderId } = note
  // The service must know the note and its folder first.
  await deps.syncNow().catch(() => {})
  try {
    const { status, provider, targetName = '', url = null } = await api.autosend(id, workspaceId)
    unposted.delete(id)
    if (status === 'sent' && provider) autosent({ id, provider, targetName, url, error: null })
  } catch (error) {
    log(`posting note ${id}: ${messageOf(error)}`)
    const { send } = await api.folderSend(workspaceId, folderId).catch(() => ({ send: null }))
    if (!send) return
    const { provider, targetName } = send
    const failure = { id, provider, targetName, url: null, error: requestSentence(error) }
    unposted.delete(id)
    unposted.set(id, failure)
    autosent(failure)
  }
}

/** Puts a note on its way to another program, where the person finishes it. */
export async function sendNote(
  deps: SendDeps,
  id: string,
  to: 'slack' | 'linear' | 'link',
): Promise<Result<{ message: string }>> {
  const note = deps.note(id)
  if (!note) return { ok: false, message: t('main.notes.gone') }
  const title = titleOf(note)
  if (to === 'link') {
    await deps.copy(await linkOf(deps, note))
    return { ok: true, message: t('main.notes.linkCopied') }
  }
  if (to === 'slack') {
    // Slack has a Markdown of its own; the text begins with the title.
    const [, ...text] = docToText(markdownToDoc(enhancedMarkdown(note))).split('\n')
    await deps.copy([`*${title}*`, ...text].join('\n'))
    // Whoever uses it in the browser pastes it there.
    await deps.open('slack://open').catch((error) => deps.log(`opening Slack: ${messageOf(error)}`))
    return { ok: true, message: t('main.notes.copiedForSlack') }
  }
  const issue = new URL('https://linear.app/new')
  issue.searchParams.set('title', title)
  issue.searchParams.set('description', enhancedMarkdown(note).slice(0, DESCRIPTION_LENGTH))
  await deps.open(issue.href)
  return { ok: true, message: t('main.notes.openedLinearIssue') }
}

async function linkOf({ sharing, api, serviceUrl }: SendDeps, note: LocalNote): Promise<string> {
  const known = shareUrlOf(note)
  if (known) return known
  const answer = await sharing.getShare(note.id)
  if (answer.ok && answer.share.url) return answer.share.url
  const kept = await api.get(note.id, note.workspaceId).catch(() => null)
  return kept?.link ?? `${serviceUrl().replace(/\/+$/, '')}/n/${encodeURIComponent(note.id)}`
}
