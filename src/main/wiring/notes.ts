import type { BarView } from '../../shared/records/bar'
import type { LocalNote } from '../../shared/records/notes'
import type { LocalCalendar } from '../channels/service-pages'

/** Meeting notes as the shell uses them. */
export interface Notes {
  /** Whose notes are open. */
  readonly personId: string | null
  /** The id of the note that is being recorded. */
  readonly current: string | null
  readonly localCalendar: LocalCalendar
  /** Opens a person's notes; null closes them. */
  open(personId: string | null): void
  /** Takes over notes of an older format; answers how many. */
  migrate(): Promise<number>
  /** Every note of a workspace, the unfinished ones too. */
  all(workspaceId: string): LocalNote[]
  /** Makes and keeps an empty quick note; null while nobody's notes are open. */
  newQuickNote(): LocalNote | null
  /** Writes up what an earlier run recorded. */
  resume(): void
  /** The person leaves: a recording stops, and stays on this computer for them. */
  suspend(): Promise<void>
  /** Looks again for calls that are going on. */
  refresh(): void
  /** Reads the calendars again. */
  refreshCalendar(): void
  /** Each view of the bar, for a dictation that goes into a quick note. */
  followQuickDictation(view: BarView): void
  /** The recording pill shows while the app window isn't in front. */
  updateNubVisibility(): void
  /** Sends the pill its state again. */
  pushNubState(): void
  /** Takes back the meeting prompt. */
  hidePromptWindow(): void
  /** A recording stops, and is written up after waking. */
  onSystemSleep(): void
  onSystemWake(): void
  /** The person is back, from sleep or from the lock screen: meetings may have passed meanwhile. */
  onSystemResume(): void
  dispose(): void
}

export const noNotes: Notes = {
  personId: null,
  current: null,
  localCalendar: { status: 'notDetermined', eventCount: 0, refresh: async () => {} },
  open() {},
  migrate: async () => 0,
  all: () => [],
  newQuickNote: () => null,
  resume() {},
  suspend: async () => {},
  refresh() {},
  refreshCalendar() {},
  followQuickDictation() {},
  updateNubVisibility() {},
  pushNubState() {},
  hidePromptWindow() {},
  onSystemSleep() {},
  onSystemWake() {},
  onSystemResume() {},
  dispose() {},
}
