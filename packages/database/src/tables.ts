import type { SyncEntity } from '@ravvel/contract/sync'

export type ColumnType = 'text' | 'integer' | 'json'
type Columns = Record<string, ColumnType>

interface Table {
  /** What travels to the person's other devices, besides the columns that every table has. */
  synced: Columns
  /** What stays in this file. */
  local?: Columns
  /** What stands in these columns once the row is deleted. The rest of it stays, so that other devices hear of it. */
  emptied?: Record<string, string | null>
  /** Two rows that agree in these columns are one thing, written on two devices: the later one stays. */
  twins?: string[]
}

/** For columns that must hold a character. */
const NOTHING = '-'

/** Begins the `device_id` of what was said to another application: the person is told that this history stays here. */
export const IMPORTED = 'imported:'
export const isImported = (row: { device_id?: unknown }) => String(row.device_id).startsWith(IMPORTED)
export const IS_IMPORTED = `device_id LIKE '${IMPORTED}%'`

/**
 * Long texts stand last: SQLite then reads the columns before them without touching the texts. A column that is added
 * here comes into existing files when they open; one that follows from others is empty there until a step fills it.
 */
const tables = {
  dictation: {
    synced: {
      device_id: 'text',
      language: 'text',
      app_name: 'text',
      app_bundle_id: 'text',
      style_kind: 'text',
      duration_ms: 'integer',
      word_count: 'integer',
      saved_ms: 'integer',
      raw_text: 'text',
      formatted_text: 'text',
    },
    local: { audio_path: 'text', search_text: 'text' },
    emptied: { raw_text: '', formatted_text: '' },
  },
  word: {
    synced: { visibility: 'text', text: 'text' },
    local: { folded: 'text' },
    emptied: { text: NOTHING },
    twins: ['visibility', 'text'],
  },
  snippet: {
    synced: { visibility: 'text', phrase: 'text', expansion: 'text' },
    local: { folded: 'text' },
    emptied: { phrase: NOTHING, expansion: NOTHING },
    twins: ['visibility', 'phrase', 'expansion'],
  },
  style: {
    synced: { kind: 'text', tone: 'text', options: 'text' },
    twins: ['kind'],
  },
  setting: {
    synced: { device_id: 'text', key: 'text', value: 'text' },
    twins: ['key', 'device_id'],
  },
  folder: { synced: { visibility: 'text', name: 'text' }, emptied: { name: NOTHING } },
  note: {
    synced: {
      kind: 'text',
      visibility: 'text',
      shared_with: 'json',
      folder_id: 'text',
      started_at: 'integer',
      ended_at: 'integer',
      title: 'text',
      body_text: 'text',
      transcript: 'text',
    },
    local: { written_words: 'integer', search_text: 'text' },
    emptied: { title: '', body_text: '', transcript: '' },
  },
  listen_item: {
    synced: {
      word_count: 'integer',
      position_chars: 'integer',
      finished_at: 'integer',
      // Of the whole book, of whose text the item holds only the beginning.
      book_words: 'integer',
      book_chars: 'integer',
      title: 'text',
      original_title: 'text',
      source_url: 'text',
      favicon_url: 'text',
      email: 'json',
      body_text: 'text',
    },
    local: { body_length: 'integer', search_text: 'text' },
    // Its address tells the service which book went with it.
    emptied: { title: '', original_title: null, favicon_url: null, email: null, body_text: '' },
  },
} satisfies Record<SyncEntity, Table>

export const TABLES: Record<SyncEntity, Table> = tables

/** A deleted row without what somebody wrote in it, whoever deleted it; any other as it is. */
export const withoutDeleted = <Row extends { deleted_at?: unknown }>(entity: SyncEntity, row: Row): Row =>
  row.deleted_at == null ? row : { ...row, ...TABLES[entity].emptied }

export type DictationColumn = keyof (typeof tables.dictation.synced & typeof tables.dictation.local)

export const ENTITIES = Object.keys(TABLES) as SyncEntity[]

export const ROW_COLUMNS: Columns = {
  id: 'text',
  owner_id: 'text',
  workspace_id: 'text',
  created_at: 'integer',
  updated_at: 'integer',
  deleted_at: 'integer',
  hlc: 'text',
}

/** Columns that other devices know and this version doesn't: kept and handed on as one JSON object. */
export const OTHER_COLUMNS = 'other_columns'

/** The columns of a table, in the order in which they stand. */
export function columnsOf(entity: SyncEntity): Columns {
  const { synced, local } = TABLES[entity]
  return { ...ROW_COLUMNS, ...synced, ...local, [OTHER_COLUMNS]: 'text' }
}
