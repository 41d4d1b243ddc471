/*
 * Shows one dictation with its title, facts, recording and text, and supplies the buttons and the
 * menu that act on it. The detail only reads the item. The actions do the copying and deleting
 * themselves, while the dialogs for raw speech, report and new word are asked of the parent
 * through `onMore`. Both copying and deleting report failure through one fading message, which the
 * next try clears.
 */
import './dictation-detail.css'
import { useState } from 'react'
import { type MessageKey, t } from '../../../shared/i18n'
import type { HistoryItem } from '../../../shared/records/history'
import { TargetAppIcon } from '../../kit/app-icon'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { DictatedMailBody } from '../../kit/dictated-text'
import { useCaughtFocus } from '../../kit/focus'
import { MenuItem, MoreMenu } from '../../kit/menu'
import { clockTime, dayHeading, durationLabel } from '../../kit/times'
import { useFading } from '../../kit/use-fading'
import { dictationTitle, styleLabel } from '../library/dictation-text'
import { DictationAudioPlayer } from './audio-player'
import { useCopy } from './use-copy'

export function DictationDetail({ item }: { item: HistoryItem }) {
  // A length of 0 ms gives `false`. The filter takes out such empty entries before the join, so
  // that no separator is left with nothing beside it.
  const facts = [
    item.appName || t('library.dictation.unknownApp'),
    `${dayHeading(item.createdAt)} ${clockTime(item.createdAt)}`,
    styleLabel(item.styleKind),
    item.durationMs > 0 && durationLabel(item.durationMs / 1000),
  ].filter(Boolean)
  // The heading's `tabIndex` of -1 lets code give it the focus without making it a stop for Tab.
  const title = useCaughtFocus<HTMLHeadingElement>()
  return (
    <article className="dictation">
      <h1 ref={title} dir="auto" tabIndex={-1} data-test="dictation-title">
        {dictationTitle(item.formatted)}
      </h1>
      <div className="dictation-meta" data-test="dictation-meta">
        <TargetAppIcon name={item.appName} bundleId={item.appBundleId} size={20} />
        {facts.join(' · ')}
      </div>
      <DictationAudioPlayer key={`${item.id}:${item.audioPath}:${item.durationMs}`} item={item} />
      <div className="dictation-text selectable">
        <DictatedMailBody text={item.formatted} />
      </div>
    </article>
  )
}

const ERROR_MS = 3000

interface ActionsProps {
  item: HistoryItem
  menuOpen?: boolean
  /**
   * Called only after the deletion has succeeded.
   */
  onDeleted: () => void
  onMore: (dialog: 'raw' | 'report' | 'word') => void
}

/** Give it the dictation's id as its key, so that each one starts afresh. */
export function DictationItemActions({ item, menuOpen = false, onDeleted, onMore }: ActionsProps) {
  const [deleting, setDeleting] = useState(false)
  const [error, showError] = useFading<MessageKey>(ERROR_MS)
  // A failed copy is reported through this callback, so `copyText` has nothing to await.
  const { copied, copy } = useCopy(() => showError('library.dictation.error.copy'))

  function copyText() {
    // An error from an earlier try would otherwise stand beside the outcome of this one.
    showError(null)
    copy(item.formatted)
  }

  // A second press while the first deletion is out does nothing. On success `onDeleted` runs first
  // and may already take this component away, in which case the last state change has no effect;
  // on failure that change makes the button usable again.
  async function remove() {
    if (deleting) return
    setDeleting(true)
    showError(null)
    await ravvel.history.delete(item.id).then(onDeleted, () => showError('library.dictation.error.delete'))
    setDeleting(false)
  }

  // The original speech is offered only if it says something else than the text. Both sides are
  // compared without outer spaces, so `" hello "` against `"hello"` gives no entry, and neither
  // does raw speech made of spaces alone.
  const spoken = item.raw.trim()
  return (
    <>
      {error && (
        <span className="dictation-error" role="alert" data-test="dictation-error">
          {t(error)}
        </span>
      )}
      <CopyButton copied={copied} test="dictation-copy" onClick={copyText} />
      <Button disabled={deleting} test="dictation-delete" onClick={remove}>
        {t('common.delete')}
      </Button>
      <MoreMenu label={t('library.common.more')} test="dictation-more" startsOpen={menuOpen}>
        {(choose) => (
          <>
            {spoken && spoken !== item.formatted.trim() && (
              <MenuItem icon="speech" test="dictation-original-speech" onClick={choose(() => onMore('raw'))}>
                {t('library.dictation.menu.originalSpeech')}
              </MenuItem>
            )}
            <MenuItem icon="bookPlus" test="dictation-add-word" onClick={choose(() => onMore('word'))}>
              {t('library.dictionary.dialog.addTitle')}
            </MenuItem>
            <MenuItem icon="flag" test="dictation-report" onClick={choose(() => onMore('report'))}>
              {t('library.dictation.menu.report')}
            </MenuItem>
          </>
        )}
      </MoreMenu>
    </>
  )
}

interface CopyButtonProps {
  copied: boolean
  disabled?: boolean
  test: string
  onClick: () => void
}

/** Holds both of its labels, so that it keeps its width. */
export function CopyButton({ copied, ...rest }: CopyButtonProps) {
  // Both labels are in the markup at all times. `aria-hidden` leaves a screen reader just the one
  // that applies, and `data-copied` gives the style sheet the same state.
  return (
    <Button look="primary" className="button copy-button" data-copied={copied || undefined} {...rest}>
      <span aria-hidden={copied}>{t('common.copy')}</span>
      <span aria-hidden={!copied}>{t('common.copied')}</span>
    </Button>
  )
}
