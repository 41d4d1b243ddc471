import { APP_ID } from '../../shared/build'
import { t } from '../../shared/i18n'
import type { HelperManager } from './manager'

/** The other edition for macOS, by its bundle identifier. */
const APP_STORE = 'inc.ostrel.voice'

/** Decides which of two installed editions owns the key: the one that had it first keeps it. */
class EditionGuard {
  private state: 'unknown' | 'waiting' | 'active' = 'unknown'

  get blocked(): boolean {
    return this.state === 'waiting'
  }

  /** Answers what this call changed. */
  update(otherRuns: boolean): 'blocked' | 'activated' | undefined {
    const next = this.state === 'active' || !otherRuns ? 'active' : 'waiting'
    if (next === this.state) return undefined
    this.state = next
    return next === 'waiting' ? 'blocked' : 'activated'
  }
}

export interface EditionDeps {
  helper: Pick<HelperManager, 'call'>
  platform: string
  storeEdition: boolean
  testing: boolean
  /** Shows the notice; true when the person wants the other edition to quit. */
  askToQuit(notice: string, quit: string, notNow: string): Promise<boolean>
  /** Tries again to start the keys, which checks the edition first. */
  startTap(): Promise<void>
  log(line: string): void
}

const POLL_MS = 3000

/** Keeps the two editions from both answering one press of the key. */
export class EditionWatch {
  private readonly guard = new EditionGuard()
  private readonly other: string
  private poll: NodeJS.Timeout | undefined

  constructor(private readonly deps: EditionDeps) {
    this.other = deps.storeEdition ? APP_ID : APP_STORE
  }

  get blocked(): boolean {
    return this.guard.blocked
  }

  /** Why this edition waits, in the person's language. */
  get notice(): string {
    return t(this.deps.storeEdition ? 'main.edition.directRunning' : 'main.edition.appStoreRunning')
  }

  /** Looks for the other edition; answers whether this one has to wait. */
  async checkEdition(): Promise<boolean> {
    const { helper, platform, testing, log } = this.deps
    if (platform !== 'darwin' || testing) return false
    const answer = await helper.call('runningApps', { bundleIds: [this.other] }, 2000).catch(() => null)
    const change = this.guard.update(answer !== null && answer.running.length > 0)
    if (change === 'blocked') {
      log(`the other Ravvel edition (${this.other}) is running; the key, paste and meetings wait`)
      this.poll = setInterval(() => void this.deps.startTap(), POLL_MS)
      void this.offerToQuit()
    }
    if (change === 'activated' && this.poll) {
      this.stop()
      log('the other Ravvel edition quit; this one takes the key, paste and meetings')
    }
    return this.blocked
  }

  stop(): void {
    clearInterval(this.poll)
    this.poll = undefined
  }

  private async offerToQuit(): Promise<void> {
    const { askToQuit, helper, startTap, log } = this.deps
    if (!(await askToQuit(this.notice, t('main.edition.quitOther'), t('main.dialog.notNow')))) return
    const answer = await helper.call('quitApp', { bundleId: this.other }, 5000).catch(() => null)
    if (answer?.quit !== true) log('the other Ravvel did not quit; quit it from its menu bar icon')
    await startTap()
  }
}
