import type { SyncEntity } from '@ravvel/contract/sync'
import { DERIVED } from './derived'
import type { Database } from './sqlite'
import { type ColumnType, columnsOf, ENTITIES, OTHER_COLUMNS } from './tables'

/**
 * A dictation's `place` orders History by time and is the table's key, so that every page, and every search through
 * the index of texts, begins just where the last one ended: the time in milliseconds, then 10 bits that keep
 * dictations of one millisecond apart.
 */
export const PLACES_PER_MS = 1024
export const QUARTER_HOUR_MS = 900_000
const QUARTERS_PER_DAY = 96

/** Brings a new or older file to the present form; it ends in one of the two, whatever happens on the way. */
export function prepareSchema(db: Database): void {
  const hasChanged = db.write(() => {
    const version = db.get<{ user_version: number }>('PRAGMA user_version')?.user_version ?? 0
    if (version > STEPS.length) refuseNewer()
    if (version > 0) for (const entity of ENTITIES) addMissingColumns(db, entity, version === STEPS.length)
    if (version === STEPS.length) return false
    for (const step of STEPS.slice(version)) {
      if (typeof step === 'string') db.script(step)
      else step(db)
    }
    db.script(`PRAGMA user_version = ${STEPS.length}`)
    return version > 0
  })
  // What a step has taken out still stands in the file until then.
  if (hasChanged) db.emptyLog()
}

/** Columns come without a step, so a file in the present form that has further ones is newer, too. */
function addMissingColumns(db: Database, entity: SyncEntity, isPresentForm: boolean): void {
  const columns = columnsOf(entity)
  const there = db.all<{ name: string }>(`PRAGMA table_info(${entity})`).map(({ name }) => name)
  if (isPresentForm && there.some((name) => name !== PLACE && !Object.hasOwn(columns, name))) refuseNewer()
  for (const [name, type] of Object.entries(columns)) {
    if (there.includes(name)) continue
    db.script(`ALTER TABLE ${entity} ADD COLUMN ${name} ${SQL_TYPES[type]}`)
    // Other devices may have sent it before this one knew it.
    const sent = `${OTHER_COLUMNS} -> '$.${name}'`
    db.script(`UPDATE ${entity} SET ${OTHER_COLUMNS} = json_remove(${OTHER_COLUMNS}, '$.${name}'),
      ${name} = ${type === 'json' ? `nullif(${sent}, 'null')` : `${OTHER_COLUMNS} ->> '$.${name}'`}
      WHERE ${sent} IS NOT NULL`)
  }
}

function refuseNewer(): never {
  throw new Error('newer: a newer version has written this database')
}

const SQL_TYPES: Record<ColumnType, string> = { text: 'TEXT', integer: 'INTEGER', json: 'TEXT' }
const PLACE = 'place'

