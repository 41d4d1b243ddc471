/*
 * Joins two calendar sources into one object for the settings page. Both are live values that are
 * read again on a calendar change or when the window gets the focus, and their connect and
 * disconnect calls go through the shared run, which reports refusals. Google's connection is
 * finished in the browser, so a successful call only starts a wait that polls until the status
 * says connected; Apple's call answers with the new state itself.
 */
import { useEffect, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { AppleCalendarState, ConnectedCalendar } from '../../../shared/records/calendar'
import { ravvel } from '../../kit/bridge'
import { accepted, onWindowFocus, useLive } from '../../kit/live'
import type { Actions } from './use-actions'

const LOOK_AGAIN_MS = 3000

export interface Calendars {
  /** Null while the service hasn't told. */
  google: ConnectedCalendar | null
  /** Why it can't tell. */
  problem: string | null
  /** The person is connecting it in their browser. */
  isWaiting: boolean
  look: () => void
  connectGoogle: () => Promise<void>
  disconnectGoogle: () => Promise<void>
  apple: AppleCalendarState
  lookAtApple: () => void
  connectApple: () => Promise<void>
}

/** The calendars that meetings come from. */
export function useCalendars({ run }: Actions): Calendars {
  const changes = [ravvel.calendar.onChanged, onWindowFocus]
  const read = () => accepted(ravvel.calendar.get(), t('settings.calendar.google.connectFailed'))
  const { value: google, error, again } = useLive(read, { changes })
  const apple = useLive(ravvel.calendar.appleStatus, { changes })
  const [isWaiting, setWaiting] = useState(false)
  const isConnected = google?.connected === true

  // The wait ends here, when a read reports the connection, and not when connect answers.
  useEffect(() => {
    if (isConnected) setWaiting(false)
  }, [isConnected])
  // While waiting, the status is read every 3000 ms; the cleanup stops the timer when the wait
  // ends or the page goes.
  useEffect(() => {
    if (!isWaiting) return
    const timer = setInterval(again, LOOK_AGAIN_MS)
    return () => clearInterval(timer)
  }, [isWaiting, again])

  return {
    google,
    problem: error?.message ?? null,
    isWaiting,
    look: again,
    async connectGoogle() {
      const failure = t('settings.calendar.google.connectFailed')
      // run answers null for a refusal or for a call that is still out, so the wait starts only
      // after a success.
      if (await run('google', ravvel.calendar.connect, failure)) setWaiting(true)
    },
    async disconnectGoogle() {
      const failure = t('settings.calendar.google.disconnectFailed')
      // Nothing is set by hand after a disconnect; the new state comes from another read.
      if (await run('google', ravvel.calendar.disconnect, failure)) again()
    },
    apple: apple.value ?? { status: 'notDetermined', eventCount: 0 },
    lookAtApple: apple.again,
    async connectApple() {
      // The bridge answers with a bare state, while run expects a result with ok, so the state
      // travels in `now`. A rejection passes through to run, which turns it into the failure
      // sentence.
      const connect = async () => ({ ok: true as const, now: await ravvel.calendar.connectApple() })
      const answer = await run('apple', connect, t('settings.calendar.apple.connectFailed'))
      if (answer) apple.take(answer.now)
    },
  }
}

/** What stands under the name of Apple's calendar; `offer` while it isn't connected. */
export function appleLine({ status, eventCount: count }: AppleCalendarState, offer: string): string {
  // An authorized calendar without events still takes this branch, with a count of 0.
  if (status === 'authorized') return t('settings.calendar.apple.connectedEvents', { count })
  return status === 'denied' ? t('settings.calendar.apple.denied') : offer
}

/** What the button of Apple's calendar does now. */
export function appleAction(
  status: AppleCalendarState['status'],
  isConnecting: boolean,
  connect: string,
): string {
  // Connecting comes before the status, so a denied calendar also shows it while a call is out.
  if (isConnecting) return t('settings.sources.connecting')
  return status === 'denied' ? t('settings.sources.openSettings') : connect
}
