/*
 * Shows how much is kept for listening offline and lets the person fetch what is missing, remove
 * it all, or leave both to the application. One live value feeds all rows, and it follows changes
 * of the downloads as well as of the settings. The two toggles show their new position at once and
 * read the value again if saving fails. The buttons wait for their request and then read again,
 * whatever came of it.
 */
import { formatDownloadMegabytes } from '@ravvel/contract/listen-downloads'
import { t } from '../../../shared/i18n'
import type { ListenDownloads } from '../../../shared/records/listen'
import { ravvel } from '../../kit/bridge'
import { Button, Toggle } from '../../kit/controls'
import { useLive } from '../../kit/live'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import { TwoStepButton } from './two-step-button'

/**
 * The card and the stored settings use different names for the same two switches. The keys are
 * fields of the live value, and the values are the fields to save.
 */
const SETTINGS = { auto: 'listenAutoDownload', removeFinished: 'listenRemoveFinished' } as const

/** What is kept for listening offline, and what comes and goes by itself. */
export function ListenDownloadsCard() {
  const changes = [ravvel.listen.onChanged, ravvel.settings.onChanged]
  const { value, again, take } = useLive(ravvel.listen.downloads, { changes })
  if (!value) return null
  const { count, usedBytes, missing } = value

  // This is called as a function and not used as a component. A component made anew in each render
  // would be a new type to React, which would then build the row again and lose the focus of the
  // toggle.
  const toggle = (name: keyof typeof SETTINGS, test: string) => {
    const title = t(`listen.downloads.${name}`)
    return (
      <SettingRow title={title}>
        <Toggle
          label={title}
          on={value[name]}
          onChange={(on) => {
            // The copy goes in before the saving starts, so the toggle doesn't wait for the
            // answer.
            take({ ...value, [name]: on } satisfies ListenDownloads)
            // If it can't be saved, reading again replaces the position that was shown too early.
            ravvel.settings.set({ [SETTINGS[name]]: on }).catch(again)
          }}
          test={test}
        />
      </SettingRow>
    )
  }
  return (
    <SettingGroup heading={t('listen.downloads.title')} test="listen-downloads">
      <SettingRow
        title={t('listen.downloads.all')}
        sub={
          missing.items
            ? t('listen.downloads.estimate', {
                count: missing.items,
                mb: formatDownloadMegabytes(missing.bytes),
              })
            : t('listen.downloads.allDone')
        }
      >
        <Button
          small
          disabled={missing.items === 0}
          test="listen-download-all"
          onClick={() => ravvel.listen.downloadAll().then(again, again)}
        >
          {t('listen.downloads.all')}
        </Button>
      </SettingRow>
      {toggle('auto', 'listen-auto-download')}
      {toggle('removeFinished', 'listen-remove-finished')}
      <SettingRow
        title={t('listen.downloads.title')}
        sub={
          count
            ? t('listen.downloads.used', { mb: formatDownloadMegabytes(usedBytes) })
            : t('listen.downloads.none')
        }
      >
        {count > 0 && (
          <TwoStepButton
            label={t('listen.downloads.removeAll')}
            onSure={() => ravvel.listen.downloadRemoveAll().then(again, again)}
            test="listen-downloads-remove"
            sureTest="listen-downloads-remove-go"
          />
        )}
      </SettingRow>
    </SettingGroup>
  )
}
