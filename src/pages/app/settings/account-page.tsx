/*
 * Shows whose account this is and offers export, signing out and deletion. The state of a
 * scheduled deletion is read live and decides between two views: a banner with a way to keep the
 * account, or the row that starts the deletion. Most buttons go through `run` of one `useActions`,
 * which knows by name which action is busy and whose outcome `OutcomeLine` shows. Scheduling the
 * deletion is left to the dialog, and after either change the state is read again.
 */
import './account-page.css'
import { useState } from 'react'
import { thisDeviceName } from '../../../shared/hotkey-texts'
import { t } from '../../../shared/i18n'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { Icon } from '../../kit/icons'
import { accepted, onWindowFocus, useLive } from '../../kit/live'
import { LoadFailure } from '../../kit/loaded'
import { PhotoEditor } from '../../kit/photo-editor'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import { clockTime, shortDay } from '../../kit/times'
import { TypeToConfirmDialog } from '../account/type-to-confirm'
import { namesTogether } from './page-values'
import type { SettingsPageProps } from './pages'
import { OutcomeLine, useActions } from './use-actions'

/** Who the person is, and every way out: with their data, for a while, or for good. */
export function AccountPage({ app: { account }, open }: SettingsPageProps) {
  // Read again when the window gets the focus, so a deletion scheduled or called off elsewhere,
  // such as on the web, shows on return.
  const deletion = useLive(() => accepted(ravvel.me.deletion(), t('settings.account.statusCheckFailed')), {
    changes: [onWindowFocus],
  })
  // Undefined until the status has been read; the row then shows without a value but can still be
  // pressed.
  const version = useLive(ravvel.app.status).value?.version
  const actions = useActions()
  const { run, isBusy } = actions
  const [isDeleting, setDeleting] = useState(false)
  const { name, email, photo, photoUrl, workspace, devices } = account
  // An unread state looks like one without a deletion: no banner, and the delete row is there. Its
  // button is therefore disabled until `deletion.value` exists, because the blockers aren't known
  // before.
  const { deleteAt = null, blockers = [] } = deletion.value ?? {}
  // The common text for actions that have no failure message of their own.
  const failure = t('workspace.error.genericPleaseRetry')

  async function keep(): Promise<void> {
    // Just a success asks for the state again. The banner isn't hidden by hand; it goes once the
    // new state has no `deleteAt`.
    if (await run('keep', ravvel.me.keepAccount, t('settings.account.keepFailed'))) deletion.again()
  }
  async function exportAll(): Promise<void> {
    const answer = await run('export', ravvel.me.exportAll, failure)
    // The answer has its own message for the person, which goes to the same line as the failures.
    // Without an answer there is nothing to add here.
    if (answer) actions.say(answer.message)
  }

  return (
    <>
      {deleteAt !== null && (
        <div className="account-deleting" role="alert" data-test="account-deleting">
          <Icon name="warning" />
          <p>{t('settings.account.deletingBanner', { when: moment(deleteAt) })}</p>
          <Button small busy={isBusy('keep')} test="account-keep" onClick={keep}>
            {t(isBusy('keep') ? 'settings.account.keeping' : 'settings.account.keepAccount')}
          </Button>
        </div>
      )}
      <div className="setting-card account-photo" data-test="account-photo">
        <PhotoEditor target={{ kind: 'me' }} size={80} test="me-photo" {...{ name, email, photo, photoUrl }}>
          <strong dir="auto" data-test="account-name">
            {name ?? email?.split('@')[0]}
          </strong>
          <small>{email}</small>
        </PhotoEditor>
      </div>
      <SettingGroup>
        <SettingRow
          title={t('settings.account.email')}
          value={
            <span className="label" data-test="account-email">
              {email}
            </span>
          }
        />
        {workspace && (
          <SettingRow
            title={t('settings.account.workspace')}
            value={
              <span className="label" dir="auto">
                {workspace.name}
              </span>
            }
          />
        )}
        {devices !== null && <SettingRow title={t('settings.title.devices')} value={devicesValue(devices)} />}
        <SettingRow
          title={t('settings.account.manageOnWeb')}
          value={<span className="label">{t('settings.account.manageOnWebSub')}</span>}
          onPress={() => run('web', () => ravvel.me.openWeb('/account'), failure)}
          test="account-web"
        />
        <SettingRow
          title={t('settings.account.aboutRavvel')}
          value={version && t('settings.account.version', { version })}
          onPress={() => open('about')}
          test="set-about"
        />
      </SettingGroup>
      <SettingGroup heading={t('settings.account.yourAccountHeading')}>
        <SettingRow title={t('settings.account.export.title')} sub={t('settings.account.export.sub')}>
          <Button small busy={isBusy('export')} test="account-export" onClick={exportAll}>
            {t('settings.account.export.action')}
          </Button>
        </SettingRow>
        <SettingRow title={t('settings.account.signOut.title')} sub={t('settings.account.signOut.sub')}>
          <Button
            small
            busy={isBusy('signOut')}
            test="sign-out"
            onClick={() => run('signOut', ravvel.account.signOut, failure)}
          >
            {t(isBusy('signOut') ? 'settings.account.signOut.busy' : 'settings.account.signOut.title')}
          </Button>
        </SettingRow>
        <SettingRow
          title={t('settings.account.signOutEverywhere.title')}
          sub={t('settings.account.signOutEverywhere.sub')}
        >
          <Button
            small
            busy={isBusy('everywhere')}
            test="sign-out-everywhere"
            onClick={() => run('everywhere', ravvel.me.signOutEverywhere, failure)}
          >
            {t('settings.account.signOutEverywhere.title')}
          </Button>
        </SettingRow>
        {deleteAt === null && (
          <SettingRow red title={t('settings.account.deleteTitle')} sub={t('settings.account.deleteSub')}>
            <Button small test="account-delete" disabled={!deletion.value} onClick={() => setDeleting(true)}>
              {t('common.delete')}
            </Button>
          </SettingRow>
        )}
      </SettingGroup>
      {deletion.error && (
        <LoadFailure message={deletion.error.message} onRetry={deletion.again} test="account-unread" />
      )}
      <OutcomeLine of={actions} test="account-line" />
      {isDeleting && email && (
        <TypeToConfirmDialog
          title={t('settings.account.deleteTitle')}
          sentence={
            blockers.length
              ? t('settings.account.deleteDialog.blocked', {
                  count: blockers.length,
                  names: namesTogether(blockers.map((it) => it.name)),
                })
              : t('settings.account.deleteDialog.body')
          }
          blocked={blockers.length > 0}
          field={t('settings.account.deleteDialog.confirmLabel', { email })}
          expected={[email]}
          button={t('settings.account.deleteTitle')}
          busyButton={t('settings.account.deleting')}
          cancel={t('settings.account.keepAccount')}
          act={ravvel.me.scheduleDeletion}
          failure={t('settings.account.deleteDialog.failed')}
          onClose={() => setDeleting(false)}
          onDone={() => {
            // Closing the dialog alone would leave the old state on the page. The second call
            // fetches the new one, whose `deleteAt` brings up the banner and removes the delete
            // row.
            setDeleting(false)
            deletion.again()
          }}
          test="account-delete"
          dialogTest="account-delete-dialog"
        />
      )}
    </>
  )
}

/**
 * Day and time joined by a message, so that each language can order them its own way.
 */
const moment = (time: number): string =>
  t('settings.account.deleteDialog.dateTime', { date: shortDay(time), time: clockTime(time) })

/**
 * Names this device and counts the others: 1 gives the name alone, 3 gives the name with a count
 * of 2. A count of 0 also gives the name. Null never gets here, since the row is left out then.
 */
function devicesValue(count: number): string {
  const device = thisDeviceName(ravvel.platform)
  return count > 1 ? t('settings.account.devicesMore', { device, count: count - 1 }) : device
}
