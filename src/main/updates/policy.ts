/*
 * Holds the updater's states and the decisions about them: what the pages are told, when a restart
 * disturbs nobody, and which release notes are worth showing. `quietMoment` judges a snapshot of
 * figures, so the caller gathers them and supplies the clock. `parseNotes` runs raw notes through
 * `textOf` and `plainLines`, then shortens, filters and caps the lines. Nothing here keeps state
 * between calls.
 */
import { WEB_DOMAIN } from '../../shared/build'
import type { UpdateState } from '../../shared/records/app'

/** Where the updater stands. */
export type Update =
  | { state: 'off' }
  | { state: 'checking' }
  | { state: 'available'; version: string; critical: boolean; notes: string[]; manual: true }
  | { state: 'downloading'; version: string; percent: number }
  | ReadyUpdate
  | { state: 'installing'; version: string }
  | { state: 'none'; version: string; checkedAt: number }
  | { state: 'error'; message: string; failures: number }

/** Downloaded and verified, waiting for a moment to install. */
export interface ReadyUpdate {
  state: 'ready'
  version: string
  critical?: true
  notes?: string[]
  readyAt?: number
}

/** The same as the pages see it. */
export function toAppUpdateState(update: Update): UpdateState {
  switch (update.state) {
    case 'off':
      return { state: 'idle' }
    case 'available':
      return {
        state: 'available',
        version: update.version,
        ...(update.critical && { critical: true }),
        manual: true,
      }
    case 'ready':
      return {
        state: 'downloaded',
        version: update.version,
        ...(update.critical && { critical: true }),
        ...(update.notes?.length && { notes: update.notes }),
      }
    // A version or time that is empty or 0 is left out rather than sent.
    case 'none':
      return {
        state: 'upToDate',
        ...(update.version && { version: update.version }),
        ...(update.checkedAt && { checkedAt: update.checkedAt }),
      }
    case 'error':
      return { state: 'error', message: update.message }
    default:
      return update
  }
}

const MINUTE = 60_000
const QUIET_AFTER_MS = 10 * MINUTE
const CRITICAL_QUIET_AFTER_MS = 2 * MINUTE
const CRITICAL_DEADLINE_MS = 60 * MINUTE

export interface Moment {
  now: number
  dictating: boolean
  recordingMeeting: boolean
  listenPlaying: boolean
  noteUnsaved: boolean
  lastAppActivityAt: number
  systemIdleSec: number
  screenLocked: boolean
  critical: boolean
  readySince: number
}

export interface Verdict {
  quiet: boolean
  why: string
}

/** Whether the application may restart now without getting under the person's hands. */
export function quietMoment(moment: Moment): Verdict {
  const { now, critical } = moment
  // The first match wins, so dictating during a recording gives 'dictating' as the reason. None of
  // these yields to a critical deadline.
  const busy = [
    [moment.dictating, 'dictating'],
    [moment.recordingMeeting, 'recording'],
    [moment.listenPlaying, 'listening'],
    [moment.noteUnsaved, 'unsaved-note'],
  ].find(([isSo]) => isSo)
  if (busy) return { quiet: false, why: busy[1] as string }

  // A clock set back could put the last activity in the future; that counts as no idle time.
  const idle = Math.max(0, now - moment.lastAppActivityAt)
  // Past the deadline neither the lock nor the system's idle time matters: a critical update ready
  // for 61 minutes needs one idle minute in the application.
  if (critical && now - moment.readySince >= CRITICAL_DEADLINE_MS) {
    return idle >= MINUTE
      ? { quiet: true, why: 'critical update past its 1-hour deadline' }
      : { quiet: false, why: 'in-use' }
  }
  const needed = critical ? CRITICAL_QUIET_AFTER_MS : QUIET_AFTER_MS
  if (idle < needed) return { quiet: false, why: 'in-use' }
  // A lock replaces the system's idle time, not the application's: 9 idle minutes still aren't
  // enough for an ordinary update.
  if (moment.screenLocked) return { quiet: true, why: 'screen locked' }
  return moment.systemIdleSec * 1000 >= needed
    ? { quiet: true, why: 'person away' }
    : { quiet: false, why: 'person-present' }
}

