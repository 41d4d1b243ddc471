/*
 * Lists the sources of names and titles, with Apple's calendar in a card of its own on a Mac.
 * Google and Apple can be connected here; the other sources are drawn with a disabled button.
 * `useCalendars` is given the page's `actions`, and both are spread into the calendar rows, so the
 * rows, the busy states and the outcome line at the bottom work from the same state. The last card
 * sums up the meeting notifications and leads to their page.
 */
import type { ReactNode } from 'react'
import { t } from '../../../shared/i18n'
import { type Brand, BrandTile, brandName } from '../../kit/app-icon'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { Icon } from '../../kit/icons'
import { LoadFailure } from '../../kit/loaded'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import { useSettings } from '../../kit/use-settings'
import { notificationsSummary } from './page-values'
import type { SettingsPageProps } from './pages'
import { type Actions, OutcomeLine, useActions } from './use-actions'
import { appleAction, appleLine, type Calendars, useCalendars } from './use-calendars'
import { WaitingButton } from './waiting-button'

/**
 * `satisfies` checks the names against `Brand` but keeps them literal, so that `Source` is just
 * these seven. The order is that of the rows.
 */
const SOURCES = ['gmail', 'googleCalendar', 'slack', 'github', 'linear', 'notion', 'zoom'] satisfies Brand[]
type Source = (typeof SOURCES)[number]

/** What tells Ravvel of the people, titles and names that dictations and notes are about. */
export function SourcesPage({ open }: SettingsPageProps) {
  const { value: settings } = useSettings()
  const actions = useActions()
  const calendars = useCalendars(actions)
  const { google, problem } = calendars
  const others = SOURCES.filter((it) => it !== 'googleCalendar')
  // Until the settings are read, the text for both kinds stands in, so the row needn't wait for
  // them.
  const summary = settings ? notificationsSummary(settings) : t('settings.notifications.summary.both')
  // A connected Google Calendar moves to the top; otherwise it stays second, after Gmail. It gets
  // its own row while its state is unknown, when it is configured or when it is connected. If it
  // is known to be neither configured nor connected, it falls to the disabled row that the other
  // sources have. A failed look is told below the list, with a retry that calls `look`.
  return (
    <>
      {ravvel.platform === 'darwin' && <AppleCalendar {...calendars} {...actions} />}
      <SettingGroup test="sources-list">
        {(google?.connected ? (['googleCalendar', ...others] as const) : SOURCES).map((source) =>
          source === 'googleCalendar' && (google === null || google.configured || google.connected) ? (
            <GoogleCalendar key={source} {...calendars} {...actions} />
          ) : (
            <SourceRow
              key={source}
              source={source}
              sub={t('settings.sources.notConnectable', { fact: t(`settings.sources.${source}.desc`) })}
            >
              <Button
                small
                disabled
                title={t('settings.sources.cannotConnectYet')}
                aria-label={`${t('settings.sources.connect')}: ${brandName(source)}`}
              >
                {t('settings.sources.connect')}
              </Button>
            </SourceRow>
          ),
        )}
      </SettingGroup>
      {problem && <LoadFailure message={problem} onRetry={calendars.look} test="sources-unread" />}
      <SettingGroup test="meeting-detection-settings">
        <SettingRow
          title={t('settings.notifications.heading')}
          sub={t('settings.sources.notificationsSummary', { summary })}
          test="meeting-notifications-row"
        >
          <Button small test="sources-open-notifications" onClick={() => open('notifications')}>
            {t('settings.sources.configure')}
          </Button>
        </SettingRow>
      </SettingGroup>
      <OutcomeLine of={actions} test="sources-problem" />
    </>
  )
}

/**
 * The test id follows the source, except that `googleCalendar` becomes `source-google-calendar`.
 */
const SourceRow = ({ source, sub, children }: { source: Source; sub: string; children: ReactNode }) => (
  <SettingRow
    icon={<BrandTile brand={source} size={28} />}
    title={brandName(source)}
    sub={sub}
    test={`source-${source === 'googleCalendar' ? 'google-calendar' : source}`}
  >
    {children}
  </SettingRow>
)

/**
 * Draws one of three states, and their order matters: connected is asked first, so a connection
 * that has come through wins over a wait that is still marked.
 */
function GoogleCalendar(props: Calendars & Actions) {
  const { google, isWaiting, isBusy, look, connectGoogle, disconnectGoogle } = props
  const name = brandName('googleCalendar')
  if (google?.connected)
    return (
      <SourceRow source="googleCalendar" sub={google.account ?? t('settings.sources.connected')}>
        <Button
          small
          busy={isBusy('google')}
          aria-label={`${t('settings.sources.disconnect')}: ${name}`}
          test="calendar-disconnect"
          onClick={disconnectGoogle}
        >
          {t('settings.sources.disconnect')}
        </Button>
      </SourceRow>
    )
  // The person is finishing in the browser, so the button doesn't connect again but looks whether
  // the calendar has been connected meanwhile.
  if (isWaiting)
    return (
      <SourceRow source="googleCalendar" sub={t('settings.sources.finishInBrowser')}>
        <WaitingButton onPress={look} />
      </SourceRow>
    )
  // Null means that the state hasn't been read, and connecting waits for it; the row is drawn all
  // the same, so that the list doesn't jump.
  return (
    <SourceRow source="googleCalendar" sub={t('settings.sources.googleCalendar.desc')}>
      <Button
        small
        disabled={google === null}
        busy={isBusy('google')}
        aria-label={`${t('settings.sources.connect')}: ${name}`}
        test="calendar-connect"
        onClick={connectGoogle}
      >
        {t('settings.sources.connect')}
      </Button>
    </SourceRow>
  )
}

/**
 * Once access is authorized, the button that reads "connected" looks at the calendar again when
 * pressed. In any other status it connects, and `appleAction` words it by the status and by
 * whether the action is running.
 */
function AppleCalendar({ apple, lookAtApple, connectApple, isBusy }: Calendars & Actions) {
  return (
    <SettingGroup test="source-apple-calendar-card">
      <SettingRow
        icon={<Icon name="calendar" />}
        title={t('settings.calendar.apple.title')}
        sub={appleLine(apple, t('settings.sources.appleCalendarSub'))}
        test="source-apple-calendar"
      >
        {apple.status === 'authorized' ? (
          <Button small test="apple-calendar-refresh" onClick={lookAtApple}>
            {t('settings.sources.connected')}
          </Button>
        ) : (
          <Button small busy={isBusy('apple')} test="apple-calendar-connect" onClick={connectApple}>
            {appleAction(apple.status, isBusy('apple'), t('settings.sources.connectApple'))}
          </Button>
        )}
      </SettingRow>
    </SettingGroup>
  )
}
