/*
 * Shows the address of a note's chat and opens it on a click, unless the note is private. Then the
 * click only brings up a question to the owner, and the button inside it makes the note public
 * with chat allowed.
 */
import { useState } from 'react'
import { t } from '../../../../shared/i18n'
import { chatUrlOf, effectiveShareVisibility } from '../../../../shared/notes/writeup'
import { ravvel } from '../../../kit/bridge'
import { Button } from '../../../kit/controls'
import type { OpenNote } from '../open-note'

/** Where others can ask the transcript in a browser; a private note has to be opened to them first. */
export function ChatLink({ open: { note, mine, attempt } }: { open: OpenNote }) {
  const [isAsking, setAsking] = useState(false)
  const url = chatUrlOf(note)
  if (!url) return null
  // On a private note a click does nothing for somebody who doesn't own it, since mine keeps the
  // question from opening.
  const isPrivate = effectiveShareVisibility(note) === 'private'

  async function enable() {
    setAsking(false)
    const patch = { visibility: 'public', allowChat: true } as const
    const done = await attempt(ravvel.notes.updateShare(note.id, patch), t('notes.share.error.update'))
    // What opens is the address in the answer, not the one shown before, and nothing opens when
    // attempt gave nothing back.
    if (done) ravvel.notes.openExternal(done.share.url)
  }

  return (
    <footer className="chat-link" data-test="transcript-chat-footer">
      {t('notes.share.chatFooterLabel')}
      <button
        type="button"
        className="link"
        data-test="transcript-chat-link"
        onClick={() => (isPrivate ? setAsking(mine && !isAsking) : ravvel.notes.openExternal(url))}
      >
        {url}
      </button>
      {isAsking && (
        <div className="chat-link-gate" data-test="enable-link-prompt">
          {t('notes.share.currentlyPrivate')}
          <Button small test="enable-link-open-btn" onClick={enable}>
            {t('notes.share.enableAndOpen')}
          </Button>
        </div>
      )}
    </footer>
  )
}
