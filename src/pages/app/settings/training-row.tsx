/*
 * Renders the training setting as one row and keeps two sources in step: the status read through
 * the bridge and the settings value handed in by the parent. A choice goes out through the
 * parent's save and its result is put into the local status with take. The toggle, the problem
 * sentence and the retry button then follow from that status and the two flags for saving and
 * failing.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { t } from '../../../shared/i18n'
import { ravvel } from '../../kit/bridge'
import { Button, Toggle } from '../../kit/controls'
import { useLive } from '../../kit/live'
import { SettingRow } from '../../kit/setting-rows'
import type { LiveSettings } from '../../kit/use-settings'
import { macOrOther } from './page-values'

const OFF_HERE = { training: false, pendingOptOut: true, unavailable: false }

/** Whether the model may learn from what the person dictates. "No" holds on this computer before the account knows it. */
export function TrainingRow({ value: settings, save }: LiveSettings) {
  const { value: status, error, again, take } = useLive(ravvel.settings.getTraining)
  const [isSaving, setSaving] = useState(false)
  const [failed, setFailed] = useState(false)
  const title = t('settings.data.training.title')

  // Reads the status anew when the settings disagree with it. It holds off during a save, because
  // choose sets the status itself, and a null setting says nothing to compare.
  const follow = useEffectEvent((training: boolean | null) => {
    if (status && training !== null && training !== status.training && !isSaving) again()
  })
  const training = settings?.training ?? null
  useEffect(() => follow(training), [training])

  async function choose(wish: boolean): Promise<void> {
    if (isSaving) return
    setSaving(true)
    setFailed(false)
    // "No" shows before the save has answered. If the save then fails, this status stays, so the
    // pending opt-out and its retry button remain; "yes" waits for the answer.
    if (!wish) take(OFF_HERE)
    // A failed "yes" sets the flag and leaves the old status; a failed "no" keeps the flag false,
    // since pendingOptOut already tells it.
    await save({ training: wish }).then(
      (saved) => take({ training: saved.training ?? wish, pendingOptOut: false, unavailable: false }),
      () => setFailed(wish),
    )
    setSaving(false)
  }

  // One sentence at most: a failed load hides a failed save, which hides the two conditions of the
  // status.
  const problem = error
    ? t('settings.data.training.loadFailed')
    : failed
      ? t('settings.data.training.enableFailed')
      : status?.unavailable
        ? t(`settings.data.training.unavailable.${macOrOther(ravvel.platform)}`)
        : status?.pendingOptOut && !isSaving
          ? t(`settings.data.training.pendingOptOut.${macOrOther(ravvel.platform)}`)
          : null
  return (
    <SettingRow
      title={title}
      sub={problem ? <span role="alert">{problem}</span> : t('settings.data.training.sub')}
      test="training-row"
    >
      {error ? (
        <Button small test="training-retry" onClick={again}>
          {t('common.retry')}
        </Button>
      ) : status ? (
        <>
          {status.pendingOptOut && !isSaving && (
            <Button small test="retry-training-opt-out" onClick={() => choose(false)}>
              {t('settings.data.training.retryOptOut')}
            </Button>
          )}
          <Toggle
            label={title}
            on={status.training === true && !status.pendingOptOut}
            disabled={status.pendingOptOut}
            onChange={choose}
            test="training"
          />
        </>
      ) : (
        <span className="setting-row-value">{t('settings.data.training.loading')}</span>
      )}
    </SettingRow>
  )
}
