-- A person's file as the first version made it. It stays as it is: such files are out there.

CREATE TABLE about (key TEXT PRIMARY KEY, value TEXT NOT NULL) WITHOUT ROWID;
CREATE TABLE dictation (
  place INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, owner_id TEXT, workspace_id TEXT, created_at INTEGER,
  updated_at INTEGER, deleted_at INTEGER, hlc TEXT, device_id TEXT, language TEXT, app_name TEXT,
  app_bundle_id TEXT, style_kind TEXT, duration_ms INTEGER, word_count INTEGER, saved_ms INTEGER,
  raw_text TEXT, formatted_text TEXT, audio_path TEXT, search_text TEXT, other_columns TEXT
);
CREATE TABLE word (
  id TEXT PRIMARY KEY NOT NULL, owner_id TEXT, workspace_id TEXT, created_at INTEGER, updated_at INTEGER,
  deleted_at INTEGER, hlc TEXT, visibility TEXT, text TEXT, folded TEXT, other_columns TEXT
);
CREATE TABLE snippet (
  id TEXT PRIMARY KEY NOT NULL, owner_id TEXT, workspace_id TEXT, created_at INTEGER, updated_at INTEGER,
  deleted_at INTEGER, hlc TEXT, visibility TEXT, phrase TEXT, expansion TEXT, folded TEXT, other_columns TEXT
);
CREATE TABLE style (
  id TEXT PRIMARY KEY NOT NULL, owner_id TEXT, workspace_id TEXT, created_at INTEGER, updated_at INTEGER,
  deleted_at INTEGER, hlc TEXT, kind TEXT, tone TEXT, options TEXT, other_columns TEXT
);
CREATE TABLE setting (
  id TEXT PRIMARY KEY NOT NULL, owner_id TEXT, workspace_id TEXT, created_at INTEGER, updated_at INTEGER,
  deleted_at INTEGER, hlc TEXT, device_id TEXT, key TEXT, value TEXT, other_columns TEXT
);
CREATE TABLE folder (
  id TEXT PRIMARY KEY NOT NULL, owner_id TEXT, workspace_id TEXT, created_at INTEGER, updated_at INTEGER,
  deleted_at INTEGER, hlc TEXT, visibility TEXT, name TEXT, other_columns TEXT
);
CREATE TABLE note (
  id TEXT PRIMARY KEY NOT NULL, owner_id TEXT, workspace_id TEXT, created_at INTEGER, updated_at INTEGER,
  deleted_at INTEGER, hlc TEXT, kind TEXT, visibility TEXT, shared_with TEXT, folder_id TEXT,
  started_at INTEGER, ended_at INTEGER, title TEXT, body_text TEXT, transcript TEXT, written_words INTEGER,
  search_text TEXT, other_columns TEXT
);
CREATE TABLE listen_item (
  id TEXT PRIMARY KEY NOT NULL, owner_id TEXT, workspace_id TEXT, created_at INTEGER, updated_at INTEGER,
  deleted_at INTEGER, hlc TEXT, word_count INTEGER, position_chars INTEGER, finished_at INTEGER, title TEXT,
  original_title TEXT, source_url TEXT, favicon_url TEXT, email TEXT, body_text TEXT, body_length INTEGER,
  search_text TEXT, other_columns TEXT
);
CREATE INDEX word_shown ON word (workspace_id, created_at) WHERE deleted_at IS NULL;
CREATE INDEX snippet_shown ON snippet (workspace_id, created_at) WHERE deleted_at IS NULL;
CREATE INDEX style_shown ON style (workspace_id, created_at) WHERE deleted_at IS NULL;
CREATE INDEX folder_shown ON folder (workspace_id, created_at) WHERE deleted_at IS NULL;
CREATE INDEX note_shown ON note (workspace_id, created_at) WHERE deleted_at IS NULL;
CREATE INDEX listen_item_shown ON listen_item (workspace_id, created_at) WHERE deleted_at IS NULL;
CREATE INDEX dictation_shown ON dictation (workspace_id, owner_id, place) WHERE deleted_at IS NULL;
CREATE INDEX dictation_recording_left ON dictation (audio_path) WHERE deleted_at IS NOT NULL AND audio_path <> '';
CREATE INDEX setting_of_owner ON setting (owner_id, key) WHERE deleted_at IS NULL;
CREATE TABLE outbox (entity TEXT NOT NULL, id TEXT NOT NULL, hlc TEXT NOT NULL, UNIQUE (entity, id));
CREATE TABLE space (
  id TEXT PRIMARY KEY, cursor INTEGER NOT NULL, backfill_before INTEGER, renewing INTEGER NOT NULL
) WITHOUT ROWID;
CREATE VIRTUAL TABLE dictation_search USING fts5 (
  search_text, content='dictation', content_rowid='place', tokenize='trigram case_sensitive 1', detail=none
);
CREATE VIRTUAL TABLE dictation_letters USING fts5vocab (dictation_search, row);
CREATE TABLE dictation_sums (
  workspace_id TEXT NOT NULL, owner_id TEXT NOT NULL, span TEXT NOT NULL, number INTEGER NOT NULL,
  dictations INTEGER NOT NULL, words INTEGER NOT NULL, duration_ms INTEGER NOT NULL, saved_ms INTEGER NOT NULL,
  PRIMARY KEY (workspace_id, owner_id, span, number)
) WITHOUT ROWID;
CREATE TABLE home_zone (utc_offset_quarters INTEGER NOT NULL);
CREATE TRIGGER dictation_added AFTER INSERT ON dictation BEGIN
  INSERT INTO dictation_sums VALUES
    (new.workspace_id, new.owner_id, 'quarter', new.created_at / 900000, 1 * (new.deleted_at IS NULL), 1 * (new.deleted_at IS NULL) * new.word_count, 1 * (new.deleted_at IS NULL) * new.duration_ms, 1 * new.saved_ms),
    (new.workspace_id, new.owner_id, 'day', (new.created_at / 900000 + (SELECT utc_offset_quarters FROM home_zone)) / 96, 1 * (new.deleted_at IS NULL), 1 * (new.deleted_at IS NULL) * new.word_count, 1 * (new.deleted_at IS NULL) * new.duration_ms, 1 * new.saved_ms)
    ON CONFLICT DO UPDATE SET
      dictations = dictations + excluded.dictations, words = words + excluded.words,
      duration_ms = duration_ms + excluded.duration_ms, saved_ms = saved_ms + excluded.saved_ms;
  INSERT INTO dictation_search (rowid, search_text) VALUES (new.place, new.search_text);
