import type { BrowserWindow } from 'electron'
import { READY_VIEW } from '../../shared/ipc'
import type { BarToast, BarView } from '../../shared/records/bar'
import type { Settings } from '../../shared/records/settings'
import { formatKeycaps, hotkeyLabel } from '../../shared/shortcuts'
import type { BarReading } from '../read-selection/reader'
import type { OpenWindows } from './open-windows'
import { push } from './push'

export interface BarParts {
  dictation: BarView
  settings: Pick<Settings, 'hotkey' | 'shortcuts'>
  platform: string
  /** The notice of words that were just learned. */
  learned: BarToast | null
  reading: BarReading
}

/** A dictation wins over everything; at rest, words just learned win over reading aloud. */
export function composeBar({ dictation, settings, platform, learned, reading }: BarParts): BarView {
  const view: BarView = {
    ...dictation,
    hotkey: hotkeyLabel(settings.hotkey, platform),
    listenKeys: formatKeycaps(settings.shortcuts.listen, platform),
  }
  if (view.phase !== 'ready' || view.toast) return view
  if (learned) return { ...view, toast: learned }
  if (reading.view) return { ...view, phase: 'reading', read: reading.view }
  return reading.toast ? { ...view, toast: reading.toast } : view
}

const ERROR_TOASTS = ['failed', 'noMic', 'secure', 'nothingHeard']
const FAILURE_TOASTS = [...ERROR_TOASTS, 'noSelection']

export interface BarDeps {
  windows: Pick<OpenWindows, 'bar' | 'setup' | 'broadcast'>
  settings(): Settings
  learned(): BarToast | null
  reading(): BarReading
  /** For those who can't see the bar. */
  tellFailure(text: string): void
}

/** Keeps the floating bar's page up to date. */
export class Bar {
  /** What the dictation wants to show. */
  dictation: BarView = READY_VIEW
  /** Test runs: a whole view in place of the live one, or a look for it. */
  preview: BarView | null = null
  look: BarView['preview'] | null = null

  private lastError: string | null = null
  private lastFailure: string | null = null

  constructor(private readonly deps: BarDeps) {}

  compose(): BarView {
    const { settings, learned, reading } = this.deps
    return composeBar({
      dictation: this.dictation,
      settings: settings(),
      platform: process.platform,
      learned: learned(),
      reading: reading(),
    })
  }

  readonly send = (): void => {
    const { windows } = this.deps
    const view = this.compose()
    this.countError(view)
    this.tellFailure(view)
    this.sendTo(windows.bar, view)
    // The setup's cards follow the dictation alone.
    push(windows.setup, 'barView', this.dictation)
  }

  private sendTo(window: BrowserWindow | null, view: BarView): void {
    push(window, 'barView', this.preview ?? (this.look ? { ...view, preview: this.look } : view))
  }

  /** One error shown is one error counted, however often its view is sent. */
  private countError({ phase, toast }: BarView): void {
    const code = toast && ERROR_TOASTS.includes(toast.kind) ? toast.kind : null
    if (code && code !== this.lastError) {
      const isListen = phase === 'reading' || toast === this.deps.reading().toast
      this.deps.windows.broadcast('analyticsError', { area: isListen ? 'listen' : 'dictation', code })
    }
    this.lastError = code
  }

  private tellFailure({ toast }: BarView): void {
    const text = toast && FAILURE_TOASTS.includes(toast.kind) ? toast.text : null
    if (text && text !== this.lastFailure) this.deps.tellFailure(text)
    this.lastFailure = text
  }
}
