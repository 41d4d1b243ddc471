-- A person's file as the version made it that also sent imported history to the service: one entry has left, one waits,
-- and what was deleted still has its text. It stays as it is: such files are out there.

CREATE TABLE about (key TEXT PRIMARY KEY, value TEXT NOT NULL) WITHOUT ROWID;
CREATE TABLE dictation (place INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, owner_id TEXT, workspace_id TEXT, created_at INTEGER, updated_at INTEGER, deleted_at INTEGER, hlc TEXT, device_id TEXT, language TEXT, app_name TEXT, app_bundle_id TEXT, style_kind TEXT, duration_ms INTEGER, word_count INTEGER, saved_ms INTEGER, raw_text TEXT, formatted_text TEXT, audio_path TEXT, search_text TEXT, other_columns TEXT);
CREATE TABLE word (id TEXT PRIMARY KEY NOT NULL, owner_id TEXT, workspace_id TEXT, created_at INTEGER, updated_at INTEGER, deleted_at INTEGER, hlc TEXT, visibility TEXT, text TEXT, folded TEXT, other_columns TEXT);
CREATE TABLE snippet (id TEXT PRIMARY KEY NOT NULL, owner_id TEXT, workspace_id TEXT, created_at INTEGER, updated_at INTEGER, deleted_at INTEGER, hlc TEXT, visibility TEXT, phrase TEXT, expansion TEXT, folded TEXT, other_columns TEXT);
CREATE TABLE style (id TEXT PRIMARY KEY NOT NULL, owner_id TEXT, workspace_id TEXT, created_at INTEGER, updated_at INTEGER, deleted_at INTEGER, hlc TEXT, kind TEXT, tone TEXT, options TEXT, other_columns TEXT);
CREATE TABLE setting (id TEXT PRIMARY KEY NOT NULL, owner_id TEXT, workspace_id TEXT, created_at INTEGER, updated_at INTEGER, deleted_at INTEGER, hlc TEXT, device_id TEXT, key TEXT, value TEXT, other_columns TEXT);
CREATE TABLE folder (id TEXT PRIMARY KEY NOT NULL, owner_id TEXT, workspace_id TEXT, created_at INTEGER, updated_at INTEGER, deleted_at INTEGER, hlc TEXT, visibility TEXT, name TEXT, other_columns TEXT);
CREATE TABLE note (id TEXT PRIMARY KEY NOT NULL, owner_id TEXT, workspace_id TEXT, created_at INTEGER, updated_at INTEGER, deleted_at INTEGER, hlc TEXT, kind TEXT, visibility TEXT, shared_with TEXT, folder_id TEXT, started_at INTEGER, ended_at INTEGER, title TEXT, body_text TEXT, transcript TEXT, written_words INTEGER, search_text TEXT, other_columns TEXT);
CREATE TABLE listen_item (id TEXT PRIMARY KEY NOT NULL, owner_id TEXT, workspace_id TEXT, created_at INTEGER, updated_at INTEGER, deleted_at INTEGER, hlc TEXT, word_count INTEGER, position_chars INTEGER, finished_at INTEGER, book_words INTEGER, book_chars INTEGER, title TEXT, original_title TEXT, source_url TEXT, favicon_url TEXT, email TEXT, body_text TEXT, body_length INTEGER, search_text TEXT, other_columns TEXT);
CREATE INDEX word_shown ON word (workspace_id, created_at) WHERE deleted_at IS NULL;
CREATE INDEX snippet_shown ON snippet (workspace_id, created_at) WHERE deleted_at IS NULL;
CREATE INDEX style_shown ON style (workspace_id, created_at) WHERE deleted_at IS NULL;
CREATE INDEX folder_shown ON folder (workspace_id, created_at) WHERE deleted_at IS NULL;
CREATE INDEX dictation_shown ON dictation (workspace_id, owner_id, place) WHERE deleted_at IS NULL;
CREATE INDEX dictation_recording_left ON dictation (audio_path) WHERE deleted_at IS NOT NULL AND audio_path <> '';
CREATE INDEX setting_of_owner ON setting (owner_id, key) WHERE deleted_at IS NULL;
CREATE TABLE outbox (entity TEXT NOT NULL, id TEXT NOT NULL, hlc TEXT NOT NULL, origin TEXT, sent TEXT NOT NULL DEFAULT '', UNIQUE (entity, id));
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
CREATE INDEX note_figures ON note (
  workspace_id, deleted_at, coalesce(started_at, created_at), id, owner_id, kind, written_words, started_at, ended_at,
  created_at, updated_at
);
CREATE INDEX listen_item_figures ON listen_item (
  workspace_id, owner_id, deleted_at, created_at, updated_at, finished_at, word_count, position_chars, body_length,
  book_words, book_chars, id, search_text
);
INSERT INTO home_zone (utc_offset_quarters) VALUES (0);
INSERT INTO about (key, value) VALUES ('account', '0a1b2c3d-0000-4000-8000-00000000000a');
INSERT INTO about (key, value) VALUES ('deviceId', '82960d42-e694-48c9-bfc7-aaa4437b9033');
INSERT INTO about (key, value) VALUES ('lastSyncedAt', '1798808517156');
INSERT INTO about (key, value) VALUES ('personId', '0a1b2c3d-0000-4000-8000-00000000000a');
INSERT INTO about (key, value) VALUES ('workspaceId', '0a1b2c3d-0000-4000-8000-0000000000a1');
INSERT INTO dictation (place, id, owner_id, workspace_id, created_at, updated_at, hlc, device_id, duration_ms, word_count, saved_ms, raw_text, formatted_text, search_text) VALUES (1814893977600000, '45a3a890-9244-403a-8d0d-c8978c82ff46', '0a1b2c3d-0000-4000-8000-00000000000a', '0a1b2c3d-0000-4000-8000-0000000000a1', 1772357400000, 1798808516785, '01a2d157b8b1-0000-ace0596f-a3ee-42e8-8706-27b16dc641b1', 'imported:typeless', 0, 4, 6000, 'Sent to the service', 'Sent to the service', 'sent to the service   ');
INSERT INTO dictation (place, id, owner_id, workspace_id, created_at, updated_at, hlc, device_id, duration_ms, word_count, saved_ms, raw_text, formatted_text, search_text) VALUES (1814982451200000, 'ca8faeb1-8ef8-4f7b-8daf-fced168eda11', '0a1b2c3d-0000-4000-8000-00000000000a', '0a1b2c3d-0000-4000-8000-0000000000a1', 1772443800000, 1798808517157, '01a2d157ba25-0000-ace0596f-a3ee-42e8-8706-27b16dc641b1', 'imported:typeless', 0, 2, 3000, 'Never sent', 'Never sent', 'never sent   ');
INSERT INTO word (id, owner_id, workspace_id, created_at, updated_at, deleted_at, hlc, visibility, text, folded) VALUES ('82c436ca-5685-452f-af7b-839c83941f7f', '0a1b2c3d-0000-4000-8000-00000000000a', '0a1b2c3d-0000-4000-8000-0000000000a1', 1798808516792, 1798808517100, 1798808517100, '01a2d157b9ec-0000-ace0596f-a3ee-42e8-8706-27b16dc641b1', 'private', 'Deleted word', 'deleted word');
INSERT INTO snippet (id, owner_id, workspace_id, created_at, updated_at, deleted_at, hlc, visibility, phrase, expansion, folded) VALUES ('a9a84397-0409-4670-a66c-95ad7f38fc0c', '0a1b2c3d-0000-4000-8000-00000000000a', '0a1b2c3d-0000-4000-8000-0000000000a1', 1798808516794, 1798808517102, 1798808517102, '01a2d157b9ee-0000-ace0596f-a3ee-42e8-8706-27b16dc641b1', 'private', 'deleted phrase', 'Deleted expansion', 'deleted phrase');
INSERT INTO folder (id, owner_id, workspace_id, created_at, updated_at, deleted_at, hlc, visibility, name) VALUES ('4e909c10-d10d-448e-86bb-8e7e16697308', '0a1b2c3d-0000-4000-8000-00000000000a', '0a1b2c3d-0000-4000-8000-0000000000a1', 1798808516795, 1798808517111, 1798808517111, '01a2d157b9f8-0000-ace0596f-a3ee-42e8-8706-27b16dc641b1', 'private', 'Deleted folder');
INSERT INTO outbox (entity, id, hlc, origin, sent) VALUES ('dictation', 'ca8faeb1-8ef8-4f7b-8daf-fced168eda11', '01a2d157ba25-0000-ace0596f-a3ee-42e8-8706-27b16dc641b1', '{}', '');
INSERT INTO space (id, cursor, renewing) VALUES ('0a1b2c3d-0000-4000-8000-0000000000a1', 7, 0);
INSERT INTO space (id, cursor, renewing) VALUES ('person', 4, 0);
PRAGMA user_version = 7;
