/*
 * Counts permitted events through a `Counter`, holding them in a queue until it is known whether
 * counting is on. `bootAnalytics` subscribes to changes, fetches the boot data and settings, and
 * calls `start`, which settles the state for good and replays the queue. From then on `track` is
 * the gate for events: it checks the event, then the state and the person's choice, before
 * anything is captured. Sign-in goes its own way through `account`, which works only after a start
 * that turned counting on.
 */
import type { AccountView } from '../../shared/records/account'
import type { AnalyticsBoot } from '../../shared/records/app'
import type { PublicSettings, SettingsPatch } from '../../shared/records/settings'
import { type Counter, loadCounter } from './analytics-counter'
import { COUNTED_SETTINGS, isAllowed, isToken, isValidSetting, type Properties } from './analytics-events'
import { ravvel } from './bridge'
import { errorCode, onPageError, reportRendererError } from './errors'
import { readStored, writeStored } from './storage'

export interface AnalyticsStart extends AnalyticsBoot {
  platform: string
  usageAnalytics: boolean
  firstRun: boolean
}

/**
 * Beyond 50 waiting events the newest are dropped, though `track` still answers true for them.
 */
const LONGEST_QUEUE = 50
const INSTALLED_KEY = 'ravvel.analytics.installed'
/**
 * Holds the id of the last launch counted, not a flag, so a page that loads again within one
 * launch doesn't count it twice.
 */
const OPENED_KEY = 'ravvel.analytics.openedLaunch'

/** Counts a small, fixed set of events for people who allow it; what comes before the start waits for it. */
export class AnalyticsClient {
  private counter: Counter | null = null
  /**
   * Leaves 'pending' once, in `start`, and never returns to it. 'off' is final, while 'on' still
   * depends on `optedIn`.
   */
  private state: 'pending' | 'on' | 'off' = 'pending'
  private optedIn = true
  /** What the person chose while the client hadn't started. */
  private chosen: boolean | null = null
  private queue: Array<[event: string, properties: Properties, atOnce: boolean]> = []
  /**
   * Kept up to date even while the person is opted out, so that opting in later can identify them
   * without a new sign-in.
   */
  private person: string | null = null
  private lastScreen = ''
  private facts: Properties = {}

  /**
   * The order matters: the choice is applied first, then the facts are registered, then the launch
   * is counted, and what waited comes last. A second call does nothing.
   */
  start(env: AnalyticsStart, counter: Counter | null): void {
    if (this.state !== 'pending') return
    const queue = this.queue
    // Emptied before the branch, so a client that turns out to be off also lets go of what waited.
    this.queue = []
    if (!env.enabled || !counter) {
      this.state = 'off'
      return
    }
    this.counter = counter
    this.state = 'on'
    // A platform without an entry in `PLATFORMS`, such as 'darwin', is counted as 'macos'.
    this.facts = { platform: PLATFORMS[env.platform] ?? 'macos', app_version: env.appVersion }
    // A choice made while pending is newer than the settings in `env`, so it wins.
    this.optIn(this.chosen ?? env.usageAnalytics, false)
    this.chosen = null
    counter.register(this.facts)
    this.markLaunch(env)
    // Each event passes through `track` again, which drops it if the person has opted out.
    for (const event of queue) this.track(...event)
  }

  get running(): boolean {
    return this.state === 'on' && this.optedIn
  }

  get usageAnalytics(): boolean {
    return this.chosen ?? this.optedIn
  }

  /**
   * True means captured or accepted while pending, false means refused. The check of the event
   * comes before the state, so nothing disallowed enters the queue.
   */
  track(event: string, properties: Properties = {}, atOnce = false): boolean {
    if (!isAllowed(event, properties)) return false
    if (this.state === 'pending') {
      if (this.queue.length < LONGEST_QUEUE) this.queue.push([event, properties, atOnce])
      return true
    }
    if (!this.running) return false
    this.counter!.capture(event, properties, atOnce)
    return true
  }

  screen(name: string): void {
    // The name is remembered only if `track` took it, so a screen shown while opted out can still
    // be counted when it is reported again after opting in.
    if (name !== this.lastScreen && this.track('$screen', { $screen_name: name })) this.lastScreen = name
  }

  settingsChanged(patch: SettingsPatch): void {
    for (const [field, value] of Object.entries(patch)) {
      const [setting, kind] = COUNTED_SETTINGS[field as keyof typeof COUNTED_SETTINGS] ?? []
      // `setUsageAnalytics` counts that setting itself, because its place before or after the
      // switch matters.
      if (!setting || setting === 'usage_analytics') continue
      // `{ language: null }` becomes `dictation_language` with the value 'auto'; null in a setting
      // of another kind goes to `isValidSetting` as it is.
      const counted = value === null && kind === 'lang' ? 'auto' : value
      if (isValidSetting(setting, counted)) this.track('settings_changed', { setting, value: counted })
    }
  }

