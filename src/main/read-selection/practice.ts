import type { SetupListen } from '../../shared/records/setup'
import type { BarReader } from './reader'
import type { SelectionBridge } from './selection-bridge'

export interface ListenPracticeDeps {
  reader: Pick<BarReader, 'active' | 'view' | 'toast' | 'start' | 'stop'>
  selection: Pick<SelectionBridge, 'stash'>
  /** What is selected in the setup's window; null while there is none. */
  selected: () => Promise<string> | null
  tell(state: SetupListen): void
  log(line: string): void
}

/** Lets people try the Listen shortcut on a text of the setup's own. */
export class ListenPractice {
  private isArmed = false
  private text = ''
  /** The practice is what is heard, or about to be. */
  private isReading = false

  constructor(private readonly deps: ListenPracticeDeps) {}

  /** What was begun here ends with it. */
  arm(on: boolean): void {
    this.isArmed = on
    if (on) return
    if (this.isReading) this.deps.reader.stop()
    this.isReading = false
    this.text = ''
  }

  /** Takes the shortcut when it is meant for the setup, and answers whether it was. */
  begin(): boolean {
    const { reader, selected } = this.deps
    const selection = this.isArmed && !reader.active && selected()
    if (!selection) return false
    void this.read(selection)
    return true
  }

  stop(): void {
    if (this.isArmed) this.deps.reader.stop()
  }

  /** The reader got on. */
  follow(): void {
    if (!this.isArmed) return
    const { view, toast } = this.deps.reader
    if (!view) this.isReading = false
    const { status = 'idle', progress = 0 } = view ?? {}
    const problem = toast?.kind === 'noSelection' ? 'noSelection' : 'failed'
    this.deps.tell({ status, progress, text: this.text, ...(!view && toast && { problem }) })
  }

  private async read(selection: Promise<string>): Promise<void> {
    const { reader, selection: bridge, log } = this.deps
    this.text = (await selection.catch(() => '')).trim()
    if (!this.isArmed) return
    this.isReading = true
    log(`setup Listen practice: reading ${this.text.length} selected characters`)
    bridge.stash(Promise.resolve({ event: 'selection', text: this.text, editable: false }))
    reader.start({ readAlong: false })
  }
}
