import { useState } from 'react'
import { t } from '../../../shared/i18n'
import type { PublicSettings, SettingsPatch } from '../../../shared/records/settings'
import { ravvel } from '../../kit/bridge'
import { Button, Toggle } from '../../kit/controls'
import { useLive } from '../../kit/live'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import { useSettings } from '../../kit/use-settings'
import { MutedApps } from './muted-apps'
import { meetingNotifications } from './page-values'

/** When meetings are announced, for which applications they aren't, and the calendars that they come from. */
export function NotificationsPage() {
  const { value: settings, save } = useSettings()
  const [problem, setProblem] = useState('')
  if (!settings) return null
  const change = (patch: SettingsPatch) => void save(patch).catch(() => {})
  return (
    <>
      <Meetings settings={settings} change={change} />
      <Calendars onProblem={setProblem} />
      <Preview />
      <p role="alert" className="settings-problem" data-test="notif-error">
        {problem}
      </p>
    </>
  )
}

interface MeetingsProps {
  settings: PublicSettings
  change: (patch: SettingsPatch) => void
}

function Meetings({ settings, change }: MeetingsProps) {
  const { scheduled, autoDetected } = meetingNotifications(settings)
  /** The master switch is on while either kind is; what it had held back is stored as off. */
  const notify = (kinds: { scheduled: boolean; autoDetected: boolean }) =>
    change({
      scheduledMeetingNotifications: kinds.scheduled,
      autoDetectedMeetingNotifications: kinds.autoDetected,
      meetingNotifications: kinds.scheduled || kinds.autoDetected,
    })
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

function Calendars({ onProblem }: { onProblem: (problem: string) => void }) {
  const changes = [ravvel.calendar.onChanged]
  const answer = useLive(ravvel.calendar.get, { changes }).value
  const apple = useLive(ravvel.calendar.appleStatus, { changes })
  const [connecting, setConnecting] = useState(false)
  const google = answer?.ok ? answer : null

  async function connectApple(): Promise<void> {
    setConnecting(true)
    onProblem('')
    await ravvel.calendar.connectApple().then(apple.take, () => {
      onProblem(t('settings.calendar.apple.connectFailed'))
    })
    setConnecting(false)
  }

  async function connectGoogle(): Promise<void> {
    onProblem('')
    const failure = t('settings.calendar.google.connectFailed')
    const result = await ravvel.calendar.connect().catch(() => null)
    if (!result?.ok) onProblem(result?.message || failure)
  }

  const status = apple.value?.status ?? 'notDetermined'
  const connected = t('settings.sources.connected')
  return (
    <SettingGroup heading={t('settings.notifications.calendarsHeading')} test="notif-calendars-card">
      {ravvel.platform === 'darwin' && (
        <SettingRow
          title={t('settings.calendar.apple.title')}
          sub={appleLine(status, apple.value?.eventCount ?? 0)}
          value={status === 'authorized' && connected}
          test="notif-apple-cal"
        >
          {status !== 'authorized' && (
            <Button small busy={connecting} test="notif-connect-apple" onClick={connectApple}>
              {connecting
                ? t('settings.sources.connecting')
                : t(status === 'denied' ? 'settings.sources.openSettings' : 'settings.sources.connect')}
            </Button>
          )}
        </SettingRow>
      )}
      <SettingRow
        title="Google Calendar"
        sub={
          google?.connected
            ? (google.account ?? connected)
            : t(
                google?.configured
                  ? 'settings.notifications.googleCalendarSub'
                  : 'settings.notifications.googleCalendarUnconfigured',
              )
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

function appleLine(status: string, count: number): string {
  if (status === 'authorized') return t('settings.calendar.apple.connectedEvents', { count })
  return t(status === 'denied' ? 'settings.calendar.apple.denied' : 'settings.notifications.appleCalendarSub')
}

const SHOWING_MS = 300

/** Shows the prompt that announces a meeting, with a made-up one. */
function Preview() {
  const [showing, setShowing] = useState(false)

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
