/*
 * Shows the settings about stored data and starts the larger actions on it: importing words,
 * exporting and deleting the history. Simple choices are saved at once through the shared
 * settings, while transfer and deletion open a dialog. The page owns the one actions object and
 * its outcome line, and lends the object to the transfer dialog, so that a result can still be
 * read after the dialog has closed. Deletion reports back through a callback with the number of
 * deleted entries.
 */
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import type { Result } from '../../../shared/records/result'
import { KEEP } from '../../../shared/records/settings'
import { analytics } from '../../kit/analytics'
import { ravvel } from '../../kit/bridge'
import { Select } from '../../kit/choice'
import { Button, Spinner, Toggle } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import { useSettings } from '../../kit/use-settings'
import { TypeToConfirmDialog } from '../account/type-to-confirm'
import { AiHistoryRow } from './ai-history-row'
import { ImportFromApps } from './import-from-apps'
import { macOrOther } from './page-values'
import type { SettingsPageProps } from './pages'
import { TrainingRow } from './training-row'
import { type Actions, OutcomeLine, useActions } from './use-actions'

/** What is kept, who may learn from it, and how it comes and goes. */
export function DataPage({ open }: SettingsPageProps) {
  // Kept whole as well as taken apart, because TrainingRow is given everything in it.
  const live = useSettings()
  const { value: settings, save } = live
  const actions = useActions()
  // One field for both dialogs, so they can't be open together.
  const [dialog, setDialog] = useState<'transfer' | 'delete' | null>(null)
  // Has to stay below the hooks: React needs the same hooks in the same order on every render,
  // also before the settings have arrived.
  if (!settings) return null
  const close = () => setDialog(null)

  // Analytics follows the switch at once, before the choice is stored. If saving fails, the stored
  // setting is read again and applied, so that analytics and settings agree: with true stored and
  // false picked, a failed save reads true and switches analytics back on.
  async function countUsage(usageAnalytics: boolean): Promise<void> {
    analytics.setUsageAnalytics(usageAnalytics)
    await save({ usageAnalytics }).catch(async () =>
      analytics.setUsageAnalytics((await ravvel.settings.get()).usageAnalytics),
    )
  }

  return (
    <>
      <SettingGroup heading={t('settings.data.historyHeading')}>
        <SettingRow title={t('settings.data.keepHistory')}>
          <Select
            label={t('settings.data.keepHistory')}
            value={settings.keepHistory}
            choices={KEEP.map((value) => ({
              value,
              label: t(`settings.data.keep.${value}`),
              test: `keep-${value}`,
            }))}
            onPick={(keepHistory) => void save({ keepHistory }).catch(() => {})}
            test="keep-history"
          />
        </SettingRow>
        <TrainingRow {...live} />
        <SettingRow
          title={t('settings.data.usageAnalytics.title')}
          sub={t('settings.data.usageAnalytics.sub')}
        >
          <Toggle
            label={t('settings.data.usageAnalytics.title')}
            on={settings.usageAnalytics}
            onChange={countUsage}
            test="usage-analytics"
          />
        </SettingRow>
        <AiHistoryRow openTools={() => open('aiTools')} />
        <SettingRow
          title={t('settings.data.learnSpellings.title')}
          sub={t('settings.data.learnSpellings.sub')}
        >
          <Toggle
            label={t('settings.data.learnSpellings.title')}
            on={settings.autoLearnDictionary}
            onChange={(autoLearnDictionary) => void save({ autoLearnDictionary }).catch(() => {})}
            test="learn-spellings"
          />
        </SettingRow>
      </SettingGroup>
      <ImportFromApps />
      <SettingGroup heading={t('settings.data.yourDataHeading')}>
        <SettingRow
          title={t('settings.data.transfer.title')}
          value={t('settings.data.transfer.sub')}
          onPress={() => setDialog('transfer')}
          test="transfer"
        />
        <SettingRow red title={t('settings.data.deleteAllTitle')}>
          <Button small test="delete-history" onClick={() => setDialog('delete')}>
            {t('common.delete')}
          </Button>
        </SettingRow>
      </SettingGroup>
      <OutcomeLine of={actions} test="data-line" />
      {dialog === 'transfer' && <TransferDialog actions={actions} onClose={close} />}
      {dialog === 'delete' && (
        <DeleteHistoryDialog
          onClose={close}
          onDone={(count) => {
            // The dialog goes first, then the count is said on the page's own outcome line, which
            // is outside the dialog.
            close()
            actions.say(t('settings.data.deleteDialog.deleted', { count }))
          }}
        />
      )}
    </>
  )
}

/** Words from a list, or everything into a file. How it went stands on the page behind. */
function TransferDialog({ actions, onClose }: { actions: Actions; onClose: () => void }) {
  const { run, isBusy, say } = actions
  // Builds a row for either action. The name is at once the key of the running action, the test
  // name and a part of the text keys: 'import' gives importTitle, importSub and importFailed. A
  // new name therefore needs those three texts.
  const row = (
    name: 'import' | 'export',
    act: () => Promise<Result<{ count?: number }>>,
    done: 'importedWords' | 'exportedAll',
  ) => (
    <SettingRow
      title={t(`settings.data.transfer.${name}Title`)}
      sub={t(`settings.data.transfer.${name}Sub`)}
      value={isBusy(name) && <Spinner />}
      onPress={async () => {
        // The row can still be pressed while its spinner shows, so a second press is dropped here
        // instead of starting the action twice.
        if (isBusy(name)) return
        // run is given the failure text up front; success is said here, and only for a truthy
        // answer. The count is optional in the result, so a missing one is told as 0. The dialog
        // closes after either outcome, since the line that tells it is on the page.
        const answer = await run(name, act, t(`settings.data.transfer.${name}Failed`))
        if (answer) say(t(`settings.data.transfer.${done}`, { count: answer.count ?? 0 }))
        onClose()
      }}
      test={name}
    />
  )
  return (
    <Dialog
      title={t('settings.data.transfer.title')}
      test="transfer-dialog"
      onClose={onClose}
      footer={<Button onClick={onClose}>{t('common.close')}</Button>}
    >
      <div className="setting-card">
        {row('import', ravvel.data.importWords, 'importedWords')}
        {row('export', ravvel.data.exportAll, 'exportedAll')}
      </div>
    </Dialog>
  )
}

/** Confirms in every language, for people who can't type the one that is shown. */
const ENGLISH_WORD = 'delete'

/**
 * Leaves the typing, the call and the failure text to TypeToConfirmDialog and hands on only the
 * count from its result.
 */
function DeleteHistoryDialog({ onClose, onDone }: { onClose: () => void; onDone: (count: number) => void }) {
  // The same translated word goes into the field's label and into the accepted answers, so what is
  // asked for and what is accepted can't drift apart.
  const word = t('settings.data.deleteDialog.confirmWord')
  return (
    <TypeToConfirmDialog
      title={t('settings.data.deleteAllTitle')}
      sentence={t(`settings.data.deleteDialog.body.${macOrOther(ravvel.platform)}`)}
      field={t('settings.data.deleteDialog.confirmLabel', { word })}
      expected={[word, ENGLISH_WORD]}
      button={t('settings.data.deleteDialog.confirm')}
      busyButton={t('settings.account.deleting')}
      act={ravvel.data.deleteHistory}
      failure={t('settings.data.deleteDialog.failed')}
      onClose={onClose}
      onDone={({ count }) => onDone(count)}
      test="delete"
      dialogTest="delete-dialog"
    />
  )
}