const MAX_BULLETS = 3
const MAX_BULLET = 110

/** Up to three lines that say something to the person, from notes in Markdown, HTML or plain text. */
export function parseNotes(raw: unknown, version: string): string[] {
  const lines = plainLines(textOf(raw, version))
  const bullets = lines.flatMap((line) => /^[-*•]\s+(.*)/.exec(line)?.[1] ?? [])
  // Lines without a bullet count when there are no bullets at all. The cap comes last, so that
  // rejected lines don't use up its places.
  return (bullets.length > 0 ? bullets : lines).map(tidy).filter(isPublicNote).slice(0, MAX_BULLETS)
}

function textOf(raw: unknown, version: string): string {
  if (!Array.isArray(raw)) return typeof raw === 'string' ? raw : ''
  const notes = raw as Array<{ version?: unknown; note?: unknown }>
  const note = (notes.find((it) => it?.version === version) ?? notes[0])?.note
  return typeof note === 'string' ? note : ''
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': '’', rsquo: '’' }

/**
 * Closing tags and list items become line breaks before the other tags go, or items would run
 * together. Entities are decoded after that, so an escaped tag stays as text instead of being
 * stripped.
 */
function plainLines(text: string): string[] {
  return text
    .replace(/<\/(li|p|h\d)>|<br\s*\/?>/gi, '\n')
    .replace(/<li(\s[^>]*)?>/gi, '\n- ')
    .replace(/<[^>]*>/g, '')
    .replace(/&(amp|lt|gt|quot|#39|rsquo);/gi, (_all, name: string) => ENTITIES[name.toLowerCase()]!)
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && !/^#+\s/.test(line))
}

function tidy(line: string): string {
  const text = line
    .replace(/\*\*|__|`/g, '')
    .replace(/\s+/g, ' ')
    .trim()
  if (text.length <= MAX_BULLET) return text
  // Cuts to 107 characters, then drops the last space and what follows it, so that no word is left
  // in pieces; a text without spaces keeps all 107.
  return `${text.slice(0, MAX_BULLET - 3).replace(/\s+\S*$/, '')}…`
}

/** Words of people who build the application; a line that holds one isn't for those who use it. */
const WORKSHOP_WORDS = [
  'tests?|testing|testflight|ci|lints?|linting|logs?|logging|docs?|documentation|refactor(s|ed|ing)?|evals?|e2e',
  'workflows?|runners?|bump(s|ed)?|chore|merge[ds]?|typecheck|fixtures?|snapshots?|staging|telemetry|debug|prs?',
  'todo|wip|deps|dependency|dependencies|monorepo|codegen|schema|migrations?|harness|benchmarks?|kb-perf',
  'kb-parity|lighthouse|lcp|largest paint|first paint|stylesheet|release notes|changelog|site|landing page|seo',
  'og image|llms\\.txt|styles?\\.css',
  // The tools that this repository is built with.
  'biome|eslint|prettier|npm|pnpm|esbuild|vite|wrangler',
  WEB_DOMAIN.replaceAll('.', '\\.'),
].join('|')

/**
 * None has the `g` flag, with which `test` would remember its position between calls and could
 * miss matches.
 */
const WORKSHOP = [
  /\(#\d+\)/,
  /(^|\s)#\d{2,}/,
  new RegExp(`\\b(${WORKSHOP_WORDS})\\b`, 'i'),
  /[`{}<>]/,
  /\b[a-z]+_[a-z_]+\b/,
  /[\w-]+\.(ts|js|rs|swift|kt|yml|yaml|json|md)\b/,
]

/**
 * 'Bumped deps' fails on a workshop word, 'Faster start' passes.
 */
export function isPublicNote(line: string): boolean {
  const text = line.trim()
  return text.length >= 2 && !WORKSHOP.some((pattern) => pattern.test(text))
}
