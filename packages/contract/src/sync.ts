import * as z from 'zod'
import { LISTEN_FAVICON_URL_MAX_CHARS, LISTEN_MAX_CHARS } from './listen'
import { StyleCategory, Tone } from './styles'
import { count, id, record, text, time } from './values'

/** `live` answers an event stream; the data of each of its events is a `LiveMessage`. */
export const SYNC_PATHS = {
  push: '/v1/sync/push',
  pull: '/v1/sync/pull',
  promote: '/v1/sync/promote',
  live: '/v1/sync/live',
} as const

/** The space of the person's own settings; every other space is a workspace's id. */
export const PERSON_SPACE = 'person'

/** The tables that sync. */
export const SyncEntity = z.enum([
  'dictation',
  'word',
  'snippet',
  'style',
  'setting',
  'folder',
  'note',
  'listen_item',
])
export type SyncEntity = z.infer<typeof SyncEntity>

/** The tables whose rows can be shared into a workspace. */
export const ShareableEntity = SyncEntity.extract(['word', 'snippet', 'folder', 'note'])
export type ShareableEntity = z.infer<typeof ShareableEntity>

export const Visibility = z.enum(['private', 'shared'])
export type Visibility = z.infer<typeof Visibility>

/** "people": the owner and the members listed in `shared_with`. */
export const NoteVisibility = z.enum(['private', 'people', 'shared'])
export type NoteVisibility = z.infer<typeof NoteVisibility>

export const RejectReason = z.enum(['not_member', 'not_owner', 'role', 'invalid', 'clock_ahead'])
export type RejectReason = z.infer<typeof RejectReason>

/**
 * A hybrid logical clock stamp: wall-clock milliseconds, a counter and the node that made it.
 * Both numbers have a fixed width, so comparing stamps as text (`<`, never by locale) orders them in time.
 */
export const Hlc = z.string().regex(/^[0-9a-f]{12}-[0-9a-f]{4}-[0-9A-Za-z-]{1,64}$/)
export type Hlc = z.infer<typeof Hlc>

const personalColumns = {
  id,
  owner_id: id,
  created_at: time,
  updated_at: time,
  deleted_at: time.nullable(),
  hlc: Hlc,
}
const columns = { ...personalColumns, workspace_id: id.nullish() }
const people = z.array(id).max(200)

/** The columns of each table's rows. A row keeps columns that aren't listed: other devices may know them. */
export const SYNC_ROWS = {
  dictation: z.looseObject({
    ...columns,
    device_id: z.string(),
    raw_text: z.string(),
    formatted_text: z.string(),
    duration_ms: count,
    word_count: count,
    saved_ms: count,
    /** A recording stays on its device. */
    audio_path: z.null().optional(),
  }),
  word: z.looseObject({ ...columns, text: text(1, 100), visibility: Visibility }),
  snippet: z.looseObject({
    ...columns,
    phrase: text(1, 100),
    expansion: text(1, 10_000),
    visibility: Visibility,
  }),
  style: z.looseObject({ ...columns, kind: StyleCategory, tone: Tone, options: z.string() }),
  setting: z.looseObject({
    ...personalColumns,
    /** Null for a setting of the whole account. */
    device_id: z.string().nullable(),
    key: text(1, 200),
    value: z.string(),
  }),
  folder: z.looseObject({ ...columns, name: text(1, 200), visibility: Visibility }),
  note: z.looseObject({
    ...columns,
    kind: z.enum(['meeting', 'voice']),
    title: z.string(),
    visibility: NoteVisibility,
    shared_with: people.nullish(),
  }),
  listen_item: z.looseObject({
    ...columns,
    title: z.string(),
    body_text: text(0, LISTEN_MAX_CHARS),
    favicon_url: text(0, LISTEN_FAVICON_URL_MAX_CHARS).nullish(),
    /** A `ListenEmail`, sent back exactly as it came. */
    email: z.record(z.string(), z.unknown()).nullish(),
    original_title: z.string().nullish(),
  }),
} satisfies Record<SyncEntity, z.ZodType>

/**
 * A column that names the version which a changed row was made from, beside the row's own stamp: older applications hand
 * on columns that they don't know, and then the two don't fit any more.
 */
export const MADE_FROM = 'made_from'

/** `version`: the stamp of the row as its device had it from the service; empty for a new row. */
export const madeFrom = (hlc: Hlc, version: string) => ({ [MADE_FROM]: { hlc, version } })

