import type { HelperAnswer } from '@ravvel/contract/helper'
import {
  PERMISSION_NAMES,
  type PermissionName,
  type PermissionState,
  type Permissions,
} from '../../shared/records/permissions'
import { HelperError, type HelperManager } from './manager'

/** The helper's own account of the four states. */
export type PermissionSnapshot = Partial<Record<PermissionName, unknown>>

export interface PermissionDeps {
  helper: Pick<HelperManager, 'call' | 'state'>
  platform: string
  /** Its sandbox knows no Accessibility permission, only the two that it is made of. */
  storeEdition: boolean
  /** Test runs: states that stand for the system's until they are asked for. */
  simulated?: Partial<Permissions>
  /** Whether the application on disk was replaced, which costs this copy its permissions. */
  bundleChanged(reason: string): boolean
  openSettings(address: string): void
  onChanged(permissions: Permissions): void
  /** The person allowed or refused the microphone, asked from a window or from the bar. */
  onMicAnswered(answer: 'granted' | 'denied', surface: 'app' | 'bar'): void
  log(line: string): void
}

const STATES: unknown[] = ['granted', 'denied', 'notDetermined', 'restricted']
const REFRESH_TIMEOUT_MS = 2000
const ASK_TIMEOUT_MS = 60_000
const SIMULATED_GRANT_MS = 700

const MAC_PANES: Record<PermissionName, string> = {
  accessibility: 'Privacy_Accessibility',
  inputMonitoring: 'Privacy_ListenEvent',
  postEvents: 'Privacy_Accessibility',
  microphone: 'Privacy_Microphone',
}
const macPane = (name: PermissionName) =>
  `x-apple.systempreferences:com.apple.preference.security?${MAC_PANES[name]}`

/** What the operating system lets the helper do, as the windows show it. */
export class PermissionKeeper {
  current: Permissions = {
    accessibility: 'unknown',
    inputMonitoring: 'unknown',
    postEvents: 'unknown',
    microphone: 'unknown',
  }

  private readonly simulated: Partial<Permissions>
  private lastSnapshot: PermissionSnapshot | null = null
  private micAskedFrom: 'app' | 'bar' = 'app'

  constructor(private readonly deps: PermissionDeps) {
    this.simulated = { ...deps.simulated }
  }

  /** A helper that has just started tells where things stand; that is no change. */
  restart(snapshot: PermissionSnapshot): void {
    this.lastSnapshot = snapshot
    this.current = this.toPermissions(snapshot)
  }

  updatePermissions(snapshot: PermissionSnapshot): void {
    this.lastSnapshot = snapshot
    const next = this.toPermissions(snapshot)
    const lost = (['microphone', 'accessibility', 'inputMonitoring'] as const)
      .filter((name) => this.current[name] === 'granted' && next[name] !== 'granted')
      .join(', ')
    if (lost && this.deps.bundleChanged(`permission flip: ${lost}`)) {
      this.deps.log(`permissions: ignoring ${lost} turning off while the app is being replaced`)
    } else if (PERMISSION_NAMES.some((name) => next[name] !== this.current[name])) {
      this.change(next)
    }
  }

  /** Takes the answer to a permission command; a failed or partial one changes nothing. */
  applyPermissionReply(reply: HelperAnswer<'permissions'> | null): void {
    if (reply?.event !== 'permissions' || PERMISSION_NAMES.some((name) => typeof reply[name] !== 'string'))
      return
    this.updatePermissions(Object.fromEntries(PERMISSION_NAMES.map((name) => [name, reply[name]])))
  }

  async refreshPermissions(): Promise<void> {
    const { helper } = this.deps
    if (helper.state !== 'ready') return
    this.applyPermissionReply(await helper.call('permissions', {}, REFRESH_TIMEOUT_MS).catch(() => null))
  }

  /** The bar's Allow. */
  async askMicrophone(): Promise<void> {
    await this.request('microphone', 'bar')
  }

  /** Asks the person for a permission, in the system's settings where the system asks only once. */
  async request(name: PermissionName, surface: 'app' | 'bar' = 'app'): Promise<Permissions> {
    const { helper, platform, storeEdition, openSettings } = this.deps
    if (name === 'microphone') this.micAskedFrom = surface
    if (this.simulated[name]) {
      this.simulateGrant(name)
      return this.current
    }
    const wasRefused = name === 'microphone' && this.current.microphone === 'denied'
    if (wasRefused && platform !== 'linux') {
      openSettings(platform === 'win32' ? 'ms-settings:privacy-microphone' : macPane(name))
      return this.current
    }
    const asked = storeEdition && name === 'accessibility' ? this.storeStep() : name
    const answer = helper.call('requestPermission', { permission: asked }, ASK_TIMEOUT_MS)
    this.applyPermissionReply(
      await answer.catch((error) => {
        // Linux has no settings to open instead. Whoever takes their time to answer hasn't failed.
        const isThinking = error instanceof HelperError && error.code === 'timeout'
        if (platform === 'linux' && name === 'inputMonitoring' && !isThinking) throw error
        return null
      }),
    )
    const isMissing = asked !== 'microphone' && this.current[asked] !== 'granted'
    if (platform === 'darwin' && isMissing) openSettings(macPane(asked))
    return this.current
  }

  /** Test runs: the person says yes a moment later. */
  simulateGrant(name: PermissionName, state: PermissionState = 'granted'): void {
    setTimeout(() => {
      this.simulated[name] = state
      if (name === 'accessibility') this.simulated.inputMonitoring = state
      this.change(this.toPermissions(this.lastSnapshot ?? {}))
    }, SIMULATED_GRANT_MS)
  }

  toPermissions(snapshot: PermissionSnapshot): Permissions {
    const stateOf = (name: PermissionName): PermissionState =>
      STATES.includes(snapshot[name]) ? (snapshot[name] as PermissionState) : 'unknown'
    const postEvents = stateOf('postEvents')
    return {
      accessibility: this.deps.storeEdition
        ? storeAccessibility(stateOf('inputMonitoring'), postEvents)
        : stateOf('accessibility'),
      inputMonitoring: stateOf('inputMonitoring'),
      microphone: stateOf('microphone'),
      ...this.simulated,
      postEvents,
    }
  }

  private change(next: Permissions): void {
    const before = this.current.microphone
    const { microphone } = next
    this.current = next
    const isAnswer = before !== 'unknown' && before !== microphone
    if (isAnswer && (microphone === 'granted' || microphone === 'denied')) {
      this.deps.onMicAnswered(microphone, this.micAskedFrom)
    }
    this.deps.onChanged(next)
  }

  private storeStep(): PermissionName {
    return this.current.inputMonitoring === 'granted' ? 'postEvents' : 'inputMonitoring'
  }
}

function storeAccessibility(inputMonitoring: PermissionState, postEvents: PermissionState): PermissionState {
  if (inputMonitoring === 'granted') return postEvents === 'granted' ? 'granted' : 'notDetermined'
  return inputMonitoring === 'notDetermined' ? 'notDetermined' : 'denied'
}
