export type HomeTimeRange = 'week' | 'month' | 'all'

export interface HomeView {
  greeting: string
  date: string
  hotkey: string
  nextMeeting: CalendarEventView | null
  preferredRange: HomeTimeRange
  dictated: boolean
  words: number
}

export type CalendarEventView = { id: string; title: string } & Record<string, unknown>

export interface InsightsView {
  dictationCount: number
  totalWords: number
}