/**
 * Whether a changed row may take the place of the version with the stamp `present`: it comes later, and was made from
 * that version. The device doesn't matter: two computers that were set up from one folder count as the same.
 */
export function follows(row: Record<string, unknown>, present: Hlc): boolean {
  const hlc = String(row.hlc)
  if (hlc <= present) return false
  const from = row[MADE_FROM] as { hlc?: unknown; version?: unknown } | null | undefined
  if (from?.hlc !== hlc) return true
  return from.version === present
}

const row = z.record(z.string(), z.unknown())

/** One change from a device's outbox. */
export const SyncChange = record(() => ({
  entity: SyncEntity,
  id,
  /** Null for the person's own layer. */
  workspaceId: id.nullable(),
  op: z.enum(['upsert', 'delete']),
  hlc: Hlc,
  row,
}))
export type SyncChange = z.infer<typeof SyncChange>

export const PushRequest = record(() => ({ changes: z.array(SyncChange).max(500) }))
export type PushRequest = z.infer<typeof PushRequest>

/** A row as the service holds it. */
export const SyncRow = record(() => ({
  /** Its place in the service's order of changes. */
  seq: count,
  entity: SyncEntity,
  id,
  workspaceId: id.nullable(),
  ownerId: id,
  hlc: Hlc,
  deleted: z.boolean(),
  /** It was shared with this person and no longer is: the device removes it. */
  gone: z.boolean().optional(),
  row: row.nullable(),
}))
export type SyncRow = z.infer<typeof SyncRow>

export const PushResult = record(() => ({
  entity: SyncEntity,
  id,
  status: z.enum(['applied', 'stale', 'rejected']),
  reason: RejectReason.optional(),
  /** For a rejection: the version that this person may see, or null when they may hold none. */
  current: SyncRow.nullish(),
}))
export type PushResult = z.infer<typeof PushResult>

export const PushResponse = record(() => ({ results: z.array(PushResult), serverTime: time }))
export type PushResponse = z.infer<typeof PushResponse>

export const PullRequest = record(() => ({
  /** Where the device stands in each space. */
  cursors: z.record(z.string(), count),
  limit: z.int().min(1).max(500).optional(),
  /** Spaces never pulled come newest row first, and their cursor moves to the latest change at once. */
  recent: z.boolean().optional(),
  /** Asks for the rows below each space's `backfillBefore`, newest first. */
  backfill: z.record(z.string(), z.int().positive()).optional(),
}))
export type PullRequest = z.infer<typeof PullRequest>

/** A workspace that the person belongs to. */
export const SyncWorkspace = record(() => ({
  id,
  name: z.string(),
  role: z.enum(['owner', 'admin', 'member']),
  kind: z.enum(['personal', 'team']),
}))
export type SyncWorkspace = z.infer<typeof SyncWorkspace>

export const PullSpace = record(() => ({
  space: z.string(),
  /** Null for `PERSON_SPACE`. */
  workspace: SyncWorkspace.nullable(),
  changes: z.array(SyncRow),
  cursor: count,
  /** Pull again: more rows wait. */
  more: z.boolean(),
  /** The cursor is older than deletions that the service has forgotten: start this space anew. */
  reset: z.boolean().optional(),
  /** Older rows wait below this `seq`; null once the oldest has arrived. */
  backfillBefore: count.nullish(),
}))
export type PullSpace = z.infer<typeof PullSpace>

export const PullResponse = record(() => ({
  spaces: z.array(PullSpace),
  /** Spaces that the device asked about and the person no longer belongs to. */
  removed: z.array(z.string()),
  serverTime: time,
}))
export type PullResponse = z.infer<typeof PullResponse>

/** Shares a row into a workspace, or takes it back. */
export const PromoteSyncRowRequest = record(() => ({
  entity: ShareableEntity,
  id,
  /** Null or absent to take it back. */
  workspaceId: id.nullish(),
  visibility: NoteVisibility,
  /** The members that a note is shared with, for "people". */
  sharedWith: people.optional(),
  /** Files the note into a folder on the way. */
  folderId: id.nullish(),
}))
export type PromoteSyncRowRequest = z.infer<typeof PromoteSyncRowRequest>

export const PromoteSyncRowResponse = record(() => ({ row: SyncRow, serverTime: time }))
export type PromoteSyncRowResponse = z.infer<typeof PromoteSyncRowResponse>

/** The service's notice that spaces changed. */
export const LiveMessage = record(() => ({ type: z.literal('poke'), spaces: z.array(z.string()) }))
export type LiveMessage = z.infer<typeof LiveMessage>