const SCHEMA = `
CREATE TABLE about (key TEXT PRIMARY KEY, value TEXT NOT NULL) WITHOUT ROWID;

${ENTITIES.map(tableOf).join('\n')}
${ENTITIES.filter((entity) => entity !== 'dictation' && entity !== 'setting')
  .map(
    (entity) =>
      `CREATE INDEX ${entity}_shown ON ${entity} (workspace_id, created_at) WHERE deleted_at IS NULL;`,
  )
  .join('\n')}
CREATE INDEX dictation_shown ON dictation (workspace_id, owner_id, place) WHERE deleted_at IS NULL;
CREATE INDEX dictation_recording_left ON dictation (audio_path) WHERE deleted_at IS NOT NULL AND audio_path <> '';
CREATE INDEX setting_of_owner ON setting (owner_id, key) WHERE deleted_at IS NULL;

-- Changes that the service hasn't confirmed, oldest first.
CREATE TABLE outbox (entity TEXT NOT NULL, id TEXT NOT NULL, hlc TEXT NOT NULL, UNIQUE (entity, id));

-- Where the device stands in each space of the service; one that is renewed drops the rows that don't come again.
CREATE TABLE space (
  id TEXT PRIMARY KEY, cursor INTEGER NOT NULL, backfill_before INTEGER, renewing INTEGER NOT NULL
) WITHOUT ROWID;

CREATE VIRTUAL TABLE dictation_search USING fts5 (
  search_text, content='dictation', content_rowid='place', tokenize='trigram case_sensitive 1', detail=none
);
CREATE VIRTUAL TABLE dictation_letters USING fts5vocab (dictation_search, row);

-- What Home shows, by quarter hour, which suits every time zone, and by day of the zone that Home last asked for.
CREATE TABLE dictation_sums (
  workspace_id TEXT NOT NULL, owner_id TEXT NOT NULL, span TEXT NOT NULL, number INTEGER NOT NULL,
  dictations INTEGER NOT NULL, words INTEGER NOT NULL, duration_ms INTEGER NOT NULL, saved_ms INTEGER NOT NULL,
  PRIMARY KEY (workspace_id, owner_id, span, number)
) WITHOUT ROWID;
CREATE TABLE home_zone (utc_offset_quarters INTEGER NOT NULL);
INSERT INTO home_zone VALUES (0);

CREATE TRIGGER dictation_added AFTER INSERT ON dictation BEGIN
  ${intoSums('new', 1)}
  ${intoSearch('new')}
END;
CREATE TRIGGER dictation_removed AFTER DELETE ON dictation BEGIN
  ${intoSums('old', -1)}
  ${outOfSearch('old')}
END;
CREATE TRIGGER dictation_recounted
AFTER UPDATE OF created_at, deleted_at, word_count, duration_ms, saved_ms ON dictation BEGIN
  ${intoSums('old', -1)}
  ${intoSums('new', 1)}
END;
CREATE TRIGGER dictation_reworded AFTER UPDATE OF search_text ON dictation BEGIN
  ${outOfSearch('old')}
  ${intoSearch('new')}
END;
`

/**
 * Home and the lists read these columns out of an index: in the rows, some of them stand behind long texts. `deleted_at`
 * is among them because SQLite otherwise looks it up in the row.
 */
const FIGURES = `
DROP INDEX listen_item_shown;
CREATE INDEX listen_item_figures ON listen_item (
  workspace_id, owner_id, deleted_at, created_at, updated_at, finished_at, word_count, position_chars, body_length, id,
  search_text
);
DROP INDEX note_shown;
CREATE INDEX note_figures ON note (
  workspace_id, deleted_at, coalesce(started_at, created_at), id, owner_id, kind, written_words, started_at, ended_at,
  created_at, updated_at
);
`

/** The row as the service had it before it was changed here, so that both sides' changes can be merged. */
const ORIGINS = 'ALTER TABLE outbox ADD COLUMN origin TEXT;'

/**
 * The stamps under which a waiting change has been sent: the service may hold any of these versions, if its answer was
 * lost.
 */
const SENT_STAMPS = `
ALTER TABLE outbox ADD COLUMN sent TEXT NOT NULL DEFAULT '';
UPDATE outbox SET sent = hlc;
`

/** Notes are searched by what is read of them, without the signs of their Markdown; most have none. */
function refillNoteSearch(db: Database): void {
  for (const { id } of db.all<{ id: string }>("SELECT id FROM note WHERE body_text GLOB '*[[*_~`\\]*'")) {
    const { search_text } = DERIVED.note!(db.get('SELECT title, kind, body_text FROM note WHERE id = ?', id)!)
    db.run('UPDATE note SET search_text = ? WHERE id = ?', search_text as string, id)
  }
}

/** Imports once took microseconds for milliseconds, and no calendar goes that far. */
const IMPOSSIBLE_TIMES =
  'UPDATE note SET started_at = NULL, ended_at = NULL WHERE started_at > 8640000000000000;'

/** A book counts with its whole length. */
const BOOK_FIGURES = `
DROP INDEX listen_item_figures;
CREATE INDEX listen_item_figures ON listen_item (
  workspace_id, owner_id, deleted_at, created_at, updated_at, finished_at, word_count, position_chars, body_length,
  book_words, book_chars, id, search_text
);
`

/**
 * Imported history stays where it is. What waited to be sent no longer does, and loses its stamp unless the service may
 * have it; of what it has, deletions follow that were kept from it.
 */
