/*
 * Gives the page the state of a note's share link and the actions that change or copy it.
 * Visibility and link are derived from the note at each render, so an action doesn't store its
 * answer here: the note has to bring it. Requests go through `attempt` with the text for their
 * failure, and success is told through `say`. Only `busy` and the short-lived `copied` are kept in
 * the hook itself.
 */
import type { UpdateNoteShareRequest } from '@ravvel/contract/notes'
import { useEffect, useState } from 'react'
import { t } from '../../../../shared/i18n'
import { effectiveShareVisibility, shareUrlOf } from '../../../../shared/notes/writeup'
import type { Result } from '../../../../shared/records/result'
import { ravvel } from '../../../kit/bridge'
import { useFading } from '../../../kit/use-fading'
import { type OpenNote, workspaceOf } from '../open-note'

const COPIED_MS = 1500

/** Who may open the note's link, and everything that changes it. `mailed`: who has the note besides. */
export function useSharing(open: OpenNote, mailed?: string) {
  const { note, mine, say, attempt } = open
  const { id } = note
  const [busy, setBusy] = useState(false)
  const [copied, showCopied] = useFading<true>(COPIED_MS)
  const visibility = effectiveShareVisibility(note)
  const url = shareUrlOf(note)
  // The answer reaches the note, and the page with it.
  useEffect(() => void ravvel.notes.getShare(id).catch(() => {}), [id])

  // Hands the answer on unchanged and ends the busy state after a rejection too, so that a failed
  // request can't leave the controls waiting.
  async function whileBusy<Answer>(request: Promise<Answer>): Promise<Answer> {
    setBusy(true)
    return request.finally(() => setBusy(false))
  }
  const update = (patch: UpdateNoteShareRequest) =>
    whileBusy(attempt(ravvel.notes.updateShare(id, patch), t('notes.share.error.update')))

  async function makePrivate() {
    if (await update({ visibility: 'private' })) say({ text: t('notes.share.toast.privateAgain'), ok: true })
  }

  /** Without a link that we know, the main process finds one and copies it. */
  async function copy(link: string | null): Promise<boolean> {
    // Copying a known link is given the same `ok` answer that `send` yields, so one `attempt`
    // below can judge both ways.
    const copying: Promise<Result> = link
      ? ravvel.history.copy(link).then(() => ({ ok: true as const }))
      : ravvel.notes.send(id, 'link')
    if (!(await attempt(copying, t('notes.share.error.copyLink')))) return false
    showCopied(true)
    return true
  }

  // A note without a stored choice counts as allowing chat and showing its transcript; a stored
  // `false` is kept.
  return {
    busy,
    copied: copied === true,
    visibility,
    mailed,
    url,
    allowChat: note.shareAllowChat ?? true,
    showTranscript: note.shareShowTranscript ?? true,
    update,
    async reset() {
      const done = await whileBusy(attempt(ravvel.notes.rotateShare(id), t('notes.share.error.reset')))
      if (done) say({ text: t('notes.share.toast.reset'), ok: true })
    },
    /** A link that nobody could open helps nobody: a private note is opened to everyone with it, which can be undone. */
    async copyLink(): Promise<boolean> {
      if (visibility !== 'private') {
        if (!(await copy(url))) return false
        say({ text: copiedText(visibility, workspaceOf(open)), ok: true })
        return true
      }
      // Making the note public is a change to it, so somebody else's private note is refused
      // before any request.
      if (!mine) {
        say({ text: t('notes.share.error.ownerOnlyShare'), ok: false })
        return false
      }
      // The link is taken from this answer, because `url` was worked out from the note as it was
      // before the update.
      const opened = await update({ visibility: 'public', allowChat: true })
      if (!opened || !(await copy(opened.share.url))) return false
      const action = { label: t('notes.share.makePrivate'), run: makePrivate }
      say({ text: t('notes.share.toast.publicLinkCopied'), ok: true, action })
      return true
    },
  }
}

export type Sharing = ReturnType<typeof useSharing>

/**
 * Called only for a note that isn't private, so whatever isn't public is open to a workspace,
 * named where its name is known.
 */
function copiedText(visibility: Sharing['visibility'], workspace: string | undefined): string {
  if (visibility === 'public') return t('notes.share.toast.publicLinkCopiedShort')
  return workspace
    ? t('notes.share.toast.workspaceLinkCopied', { workspace })
    : t('notes.share.toast.yourWorkspaceLinkCopied')
}
