/*
 * Adds a snippet or changes an existing one, depending on whether `snippet` is given. Phrase and
 * expansion live in a draft, while the sharing choice, the error and the saving flag are local
 * state. Saving sends trimmed values over the bridge; success drops the draft and closes the
 * dialog, and failure keeps it open with the message.
 */
import { useId, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { LibraryView, SnippetRow } from '../../../shared/records/library'
import { ravvel } from '../../kit/bridge'
import { Button, Field } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { useDraft } from '../../kit/draft'
import { ShareWithTeamRow } from './share-row'
import { LONGEST_EXPANSION } from './snippet-import'

interface Props {
  workspace: LibraryView['workspace']
  /** The snippet to change; without one a new one is added. */
  snippet?: SnippetRow
  /**
   * Matters for a new snippet alone; an existing one starts with its own visibility.
   */
  shareAtFirst: boolean
  onInvite: () => void
  onClose: () => void
}

export function SnippetDialog({ workspace, snippet, shareAtFirst, onInvite, onClose }: Props) {
  // The same test as in ShareWithTeamRow. The two have to agree, or the switch would show
  // something other than what is saved.
  const team = (workspace?.memberCount ?? 1) > 1
  // The id in the key keeps the drafts of different snippets apart; a new snippet uses the key
  // without an id.
  const draft = useDraft(`snippet ${snippet?.id ?? ''}`, {
    phrase: snippet?.phrase ?? '',
    expansion: snippet?.expansion ?? '',
  })
  const { phrase, expansion } = draft.value
  const [shared, setShared] = useState(snippet ? snippet.visibility === 'shared' : team && shareAtFirst)
  const [error, setError] = useState<string | null>(null)
  const [saving, setSaving] = useState(false)
  const typeId = useId()

  // The limit applies to the trimmed text, because that is what gets saved.
  const text = expansion.trim()
  const tooLong = text.length > LONGEST_EXPANSION
  const allowed = phrase.trim() !== '' && text !== '' && !tooLong && !saving

  // An error belongs to the last attempt, so any edit to the texts clears it.
  function type(change: Partial<typeof draft.value>) {
    setError(null)
    draft.write({ ...draft.value, ...change })
  }
  async function save() {
    // The dialog's own submit also calls this and doesn't pass through the disabled button. The
    // check stops empty or overlong content there, and a second save while one is running.
    if (!allowed) return
    setSaving(true)
    // Without a team the snippet is saved as private, whatever `shared` says. `as const` keeps
    // this a tuple of three, so that it can be spread into the arguments below.
    const content = [phrase.trim(), text, team && shared ? 'shared' : 'private'] as const
    // A rejected call is turned into the same shape as a refusal, so both end in the one error
    // path below.
    const answer = await (snippet
      ? ravvel.library.editSnippet(snippet.id, ...content)
      : ravvel.library.addSnippet(...content)
    ).catch(() => ({ ok: false, message: t('library.snippets.error.save') }) as const)
    // Must come before the early return, or a failed save would leave the button locked.
    setSaving(false)
    if (!answer.ok) return setError(answer.message)
    // Dropped only after success, so a failed attempt loses none of what was typed.
    draft.drop()
    onClose()
  }

  return (
    <Dialog
      title={snippet ? t('library.snippets.dialog.editTitle') : t('library.snippets.addAction')}
      test="snippet-dialog"
      onClose={onClose}
      onSubmit={save}
      draft={draft}
      cancel={t('common.cancel')}
      footer={
        <Button look="primary" test="dialog-save" disabled={!allowed} busy={saving} onClick={save}>
          {snippet ? t('common.save') : t('library.snippets.addAction')}
        </Button>
      }
    >
      <Field
        label={t('library.snippets.dialog.sayLabel')}
        placeholder={t('library.snippets.dialog.sayPlaceholder')}
        value={phrase}
        onChange={(next) => type({ phrase: next })}
        autoFocus
        test="snippet-say"
      />
      <div className="field">
        <div className="snippet-type-label">
          <label htmlFor={typeId}>{t('library.snippets.dialog.typeLabel')}</label>
          <small data-over={tooLong || undefined} data-test="snippet-chars">
            {t('library.snippets.dialog.charCount', { count: expansion.length, max: LONGEST_EXPANSION })}
          </small>
        </div>
        <textarea
          id={typeId}
          className="input"
          dir="auto"
          rows={3}
          spellCheck={false}
          placeholder={t('library.snippets.dialog.typePlaceholder')}
          value={expansion}
          data-test="snippet-type"
          onChange={(event) => type({ expansion: event.target.value })}
        />
      </div>
      {error && (
        <p className="dialog-error" role="alert">
          {error}
        </p>
      )}
      <div className="option-rows">
        <ShareWithTeamRow
          what="snippets"
          workspace={workspace}
          on={shared}
          onChange={setShared}
          onInvite={() => {
            // This dialog goes first, so that the invitation doesn't open on top of it.
            onClose()
            onInvite()
          }}
        />
      </div>
    </Dialog>
  )
}
