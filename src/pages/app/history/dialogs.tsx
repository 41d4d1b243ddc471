/*
 * Holds three dialogs about one dictation: one shows its raw text for copying, one asks for a new
 * polishing as soon as it opens, and one gathers a report and copies it as text. The latter two
 * each keep a single state value from which the messages and the footer button follow, so that
 * busy, finished and failed can't show together. Calls to the bridge may end after the dialog has
 * closed or another attempt has begun, which is what the counter and the timer's cleanup are for.
 */
import './dialogs.css'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { HistoryItem } from '../../../shared/records/history'
import { ravvel } from '../../kit/bridge'
import { Button, Field } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { useDraft } from '../../kit/draft'
import { CopyButton } from './dictation-detail'
import { useCopy } from './use-copy'

interface Props {
  item: HistoryItem
  onClose: () => void
}

export function OriginalSpeechDialog({ item, onClose }: Props) {
  const { copied, copy } = useCopy()
  return (
    <Dialog
      title={t('library.dictation.originalSpeech.title')}
      test="original-speech-dialog"
      onClose={onClose}
      cancel={t('common.done')}
      footer={<CopyButton copied={copied} test="original-speech-copy" onClick={() => copy(item.raw)} />}
    >
      <p className="spoken-text selectable" dir="auto" data-test="original-speech-text">
        {item.raw}
      </p>
    </Dialog>
  )
}

/**
 * Each stage carries only what it can show, so the text can't be read before `state` has been
 * checked for `done`.
 */
type Repolish =
  { state: 'busy' } | { state: 'done'; formatted: string } | { state: 'failed'; message: string }

export function RepolishDialog({ item, onClose }: Props) {
  const [result, setResult] = useState<Repolish>({ state: 'busy' })
  const { copied, copy } = useCopy()
  // Number of the newest attempt. It is a ref because raising it must take effect at once and
  // needs no new drawing.
  const attempt = useRef(0)

  const polish = useEffectEvent(async () => {
    // Only the newest attempt may write its result. If the first is still out when the second
    // begins, its answer finds 2 in `attempt.current` instead of its own 1 and is dropped.
    const mine = ++attempt.current
    setResult({ state: 'busy' })
    // A rejected call is given the shape of a refusal, so both take the `failed` branch. A refusal
    // brings its own message; a rejection gets the general one.
    const answer = await ravvel.history
      .repolish(item.id)
      .catch(() => ({ ok: false as const, message: t('library.dictation.repolish.error') }))
    if (mine !== attempt.current) return
    setResult(
      answer.ok
        ? { state: 'done', formatted: answer.formatted }
        : { state: 'failed', message: answer.message },
    )
  })
  // Runs on opening and again for another item's id. The cleanup raises the number as well, which
  // makes an answer that arrives after closing count as outdated.
  useEffect(() => {
    polish()
    return () => {
      attempt.current++
    }
  }, [item.id])

  return (
    <Dialog
      title={t('library.dictation.repolish.title')}
      test="repolish-dialog"
      onClose={onClose}
      cancel={t('common.done')}
      footer={
        result.state === 'failed' ? (
          <Button look="primary" test="repolish-retry" onClick={() => polish()}>
            {t('common.retry')}
          </Button>
        ) : (
          <CopyButton
            copied={copied}
            disabled={result.state !== 'done'}
            test="repolish-copy"
            onClick={() => result.state === 'done' && copy(result.formatted)}
          />
        )
      }
    >
      {result.state === 'busy' && (
        <p role="status" data-test="repolish-busy">
          {t('library.dictation.repolish.busy')}
        </p>
      )}
      {result.state === 'done' && (
        <p className="spoken-text selectable" dir="auto" data-test="repolish-text">
          {result.formatted}
        </p>
      )}
      {result.state === 'failed' && (
        <p className="dialog-error" role="alert" data-test="repolish-failed">
          {result.message}
        </p>
      )}
    </Dialog>
  )
}

const CLOSE_AFTER_MS = 900

export function ReportDictationDialog({ item, onClose }: Props) {
  // The draft's key holds the dictation's id, so words begun for one dictation don't turn up in
  // the report on another.
  const what = useDraft(`report ${item.id}`, '')
  const [state, setState] = useState<'open' | 'busy' | 'copied' | 'failed'>('open')
  // Lets the timer call the latest `onClose` without depending on it. As a dependency, a new
  // function from the parent would start the wait afresh.
  const close = useEffectEvent(onClose)
  // Leaves the copied label up for a moment, then closes. If the person closes the dialog sooner,
  // the cleanup stops the timer, so `onClose` isn't called a second time.
  useEffect(() => {
    if (state !== 'copied') return
    const timer = setTimeout(() => close(), CLOSE_AFTER_MS)
    return () => clearTimeout(timer)
  }, [state])

  async function copy() {
    // Submitting the dialog comes here as well as the button, and `disabled` covers only the
    // button. After `failed` another try is let through.
    if (state === 'busy' || state === 'copied') return
    setState('busy')
    await ravvel.history.copy(dictationReport(item, what.value)).then(
      () => {
        // The draft goes only once copying has succeeded; after a failure the person's words are
        // still there for the next try.
        what.drop()
        setState('copied')
      },
      () => setState('failed'),
    )
  }

  return (
    <Dialog
      title={t('library.dictation.menu.report')}
      test="report-dialog"
      onClose={onClose}
      onSubmit={copy}
      draft={what}
      cancel={t('common.cancel')}
      footer={
        <Button
          look="primary"
          test="report-copy"
          disabled={state === 'busy' || state === 'copied'}
          onClick={copy}
        >
          {t(state === 'copied' ? 'common.copied' : 'library.dictation.report.copyAction')}
        </Button>
      }
    >
      <Field
        multiline
        label={t('library.dictation.report.whatLabel')}
        placeholder={t('library.dictation.report.whatPlaceholder')}
        value={what.value}
        onChange={what.write}
        test="report-field"
      />
      <p className="dialog-help">{t('library.dictation.report.help')}</p>
      {state === 'failed' && (
        <p className="dialog-error" role="alert">
          {t('library.dictation.report.copyError')}
        </p>
      )}
    </Dialog>
  )
}

/**
 * Builds plain text with one entry each for the complaint, the app, the raw speech, the formatted
 * text and the id. A blank complaint or an empty app name is replaced by set words, so neither
 * entry is left without a value; the style is mentioned only if there is one. The report therefore
 * carries the full dictated text in both forms.
 */
function dictationReport(item: HistoryItem, what: string): string {
  const app = item.appName || t('library.dictation.report.unknownApp')
  return [
    t('library.dictation.report.lineWhat', { value: what.trim() || t('library.dictation.report.notSaid') }),
    item.styleKind
      ? t('library.dictation.report.lineAppWithStyle', { app, style: item.styleKind })
      : t('library.dictation.report.lineApp', { app }),
    t('library.dictation.report.lineSaid', { text: item.raw }),
    t('library.dictation.report.lineTyped', { text: item.formatted }),
    t('library.dictation.report.lineId', { id: item.id }),
  ].join('\n')
}
