/*
 * Tells which calls become notes and holds the switch for sending those notes to the guests. The
 * list of applications is fixed text that needs no settings, so it is drawn at once, and the
 * switch joins it when the settings have loaded. A failed save is dropped without a message, and
 * the switch goes by the settings and not by the click.
 */
import { t } from '../../../shared/i18n'
import { ravvel } from '../../kit/bridge'
import { Toggle } from '../../kit/controls'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import { osOf } from '../../kit/shortcut-rules'
import { useSettings } from '../../kit/use-settings'

/**
 * Each pair is a name and the key of the line below it. The names also serve as React keys, so
 * they must differ, while two of them may share a line.
 */
const APPS = [
  ['Zoom', 'settings.meetings.app.generic'],
  ['Google Meet', 'settings.meetings.app.googleMeet'],
  ['Microsoft Teams', 'settings.meetings.app.generic'],
] as const

/** Which calls become notes, and whether the notes go out to the guests. */
export function MeetingsPage() {
  const { value: settings, save } = useSettings()
  const title = t('settings.meetings.sendToAttendees.title')
  return (
    <>
      <p className="settings-lead" data-test="meetings-later">
        {t(`settings.meetings.lead.${osOf(ravvel.platform)}`)}
      </p>
      <SettingGroup test="meeting-apps">
        {APPS.map(([name, sub]) => (
          <SettingRow key={name} title={name} sub={t(sub)} value={t('settings.meetings.works')} />
        ))}
      </SettingGroup>
      {settings && (
        <SettingGroup heading={t('settings.meetings.notesHeading')} test="meeting-notes-send-card">
          <SettingRow
            title={title}
            sub={t('settings.meetings.sendToAttendees.sub')}
            test="send-notes-to-attendees-row"
          >
            <Toggle
              label={title}
              on={settings.sendNotesToAttendees}
              onChange={(sendNotesToAttendees) => void save({ sendNotesToAttendees }).catch(() => {})}
              test="send-notes-to-attendees"
            />
          </SettingRow>
        </SettingGroup>
      )}
    </>
  )
}
