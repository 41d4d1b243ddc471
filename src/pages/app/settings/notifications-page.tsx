/*
 * Lets the person set which meeting notices come, connect the two calendars and try out the
 * prompt. Settings are read once at the top and handed down to the meeting rows with a `change`
 * callback, so each switch sends a patch and is drawn from the settings it gets back. The calendar
 * rows go another way: they share one `actions` object with the outcome line at the bottom, which
 * shows what came of those actions. The preview keeps its own state and touches neither.
 */
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import type { PublicSettings, SettingsPatch } from '../../../shared/records/settings'
import { ravvel } from '../../kit/bridge'
import { Button, Toggle } from '../../kit/controls'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import { useSettings } from '../../kit/use-settings'
import { MutedApps } from './muted-apps'
import { meetingNotifications } from './page-values'
import { type Actions, OutcomeLine, useActions } from './use-actions'
import { appleAction, appleLine, useCalendars } from './use-calendars'

/** When meetings are announced, for which applications they aren't, and the calendars that they come from. */
export function NotificationsPage() {
  const { value: settings, save } = useSettings()
  const actions = useActions()
  // Until the settings are read there is nothing to draw. The return stands after both hooks,
  // because React needs the same hooks to run on each render.
  if (!settings) return null
  // A rejected save ends here instead of becoming an unhandled rejection. The patch holds just the
  // fields that change.
  const change = (patch: SettingsPatch) => void save(patch).catch(() => {})
  return (
    <>
      <Meetings settings={settings} change={change} />
      <CalendarRows actions={actions} />
      <Preview />
      <OutcomeLine of={actions} test="notif-error" />
    </>
  )
}

interface MeetingsProps {
  settings: PublicSettings
  change: (patch: SettingsPatch) => void
}

function Meetings({ settings, change }: MeetingsProps) {
  // These are the kinds in effect, not the stored ones: with the master switch off both are false,
  // whatever is stored. Suppose the master is off and both kinds are stored as on. Turning on
  // `scheduled` then writes scheduled true, auto-detected false and master true, so the other kind
  // doesn't come back unasked.
  const { scheduled, autoDetected } = meetingNotifications(settings)
  /** The master switch is on while either kind is; what it had held back is stored as off. */
  const notify = (kinds: { scheduled: boolean; autoDetected: boolean }) =>
    change({
      scheduledMeetingNotifications: kinds.scheduled,
      autoDetectedMeetingNotifications: kinds.autoDetected,
      meetingNotifications: kinds.scheduled || kinds.autoDetected,
    })
  // The name picks both texts and test ids: `autoStart` reads
  // `settings.notifications.autoStart.title` and gives `notif-autostart-row` and
  // `notif-autostart-toggle`. A new name needs a title and a sub text under the same key.
  const row = (
    name: 'scheduled' | 'autoStart' | 'autoDetect',
    on: boolean,
    onChange: (on: boolean) => void,
  ) => {
    const [title, test] = [t(`settings.notifications.${name}.title`), `notif-${name.toLowerCase()}`]
    return (
      <SettingRow title={title} sub={t(`settings.notifications.${name}.sub`)} test={`${test}-row`}>
        <Toggle label={title} on={on} onChange={onChange} test={`${test}-toggle`} />
      </SettingRow>
    )
  }
  return (
    <SettingGroup heading={t('settings.notifications.heading')} test="meeting-notifications-card">
      {row('scheduled', scheduled, (on) => notify({ scheduled: on, autoDetected }))}
      {row('autoStart', settings.autoStartCalendarMeetings, (on) =>
        change({ autoStartCalendarMeetings: on }),
      )}
      {row('autoDetect', autoDetected, (on) => notify({ scheduled, autoDetected: on }))}
      <MutedApps
        muted={settings.silencedMeetingApps}
        disabled={!autoDetected}
        onChange={(silencedMeetingApps) => change({ silencedMeetingApps })}
      />
    </SettingGroup>
  )
}

function CalendarRows({ actions }: { actions: Actions }) {
  const { google, problem, connectGoogle, apple, connectApple } = useCalendars(actions)
  const { isBusy } = actions
  const connected = t('settings.sources.connected')
  // The Google line goes by precedence: the account when connected, then a problem, then a text by
  // configuration. While `google` is still null the usual text stands, since just an explicit
  // `configured: false` brings the unconfigured one, but the button is disabled in both cases. The
  // Apple row is drawn on a Mac alone.
  return (
    <SettingGroup heading={t('settings.notifications.calendarsHeading')} test="notif-calendars-card">
      {ravvel.platform === 'darwin' && (
        <SettingRow
          title={t('settings.calendar.apple.title')}
          sub={appleLine(apple, t('settings.notifications.appleCalendarSub'))}
          value={apple.status === 'authorized' && connected}
          test="notif-apple-cal"
        >
          {apple.status !== 'authorized' && (
            <Button small busy={isBusy('apple')} test="notif-connect-apple" onClick={connectApple}>
              {appleAction(apple.status, isBusy('apple'), t('settings.sources.connect'))}
            </Button>
          )}
        </SettingRow>
      )}
      <SettingRow
        title="Google Calendar"
        sub={
          google?.connected
            ? (google.account ?? connected)
            : (problem ??
              t(
                google?.configured === false
                  ? 'settings.notifications.googleCalendarUnconfigured'
                  : 'settings.notifications.googleCalendarSub',
              ))
        }
        value={google?.connected && connected}
        test="notif-google-cal"
      >
        {!google?.connected && (
          <Button small disabled={!google?.configured} test="notif-connect-google" onClick={connectGoogle}>
            {t('settings.sources.connect')}
          </Button>
        )}
      </SettingRow>
    </SettingGroup>
  )
}

/**
 * Counted from the moment the preview call settles, not from the press: a call that takes 50 ms
 * keeps the button busy for about 350 ms.
 */
const SHOWING_MS = 300

/** Shows the prompt that announces a meeting, with a made-up one. */
function Preview() {
  const [showing, setShowing] = useState(false)

  // A failed call is swallowed, so that the timer starts either way and the button can't stay
  // busy.
  async function show(): Promise<void> {
    setShowing(true)
    await ravvel.prompt.preview().catch(() => {})
    setTimeout(() => setShowing(false), SHOWING_MS)
  }
  return (
    <SettingGroup heading={t('settings.notifications.previewHeading')}>
      <SettingRow
        title={t('settings.notifications.preview.title')}
        sub={t('settings.notifications.preview.sub')}
        test="notif-preview-row"
      >
        <Button small busy={showing} test="notif-preview-btn" onClick={show}>
          {t(showing ? 'settings.notifications.preview.showing' : 'settings.notifications.preview.action')}
        </Button>
      </SettingRow>
    </SettingGroup>
  )
}
