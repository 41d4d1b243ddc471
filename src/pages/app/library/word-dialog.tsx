/*
 * Adds or changes a dictionary entry, which is either a single word or a pair of a wrong and a
 * right spelling. The stored text is parsed into fields, the fields live in a draft, and each
 * render builds the entry from them again. Saving sends that entry with its visibility; on success
 * the draft is dropped and the dialog closes, and on failure both stay with the message.
 */
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import {
  formatCorrectionEntry,
  LONGEST_DICTIONARY_ENTRY,
  parseDictionaryEntry,
} from '../../../shared/library'
import type { LibraryAnswer, Visibility, WordRow } from '../../../shared/records/library'
import { ravvel } from '../../kit/bridge'
import { Button, Field, Toggle } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { useDraft } from '../../kit/draft'
import { OptionRow, ShareWithTeamRow } from './share-row'

interface Props {
  /** The workspace that words can be shared with; sharing needs another member in it. */
  workspace: { name: string; memberCount: number } | null
  /** The word to change; without one a new word is added. */
  word?: WordRow
  /**
   * Counts only for a new word, and only when there is a team.
   */
  shareAtFirst?: boolean
  onInvite?: () => void
  onSaved?: () => void
  onClose: () => void
}

export function WordDialog({ workspace, word, shareAtFirst = false, onInvite, onSaved, onClose }: Props) {
  const team = (workspace?.memberCount ?? 1) > 1
  const before = parseDictionaryEntry(word?.text ?? '')
  // The name holds the word's id, so changes to one word don't mix with those to another. For a
  // pair, `term` starts as the right spelling, which gives the single field a text if the toggle
  // is turned off.
  const draft = useDraft(`word ${word?.id ?? ''}`, {
    correcting: before.isCorrection,
    term: before.isCorrection ? before.right : before.term,
    wrong: before.isCorrection ? before.wrong : '',
    right: before.isCorrection ? before.right : '',
  })
  const { correcting, term, wrong, right } = draft.value
  // An existing word keeps its own visibility, whatever `shareAtFirst` says.
  const [shared, setShared] = useState(word ? word.visibility === 'shared' : team && shareAtFirst)
  const [error, setError] = useState<string | null>(null)
  const [saving, setSaving] = useState(false)

  // The length limit applies to this finished entry, so for a pair both spellings count together
  // and not each field alone.
  const entry = correcting ? formatCorrectionEntry(wrong, right) : term.trim()
  const filled = correcting ? wrong.trim() !== '' && right.trim() !== '' : term.trim() !== ''
  const tooLong = entry.length > LONGEST_DICTIONARY_ENTRY
  const allowed = filled && !tooLong && !saving

  // Any edit also takes away the last error, which was about the text before it.
  function change(to: Partial<typeof draft.value>) {
    setError(null)
    draft.write({ ...draft.value, ...to })
  }
  // Carries the text over to the other form, but only into a blank field. With "colour" as the
  // term and no right spelling, turning the toggle on fills in "colour"; a right spelling that was
  // already typed stays.
  const correct = (on: boolean) =>
    change({
      correcting: on,
      ...(on && !right.trim() && { right: term.trim() }),
      ...(!on && !term.trim() && { term: right.trim() }),
    })

  async function save() {
    // Submitting the dialog calls this as well, without going through the disabled button, so
    // blank, too long or already saving entries have to be stopped here.
    if (!allowed) return
    setSaving(true)
    // Without a team the word is saved as private, even if the state still says shared.
    const visibility: Visibility = team && shared ? 'shared' : 'private'
    const failed: LibraryAnswer = { ok: false, message: t('library.dictionary.error.save') }
    const answer = await (word
      ? ravvel.library.editWord(word.id, entry, visibility)
      : ravvel.library.addWord(entry, visibility)
    ).catch(() => failed)
    setSaving(false)
    onSaved?.()
    // Returns before the draft is dropped, so what was typed is still there for another try.
    if (!answer.ok) return setError(answer.message)
    draft.drop()
    onClose()
  }

  return (
    <Dialog
      title={t(word ? 'library.dictionary.dialog.editTitle' : 'library.dictionary.dialog.addTitle')}
      test="word-dialog"
      onClose={onClose}
      onSubmit={save}
      draft={draft}
      cancel={t('common.cancel')}
      footer={
        <Button look="primary" test="dialog-save" disabled={!allowed} busy={saving} onClick={save}>
          {t(word ? 'common.save' : 'library.dictionary.dialog.addAction')}
        </Button>
      }
    >
      {correcting ? (
        <div className="word-pair" data-test="word-pair-fields">
          <Field
            key="wrong"
            label={t('library.dictionary.dialog.misspellingLabel')}
            placeholder={t('library.dictionary.dialog.misspellingPlaceholder')}
            value={wrong}
            onChange={(typed) => change({ wrong: typed })}
            autoFocus
            test="word-wrong"
          />
          <span aria-hidden="true">→</span>
          <Field
            label={t('library.dictionary.dialog.correctSpellingLabel')}
            placeholder={t('library.dictionary.dialog.correctSpellingPlaceholder')}
            value={right}
            onChange={(typed) => change({ right: typed })}
            test="word-right"
          />
        </div>
      ) : (
        <Field
          key="term"
          label={t('library.dictionary.dialog.wordLabel')}
          placeholder={t('library.dictionary.dialog.wordPlaceholder')}
          value={term}
          onChange={(typed) => change({ term: typed })}
          autoFocus
          test="word-field"
        />
      )}
      {error || tooLong ? (
        <p className="dialog-error" role="alert">
          {error ?? t('library.dictionary.dialog.maxChars', { count: LONGEST_DICTIONARY_ENTRY })}
        </p>
      ) : (
        <p className="dialog-help">
          {t(correcting ? 'library.dictionary.dialog.misspellingHelp' : 'library.dictionary.dialog.wordHelp')}
        </p>
      )}
      <div className="option-rows">
        <OptionRow
          test="misspelling-row"
          label={t('library.dictionary.dialog.misspelling')}
          tip={t('library.dictionary.dialog.misspellingTip')}
        >
          <Toggle
            on={correcting}
            onChange={correct}
            label={t('library.dictionary.dialog.misspelling')}
            test="misspelling-toggle"
          />
        </OptionRow>
        <ShareWithTeamRow
          what="dictionary"
          workspace={workspace}
          on={shared}
          onChange={setShared}
          onInvite={
            onInvite &&
            (() => {
              // This handler exists only when `onInvite` was given; otherwise the row gets
              // undefined. The dialog is closed before the invitation starts.
              onClose()
              onInvite()
            })
          }
        />
      </div>
    </Dialog>
  )
}