END;
CREATE TRIGGER dictation_removed AFTER DELETE ON dictation BEGIN
  INSERT INTO dictation_sums VALUES
    (old.workspace_id, old.owner_id, 'quarter', old.created_at / 900000, -1 * (old.deleted_at IS NULL), -1 * (old.deleted_at IS NULL) * old.word_count, -1 * (old.deleted_at IS NULL) * old.duration_ms, -1 * old.saved_ms),
    (old.workspace_id, old.owner_id, 'day', (old.created_at / 900000 + (SELECT utc_offset_quarters FROM home_zone)) / 96, -1 * (old.deleted_at IS NULL), -1 * (old.deleted_at IS NULL) * old.word_count, -1 * (old.deleted_at IS NULL) * old.duration_ms, -1 * old.saved_ms)
    ON CONFLICT DO UPDATE SET
      dictations = dictations + excluded.dictations, words = words + excluded.words,
      duration_ms = duration_ms + excluded.duration_ms, saved_ms = saved_ms + excluded.saved_ms;
  INSERT INTO dictation_search (dictation_search, rowid, search_text)
    VALUES ('delete', old.place, old.search_text);
END;
CREATE TRIGGER dictation_recounted
AFTER UPDATE OF created_at, deleted_at, word_count, duration_ms, saved_ms ON dictation BEGIN
  INSERT INTO dictation_sums VALUES
    (old.workspace_id, old.owner_id, 'quarter', old.created_at / 900000, -1 * (old.deleted_at IS NULL), -1 * (old.deleted_at IS NULL) * old.word_count, -1 * (old.deleted_at IS NULL) * old.duration_ms, -1 * old.saved_ms),
    (old.workspace_id, old.owner_id, 'day', (old.created_at / 900000 + (SELECT utc_offset_quarters FROM home_zone)) / 96, -1 * (old.deleted_at IS NULL), -1 * (old.deleted_at IS NULL) * old.word_count, -1 * (old.deleted_at IS NULL) * old.duration_ms, -1 * old.saved_ms)
    ON CONFLICT DO UPDATE SET
      dictations = dictations + excluded.dictations, words = words + excluded.words,
      duration_ms = duration_ms + excluded.duration_ms, saved_ms = saved_ms + excluded.saved_ms;
  INSERT INTO dictation_sums VALUES
    (new.workspace_id, new.owner_id, 'quarter', new.created_at / 900000, 1 * (new.deleted_at IS NULL), 1 * (new.deleted_at IS NULL) * new.word_count, 1 * (new.deleted_at IS NULL) * new.duration_ms, 1 * new.saved_ms),
    (new.workspace_id, new.owner_id, 'day', (new.created_at / 900000 + (SELECT utc_offset_quarters FROM home_zone)) / 96, 1 * (new.deleted_at IS NULL), 1 * (new.deleted_at IS NULL) * new.word_count, 1 * (new.deleted_at IS NULL) * new.duration_ms, 1 * new.saved_ms)
    ON CONFLICT DO UPDATE SET
      dictations = dictations + excluded.dictations, words = words + excluded.words,
      duration_ms = duration_ms + excluded.duration_ms, saved_ms = saved_ms + excluded.saved_ms;
