import type { Database } from './sqlite'
import { ENTITIES, OTHER_COLUMNS, ROW_COLUMNS, TABLES } from './tables'

const VERSION = 1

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
  const version = db.get<{ user_version: number }>('PRAGMA user_version')?.user_version ?? 0
  if (version === VERSION) return
  if (version > VERSION) throw new Error('this database belongs to a newer version')
  db.write(() => {
    db.script(SCHEMA)
    db.script(`PRAGMA user_version = ${VERSION}`)
  })
}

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

function tableOf(entity: keyof typeof TABLES): string {
  const { synced, local } = TABLES[entity]
  const columns = Object.entries({ ...ROW_COLUMNS, ...synced, ...local }).map(([name, type]) => {
    const key = name !== 'id' ? '' : entity === 'dictation' ? ' NOT NULL UNIQUE' : ' PRIMARY KEY NOT NULL'
    return `${name} ${type === 'integer' ? 'INTEGER' : 'TEXT'}${key}`
  })
  if (entity === 'dictation') columns.unshift('place INTEGER PRIMARY KEY')
  return `CREATE TABLE ${entity} (${[...columns, `${OTHER_COLUMNS} TEXT`].join(', ')});`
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
