import { formatNumber } from '../../../shared/home/durations'
import type { HomeView, InsightsView } from '../../../shared/records/home'
import { heatColumns, isActive } from './heat-columns'
import { shownTimeRanges } from './time-saved'

/** Which of Home's cards show. */
export interface Layout {
  firstRun: boolean
  top: 'permission' | 'step' | 'next' | null
  savedPanel: boolean
  savedTile: boolean
  activityPanel: boolean
  /** The step that stands as a card among the panels. */
  stepCard: HomeView['step']
  /** The dictate card with the text that was just said into it. */
  practice: boolean
  notesTile: boolean
  listenTile: boolean
}

/** The one thing to do now has the top; a step shows as a row there, or as a card while there is little else. */
export function layoutOf(
  view: HomeView,
  insights: InsightsView | null,
  { hasPermissionNotice, practiceText }: { hasPermissionNotice: boolean; practiceText: string },
): Layout {
  const { step, next } = view
  const saved = shownTimeRanges(view.timeSaved).length > 0
  const active = isActive(heatColumns(view, insights))
  const stepCard = step === 'dictate' || !(saved && active) ? step : null
  const stepRow = step && step !== stepCard ? step : null
  const isTimely = next !== null && next.kind !== 'names'
  const showsRow = stepRow !== null && !isTimely
  const showsNext = next !== null && !showsRow && !(step === 'dictate' && next.kind === 'names')
  const isShown = (it: HomeView['step']) =>
    it === stepCard || (it === stepRow && showsRow && !hasPermissionNotice)
  return {
    firstRun: view.grid === null,
    top: hasPermissionNotice ? 'permission' : showsRow ? 'step' : showsNext ? 'next' : null,
    savedPanel: saved && step !== 'dictate',
    savedTile: saved && step === 'dictate',
    activityPanel: active && step !== 'dictate',
    stepCard,
    practice: practiceText.trim() !== '' && step !== 'dictate',
    notesTile: hasNotes(view) || !isShown('meeting'),
    listenTile: hasListened(view) || !isShown('listen'),
  }
}

export const hasNotes = ({ notesOutcome, totals }: HomeView): boolean => {
  const total = totals.find(({ to }) => to === 'notes')
  return notesOutcome.hasContent || (total !== undefined && total.value !== formatNumber(0))
}

/** "0 min" is nothing, "0.5 h" is something. */
export const hasListened = ({ listenOutcome, totals }: HomeView): boolean => {
  const total = totals.find(({ to }) => to === 'listen')
  return listenOutcome.hasContent || (total !== undefined && !/^0(?![.,\d])/.test(total.value))
}
