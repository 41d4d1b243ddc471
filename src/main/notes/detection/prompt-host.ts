import { Notification } from 'electron'
import { t } from '../../../shared/i18n'
import type { DetectedMeeting } from '../../../shared/records/meeting'
import { messageOf } from '../../message-of'
import { FloatingPage } from '../../windows/floating-page'
import type { OpenWindows } from '../../windows/open-windows'
import { push } from '../../windows/push'
import { placePrompt } from '../../windows/windows'
import { isSample } from './prompt-actions'

export interface PromptHostDeps {
  windows: OpenWindows
  /** Whether the person wants to be asked at all; a sample shows all the same. */
  isWanted(): boolean
  /** A click on the notification that takes the prompt's place. */
  startNotes(meeting: DetectedMeeting): void
  log(line: string): void
}

/** The card in the corner of the screen that offers notes for a meeting. */
export class PromptHost {
  private meeting: DetectedMeeting | null = null
  /** One that nobody holds is forgotten before it is clicked. */
  private notice: Notification | null = null
  private readonly page: FloatingPage

  constructor(private readonly deps: PromptHostDeps) {
    this.page = new FloatingPage(deps.windows, 'prompt', () =>
      push(this.page.window, 'promptMeeting', this.meeting),
    )
  }

  get shown(): DetectedMeeting | null {
    return this.meeting
  }

  show(meeting: DetectedMeeting): void {
    if (!isSample(meeting) && !this.deps.isWanted()) return
    this.meeting = meeting
    this.page.setInteractive(false)
    this.page
      .show(placePrompt, () => this.meeting !== null)
      .catch((error) => {
        this.deps.log(`floating prompt failed, falling back to OS notification: ${messageOf(error)}`)
        this.notify(meeting)
      })
  }

  /** Follows what becomes of the offer; a sample stays until the person has seen it. */
  follow(meeting: DetectedMeeting | null): void {
    if (!meeting) {
      if (this.meeting && !isSample(this.meeting)) this.hide()
    } else if (this.deps.isWanted()) {
      this.meeting = meeting
      push(this.page.window, 'promptMeeting', meeting)
    }
  }

  hide(): void {
    this.meeting = null
    this.page.hide()
  }

  /** The card grows with what it shows, on the screen where it is. */
  resize(height: number): void {
    const { window } = this.page
    if (window && Number.isFinite(height)) placePrompt(window, height, true)
  }

  setInteractive(on: boolean): void {
    this.page.setInteractive(on)
  }

  private notify(meeting: DetectedMeeting): void {
    if (!Notification.isSupported()) return
    const body =
      meeting.source === 'calendar'
        ? t('main.meeting.notifyStartingSoon')
        : t('main.meeting.notifyCallDetected', { app: meeting.appName })
    this.notice = new Notification({ title: meeting.title, body, silent: true })
    this.notice.on('click', () => this.deps.startNotes(meeting))
    this.notice.show()
  }
}
