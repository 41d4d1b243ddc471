/** Meeting notes as the shell uses them. */
export interface Notes {
  /** Whose notes are open. */
  readonly personId: string | null
  /** The meeting that is being recorded. */
  readonly current: { id: string } | null
  /** Opens a person's notes; null closes them. */
  open(personId: string | null): void
  /** Takes over notes of an older format; answers how many. */
  migrate(): Promise<number>
  /** Writes up what an earlier run recorded. */
  resumeLeftovers(): void
  /** The person leaves: a recording stops, and stays on this computer for them. */
  suspend(): Promise<void>
  /** Looks again for calls that are going on. */
  look(): void
  /** Reads the calendars again. */
  refreshCalendar(): void
  sleep(): void
  wake(): void
  dispose(): void
}

export const noNotes: Notes = {
  personId: null,
  current: null,
  open() {},
  migrate: async () => 0,
  resumeLeftovers() {},
  suspend: async () => {},
  look() {},
  refreshCalendar() {},
  sleep() {},
  wake() {},
  dispose() {},
}