const IMPORTS_STAY = `
UPDATE dictation SET hlc = '' WHERE device_id LIKE 'imported:%' AND deleted_at IS NULL AND id IN (
  SELECT id FROM outbox WHERE entity = 'dictation' AND sent = '' AND coalesce(origin ->> 'hlc', '') = ''
);
DELETE FROM outbox WHERE entity = 'dictation' AND id IN (
  SELECT id FROM dictation WHERE device_id LIKE 'imported:%' AND deleted_at IS NULL
);
INSERT OR IGNORE INTO outbox (entity, id, hlc)
  SELECT 'dictation', id, hlc FROM dictation
  WHERE device_id LIKE 'imported:%' AND deleted_at IS NOT NULL AND hlc <> '';
`

/** Of what was deleted, only dictations, notes and texts to listen to were emptied. */
const EMPTY_DELETED = `
UPDATE word SET text = '-', folded = '-' WHERE deleted_at IS NOT NULL;
UPDATE snippet SET phrase = '-', expansion = '-', folded = '-' WHERE deleted_at IS NOT NULL;
UPDATE folder SET name = '-' WHERE deleted_at IS NOT NULL;
UPDATE listen_item SET original_title = NULL, favicon_url = NULL, email = NULL, search_text = ''
  WHERE deleted_at IS NOT NULL;
`

/** Each step runs once in every file, in order, and is never changed afterwards. The first makes a new file. */
const STEPS = [
  ...[SCHEMA, FIGURES, ORIGINS, refillNoteSearch, IMPOSSIBLE_TIMES, SENT_STAMPS, BOOK_FIGURES],
  ...[IMPORTS_STAY, EMPTY_DELETED],
]

function tableOf(entity: SyncEntity): string {
  const columns = Object.entries(columnsOf(entity)).map(([name, type]) => {
    const key = name !== 'id' ? '' : entity === 'dictation' ? ' NOT NULL UNIQUE' : ' PRIMARY KEY NOT NULL'
    return `${name} ${SQL_TYPES[type]}${key}`
  })
  if (entity === 'dictation') columns.unshift(`${PLACE} INTEGER PRIMARY KEY`)
  return `CREATE TABLE ${entity} (${columns.join(', ')});`
}

/** A deleted dictation counts no more, but the time that it saved stays saved. */
function intoSums(row: 'old' | 'new', sign: 1 | -1): string {
  const shown = `${sign} * (${row}.deleted_at IS NULL)`
  const quarter = `${row}.created_at / ${QUARTER_HOUR_MS}`
  const counts = `${shown}, ${shown} * ${row}.word_count, ${shown} * ${row}.duration_ms, ${sign} * ${row}.saved_ms`
  return `INSERT INTO dictation_sums VALUES
    (${row}.workspace_id, ${row}.owner_id, 'quarter', ${quarter}, ${counts}),
    (${row}.workspace_id, ${row}.owner_id, 'day', ${dayOf(quarter)}, ${counts})
    ON CONFLICT DO UPDATE SET
      dictations = dictations + excluded.dictations, words = words + excluded.words,
      duration_ms = duration_ms + excluded.duration_ms, saved_ms = saved_ms + excluded.saved_ms;`
}

function dayOf(quarter: string): string {
  return `(${quarter} + (SELECT utc_offset_quarters FROM home_zone)) / ${QUARTERS_PER_DAY}`
}

/** Puts the days together anew, for another time zone or when the clocks changed. */
export const REFILL_DAYS = `
  DELETE FROM dictation_sums WHERE span = 'day';
  INSERT INTO dictation_sums
    SELECT workspace_id, owner_id, 'day', ${dayOf('number')},
      sum(dictations), sum(words), sum(duration_ms), sum(saved_ms)
    FROM dictation_sums WHERE span = 'quarter' GROUP BY 1, 2, 4;
`

function intoSearch(row: string): string {
  return `INSERT INTO dictation_search (rowid, search_text) VALUES (${row}.place, ${row}.search_text);`
}

function outOfSearch(row: string): string {
  return `INSERT INTO dictation_search (dictation_search, rowid, search_text)
    VALUES ('delete', ${row}.place, ${row}.search_text);`
}