  onboardingFinished(index: number): void {
    this.track('onboarding_step', { step: 'ready', index, action: 'completed' }, true)
    this.track('onboarding_completed', {}, true)
  }

  /** The person's own choice: turning it off is the last thing counted, turning it on the first. */
  setUsageAnalytics(on: boolean): void {
    // Compared with the pending choice too, so repeating it counts nothing.
    if (on === this.usageAnalytics) return
    const count = () => this.track('settings_changed', { setting: 'usage_analytics', value: on }, !on)
    // Has to run before `follow`, since `track` refuses everything once `optedIn` is false.
    // Turning it on needs the reverse order for the same reason.
    if (!on) count()
    this.follow(on)
    if (on) count()
  }

  /**
   * Applies a choice without counting it as a settings change, which suits changes reported from
   * outside this window.
   */
  follow(on: boolean): void {
    if (this.state === 'pending') {
      this.chosen = on
      // Events from before a no are dropped for good, even if a yes follows before the start.
      if (!on) this.queue = []
      return
    }
    this.chosen = null
    if (on !== this.optedIn) this.optIn(on, true)
  }

  /**
   * Ignored until counting is on, so the account has to be handed over again after `start`. The
   * same person twice does nothing.
   */
  account(account: Pick<AccountView, 'status' | 'personId'>): void {
    if (this.state !== 'on') return
    const person = account.status === 'signedIn' ? account.personId : null
    if (person === this.person) return
    this.person = person
    if (person && this.optedIn) this.counter!.identify(person, this.facts)
    if (!person) {
      this.counter!.reset()
      // The facts are registered again after the reset, so that they are in place for whatever is
      // counted next.
      this.counter!.register(this.facts)
    }
  }

  private optIn(on: boolean, identify: boolean): void {
    this.optedIn = on
    this.counter?.setOptedIn(on)
    if (on && identify && this.person) this.counter?.identify(this.person, this.facts)
  }

  /**
   * The marks are written even if `track` refuses the event. An install by somebody who opted out
   * is therefore not counted later, and neither is one first seen after setup was done.
   */
  private markLaunch({ firstRun, launchId }: AnalyticsStart): void {
    if (!readStored(INSTALLED_KEY)) {
      writeStored(INSTALLED_KEY, '1')
      if (firstRun) this.track('app_installed')
    }
    if (readStored(OPENED_KEY) !== launchId) {
      writeStored(OPENED_KEY, launchId)
      this.track('app_opened')
    }
  }
}

const PLATFORMS: Record<string, string> = { win32: 'windows', linux: 'linux' }

export const analytics = new AnalyticsClient()

/** Counts an error by its area and code, and has the main process write it down. */
export function reportAppError(area: string, code: string, error: unknown): void {
  analytics.track('app_error', { area, code })
  // The raw code goes to `track`, which may refuse it; the written record falls back to 'unknown'
  // and is made either way.
  reportRendererError(area, isToken(code) ? code : 'unknown', error)
}

/** Starts counting once for a window, and keeps following the person's choice and sign-in. */
export async function bootAnalytics(): Promise<void> {
  // Subscribed before the first await, so that errors and choices arriving meanwhile are queued or
  // kept in `chosen`.
  onPageError((error) => reportAppError('renderer', errorCode(error), error))
  ravvel.settings.onChanged((settings) => analytics.follow(settings.usageAnalytics !== false))
  ravvel.analytics.onError(({ area, code }) => analytics.track('app_error', { area, code }))
  ravvel.account.onChanged((account) => analytics.account(account))
  try {
    const [boot, settings] = await Promise.all([ravvel.analytics.boot(), ravvel.settings.get()])
    analytics.start(startOf(boot, settings), boot.enabled ? loadCounter() : null)
    // Asked for after the start, because `account` drops what it is told earlier.
    analytics.account(await ravvel.account.get())
  } catch {
    // If boot data or settings fail, this turns the client off and empties the queue. If only the
    // account request failed, the client has already started and this call changes nothing.
    analytics.start({ ...DISABLED, platform: ravvel.platform }, null)
  }
}

const DISABLED = { enabled: false, appVersion: '', launchId: '', usageAnalytics: false, firstRun: false }

function startOf(boot: AnalyticsBoot, settings: PublicSettings): AnalyticsStart {
  return {
    ...boot,
    platform: ravvel.platform,
    usageAnalytics: settings.usageAnalytics !== false,
    firstRun: !settings.setupDone,
  }
}
