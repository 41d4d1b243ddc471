/*
 * Draws the list of Settings: a row for each page with its current value, and between the groups
 * the controls that are changed in place. `useShownSettings` gathers settings, devices, tools,
 * calendars and voices into one object, from which `pageValue` makes each row's text. Until the
 * settings are there an empty column is drawn, and the way back to the row that was opened waits
 * for the same moment. Changes made in the list go through `change`, which handles the accent
 * colour apart from the rest.
 */
import { useEffect } from 'react'
import { t } from '../../../shared/i18n'
import type { PublicSettings, SettingsPatch } from '../../../shared/records/settings'
import { SETTINGS_GROUPS, type SettingsGroup, type SettingsPageName } from '../../../shared/settings-pages'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { catchFocus } from '../../kit/focus'
import { applyAccent } from '../../kit/follow'
import { Icon } from '../../kit/icons'
import { useLive } from '../../kit/live'
import { PermissionBanner, usePermissionNotice } from '../../kit/permission'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import { useSettings } from '../../kit/use-settings'
import { connectedTools } from './ai-tools'
import { Appearance, General } from './list-controls'
import { pageValue, type ShownSettings } from './page-values'
import type { SettingsPageProps } from './pages'
import { useAiTools } from './use-ai-tools'
import { useMicrophones } from './use-microphones'

interface Props extends SettingsPageProps {
  /** The page that the person last had open. */
  cameFrom: SettingsPageName | null
}

/** Every page of Settings with its value, and the settings that need no page of their own. */
export function SettingsHome({ app, open, cameFrom }: Props) {
  const { value: settings, save } = useSettings()
  const shown = useShownSettings(app.account, settings)
  const permission = usePermissionNotice()
  // Comes before the early return, as hooks must, and is told whether the rows are drawn: there is
  // no row to find while the column is empty.
  useWayBack(cameFrom, shown !== null)
  if (!shown || !settings) return <div className="settings-column" />

  const change = (patch: SettingsPatch) => {
    // Applied before the save, so the colour changes at once. If the save fails, the stored accent
    // is read again and applied over it.
    if (patch.accent) applyAccent(patch.accent)
    // The controls show what holds, also when a change has failed.
    save(patch).catch(async () => applyAccent((await ravvel.settings.get()).accent))
  }
  const group = ({ heading, pages }: SettingsGroup) => (
    <SettingGroup heading={t(`settings.group.${heading}`)}>
      {pages.map((page) => (
        <SettingRow
          key={page}
          title={t(`settings.title.${page}`)}
          value={<span className="label">{pageValue(page, shown)}</span>}
          onPress={() => open(page)}
          test={`set-${page}`}
        />
      ))}
    </SettingGroup>
  )
  // Taken apart by position, as other controls stand between the groups. Reordering
  // `SETTINGS_GROUPS` moves them on the screen, and a fifth group wouldn't be drawn without a
  // change here.
  const [dictation, notesAndListen, accountAndData, about] = SETTINGS_GROUPS
  return (
    <div className="settings-column" data-test="settings-list">
      {app.account.notice && (
        <div className="permission-banner" data-test="account-notice">
          <Icon name="warning" />
          <p>{app.account.notice}</p>
          <Button small look="primary" onClick={() => open('account')}>
            {t('settings.list.signIn')}
          </Button>
        </div>
      )}
      {permission && <PermissionBanner key={permission.permission} notice={permission} />}
      {group(dictation)}
      {group(notesAndListen)}
      <Appearance settings={settings} change={change} />
      <General settings={settings} change={change} />
      {group(accountAndData)}
      <SettingGroup heading={t('settings.otherDevices.title')} test="set-other-devices">
        <SettingRow
          title={t('settings.otherDevices.getMobile')}
          value="iPhone · iPad · Android"
          onPress={app.mobile.open}
          test="set-get-mobile"
        />
      </SettingGroup>
      {group(about)}
    </div>
  )
}

/** Whoever comes back to the list finds the row that they opened. */
function useWayBack(cameFrom: SettingsPageName | null, isDrawn: boolean): void {
  // Runs again when `isDrawn` turns true, which is when the rows exist. With `cameFrom` null the
  // selector asks for `set-null`, which no row bears, so nothing is scrolled or focused.
  useEffect(() => {
    const row = document.querySelector<HTMLElement>(`[data-test="set-${cameFrom}"]`)
    if (!isDrawn || !row) return
    row.scrollIntoView({ block: 'center' })
    catchFocus(row)
  }, [cameFrom, isDrawn])
}

/** What the list's values are made of; each is asked for once more whenever it may have changed. */
function useShownSettings(
  account: ShownSettings['account'],
  settings: PublicSettings | null,
): ShownSettings | null {
  const microphones = useMicrophones()
  const tools = useAiTools().value
  const calendar = useLive(ravvel.calendar.get, { changes: [ravvel.calendar.onChanged] }).value
  const apple = useLive(ravvel.calendar.appleStatus, { changes: [ravvel.calendar.onChanged] }).value
  // There is no change event to follow here; the stored voice is passed along instead, so another
  // choice asks for the voices again.
  const voices = useLive(ravvel.listen.voices, {}, settings?.voice ?? '').value
  // Stands after all the hooks, so that their number is the same before and after the settings
  // arrive.
  if (!settings) return null
  // The other sources may still be unread, and then count as nothing: no tools, no calendars, no
  // voice name. `calendars` runs from 0 to 2, one for Google and one for Apple: Google connected
  // and Apple not authorized gives `[true, false]`, which filters down to 1.
  return {
    account,
    settings,
    microphones,
    platform: ravvel.platform,
    tools: connectedTools(tools?.connections ?? []).length,
    calendars: [calendar?.ok && calendar.connected, apple?.status === 'authorized'].filter(Boolean).length,
    voice: voices?.voices.find(({ id }) => id === voices.current)?.name ?? null,
  }
}