END;
CREATE TRIGGER dictation_reworded AFTER UPDATE OF search_text ON dictation BEGIN
  INSERT INTO dictation_search (dictation_search, rowid, search_text)
    VALUES ('delete', old.place, old.search_text);
  INSERT INTO dictation_search (rowid, search_text) VALUES (new.place, new.search_text);
END;

INSERT INTO home_zone VALUES (0);
INSERT INTO about VALUES ('personId', 'p1'), ('workspaceId', 'w1'), ('deviceId', 'd1');
INSERT INTO dictation (place, id, owner_id, workspace_id, created_at, updated_at, hlc, duration_ms, word_count, saved_ms, raw_text, formatted_text, search_text)
  VALUES (1024000, 'dictation', 'p1', 'w1', 1000, 1000, '1', 600, 2, 2400, 'hello there', 'Hello there.', 'hello there. there   ');
INSERT INTO word (id, owner_id, workspace_id, created_at, updated_at, hlc, visibility, text, folded)
  VALUES ('word', 'p1', 'w1', 1000, 1000, '1', 'private', 'Ravvel', 'ravvel');
INSERT INTO snippet (id, owner_id, workspace_id, created_at, updated_at, hlc, visibility, phrase, expansion, folded)
  VALUES ('snippet', 'p1', 'w1', 1000, 1000, '1', 'private', 'Sig', 'Best, Mira', 'sig');
INSERT INTO style (id, owner_id, workspace_id, created_at, updated_at, hlc, kind, tone, options)
  VALUES ('style', 'p1', 'w1', 1000, 1000, '1', 'email', 'formal', '{}');
INSERT INTO setting (id, owner_id, created_at, updated_at, hlc, key, value)
  VALUES ('setting', 'p1', 1000, 1000, '1', 'home_time_range', '"week"');
INSERT INTO folder (id, owner_id, workspace_id, created_at, updated_at, hlc, visibility, name)
  VALUES ('folder', 'p1', 'w1', 1000, 1000, '1', 'private', 'Work');
INSERT INTO note (id, owner_id, workspace_id, created_at, updated_at, hlc, kind, visibility, started_at, title, body_text, transcript, written_words, search_text)
  VALUES ('note', 'p1', 'w1', 1000, 1000, '1', 'meeting', 'private', 500, 'Plan', 'We ship.', '', 2, 'plan we ship.  ');
INSERT INTO listen_item (id, owner_id, workspace_id, created_at, updated_at, hlc, word_count, position_chars, title, body_text, body_length, search_text)
  VALUES ('listen_item', 'p1', 'w1', 1000, 1000, '1', 2, 4, 'Story', 'One two.', 8, 'story  ');

PRAGMA user_version = 1;
