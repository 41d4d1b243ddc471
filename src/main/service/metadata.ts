import type { TargetApp } from './dictation'

/** A recording's length as the contract takes it: whole, at least 1, at most the route's limit. */
export const wholeMs = (durationMs: number, most: number): number =>
  Math.min(Math.max(Math.round(durationMs), 1), most)

/** The application, cut to the contract's lengths; nothing without a name. */
export function appMember(app: TargetApp | null | undefined): { app?: TargetApp } {
  if (!app?.name) return {}
  const bundleId = app.bundleId?.slice(0, 255)
  return { app: { name: app.name.slice(0, 200), ...(bundleId && { bundleId }) } }
}

/** So many of the person's words may travel with a dictation. */
export const MOST_WORDS = 2000

export const wordsMember = (words: string[] | undefined): { words?: string[] } =>
  words?.length ? { words: words.slice(0, MOST_WORDS) } : {}
