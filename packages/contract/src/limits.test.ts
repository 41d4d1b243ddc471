/*
 * Holds the API records to their limits: sizes, ranges, allowed texts and fields that belong
 * together. A table gives each record a base body plus changes that must pass or fail, and each
 * change is spread over the base and parsed on its own. The two tests under describe.each run over
 * that table, so a new entry is tested without further code. Separate tests after it pin the
 * messages of refusals, the handling of unknown keys, and the trimming and defaults that parsing
 * applies.
 */
import { describe, expect, test } from 'vitest'
import * as z from 'zod'
import { AppleSignIn, EmailVerify, GoogleSignIn, Person, Session, UpdateMe } from './account'
import { DataSharingUpdate } from './data-sharing'
import { DictationRequest, DictationResult, RepolishRequest } from './dictation'
import { ApiError } from './errors'
import { ActivationEvent } from './events'
import { AddListenItem, ListenVoices } from './listen'
import { CompleteListenUpload } from './listen-books'
import { ExportNoteRequest, FinishMeeting, MeetingSpeaker, SendTargets, SetSpeaker } from './notes'
import { AppReport } from './reports'
import { DictationSessionResult, FinishDictationSession } from './segments'
import { StreamFinal, StreamStart } from './stream'
import { AppRef, CustomStyleInput, CustomStyleTry } from './styles'
import { Hlc, PullRequest, PushRequest, SYNC_ROWS } from './sync'
import { EditRequest } from './voice'
import { ChangeRole, Confirm, CreateInvitations, Me, UpdateWorkspace } from './workspaces'

/**
 * A well-formed UUID, used wherever one is asked for; nothing here needs two ids to differ.
 * DictationRequest has the opposite case and refuses 'first'.
 */
const id = '3f1c0a52-7f0e-4a0b-9d51-0c2f6a7f8e11'
/**
 * Plain lower-case letters, so that a text of the wrong length breaks no other rule where
 * characters are restricted too: as the last part of an Hlc, 64 of them pass and 65 don't.
 */
const letters = (length: number) => 'a'.repeat(length)
/**
 * Repeats one and the same entry. List lengths are thus tested without distinct values, and 50
 * equal addresses are a valid body for CreateInvitations.
 */
const list = <T>(length: number, entry: T) => Array.from({ length }, () => entry)

/**
 * One entry of the table. Changes are laid over the base shallowly: a nested object is replaced
 * whole, so a change to one audio field must spread the rest of audio again.
 */
interface Limits {
  record: z.ZodType
  /** Each change below is laid over it. */
  base: object
  /**
   * An empty change tests the base itself. Where it is absent, the base may be incomplete on its
   * own, as the {} of UpdateWorkspace is.
   */
  passes: object[]
  /**
   * Each should break a single rule, because the test sees only that parsing failed, not why.
   * Setting a key to undefined takes its value away, as GoogleSignIn does with redirectUri.
   */
  fails: object[]
}

const style = { kind: 'email', tone: 'neutral' }
/**
 * Lies inside the bounds of both records that take it: DictationRequest goes from 1 to 300_000 ms,
 * EditRequest stops at 60_000 ms.
 */
const audio = { format: 'm4a', sampleRateHz: 16_000, durationMs: 900 }
/**
 * Leaves out the optional fields, so a test below can expect parsing to give back exactly this.
 */
const person = { id, email: 'ada@example.com', name: null }
/**
 * 43 characters make the shortest verifier that passes; 42 fail, and at the upper edge 128 pass
 * and 129 fail.
 */
const verifier = letters(43)
/**
 * These three fields belong together: without redirectUri, or with an idToken beside them,
 * GoogleSignIn must refuse the body.
 */
const code = { code: '4/abc', codeVerifier: verifier, redirectUri: 'http://127.0.0.1:4000/back' }
/**
 * Shared by the dictation, session and stream results. Timings stay out because the stream has
 * asrFinalizeMs where the others have recognitionMs.
 */
const dictated = { raw: 'hi', formatted: 'Hi.', language: 'en', durationMs: 900, style, fallback: false }
const result = {
  requestId: id,
  ...dictated,
  timings: { recognitionMs: 1, formattingMs: 1, totalMs: 2 },
}

/**
 * One member is the fewest that passes: the Me entry swaps in 0 and expects a refusal.
 */
const workspace = { id, name: 'Team', role: 'owner', memberCount: 1, deleteAt: null }
/**
 * Leaves out teamNudge, so the empty change proves it optional, while the other two try null and a
 * filled one.
 */
const me = {
  person,
  deviceId: id,
  devices: [],
  workspaces: [workspace],
  invitations: [],
  domainWorkspaces: [],
}
const nudge = { moment: 'start', domain: 'example.com', teamName: 'Example', colleagues: 2, workspace: null }
/**
 * Three parts joined by hyphens, the last of which may hold hyphens itself. Upper-case digits in
 * the first part, an underscore in the last, or more than 64 characters there are refused.
 */
const hlc = '0197a3c4d5e6-0001-node-1'
const columns = {
  id,
  owner_id: id,
  created_at: 1,
  updated_at: 1,
  deleted_at: null,
  hlc,
}
/**
 * Its row is empty and PushRequest still accepts it; the columns of a row are tested separately,
 * through the SYNC_ROWS entries.
 */
const change = { entity: 'word', id, workspaceId: null, op: 'upsert', hlc, row: {} }

/**
 * Many entries test both sides of an edge: 500 changes pass and 501 fail. Some show an order as
 * well. A workspace name of 80 letters with a space at either end is 82 characters long and
 * passes, so trimming comes before the length check; a speaker name of two spaces fails, being
 * empty once trimmed. The key serves only as the title of the tests, so it needn't be the name of
 * a record, as 'dictation row' shows.
 */
const LIMITS: Record<string, Limits> = {
  UpdateWorkspace: {
    record: UpdateWorkspace,
    base: {},
    passes: [{ domain: 'Example.COM' }, { domain: null }, { name: ` ${letters(80)} ` }],
    fails: [
      {},
      { domain: 'localhost' },
      { domain: 'example..com' },
      { domain: 'my_team.com' },
      { name: letters(81) },
    ],
  },
  ChangeRole: { record: ChangeRole, base: { role: 'admin' }, passes: [{}], fails: [{ role: 'owner' }] },
  Confirm: {
    record: Confirm,
    base: { confirm: letters(254) },
    passes: [{}],
    fails: [{ confirm: '' }, { confirm: letters(255) }],
  },
  CreateInvitations: {
    record: CreateInvitations,
    base: { emails: list(50, 'ada@example.com') },
    passes: [{}],
    fails: [{ emails: [] }, { emails: list(51, 'ada@example.com') }],
  },
  Me: {
    record: Me,
    base: me,
    passes: [{}, { teamNudge: null }, { teamNudge: nudge }],
    fails: [{ workspaces: [{ ...workspace, memberCount: 0 }] }],
  },
  Hlc: {
    record: z.object({ hlc: Hlc }),
    base: { hlc },
    passes: [{}, { hlc: `0197a3c4d5e6-0001-${letters(64)}` }],
    fails: [
      { hlc: '0197A3C4D5E6-0001-node' },
      { hlc: '0197a3c4d5e6-0001-my_node' },
      { hlc: `0197a3c4d5e6-0001-${letters(65)}` },
    ],
  },
  PushRequest: {
    record: PushRequest,
    base: { changes: list(500, change) },
    passes: [{}],
    fails: [{ changes: list(501, change) }],
  },
  PullRequest: {
    record: PullRequest,
    base: { cursors: { person: 0 } },
    passes: [{ limit: 500, recent: true, backfill: { person: 1 } }],
    fails: [{ limit: 0 }, { limit: 501 }, { backfill: { person: 0 } }],
  },
  'dictation row': {
    record: SYNC_ROWS.dictation,
    base: {
      ...columns,
      device_id: 'desk',
      raw_text: '',
      formatted_text: '',
      duration_ms: 1,
      word_count: 0,
      saved_ms: 0,
    },
    passes: [{}, { audio_path: null }],
    fails: [{ audio_path: '/tmp/a.wav' }],
  },
  'setting row': {
    record: SYNC_ROWS.setting,
    base: { ...columns, device_id: null, key: letters(200), value: '' },
    passes: [{}],
    fails: [{ key: letters(201) }],
  },
  'note row': {
    record: SYNC_ROWS.note,
    base: { ...columns, kind: 'voice', title: '', visibility: 'people' },
    passes: [{ shared_with: list(200, id) }],
    fails: [{ shared_with: list(201, id) }],
  },
  'Listen row': {
    record: SYNC_ROWS.listen_item,
    base: { ...columns, title: '', body_text: '' },
    passes: [{ body_text: letters(120_000) }],
    fails: [{ body_text: letters(120_001) }],
  },
  EditRequest: {
    record: EditRequest,
    base: { requestId: id, audio, selection: 'hello' },
    passes: [{ audio: { ...audio, durationMs: 60_000 } }],
    fails: [{ audio: { ...audio, durationMs: 60_001 } }, { selection: letters(20_001) }, { selection: '' }],
  },
  AppReport: {
    record: AppReport,
    base: { kind: 'crash', app: 'linux', version: '1.0', os: 'Linux 6', message: 'x is undefined' },
    passes: [{ stack: letters(40_000) }],
    fails: [{ user: 'Ada' }, { message: '' }],
  },
  ActivationEvent: {
    record: ActivationEvent,
    base: { event: 'dictation_failed' },
    passes: [{ reason: 'mic_denied' }, { event: 'dictation_attempted' }],
    fails: [
      {},
      { reason: 'Mic' },
      { reason: 'mic-denied' },
      { reason: letters(41) },
      { event: 'mic_permission', result: 'unknown' },
    ],
  },
  DataSharingUpdate: {
    record: DataSharingUpdate,
    base: {},
    passes: [{}, { deleteCollected: true }],
    fails: [{ deleteCollected: false }],
  },
  SetSpeaker: {
    record: SetSpeaker,
    base: {},
    passes: [{ name: ` ${letters(60)} ` }, { name: null }],
    fails: [{ name: '  ' }, { name: letters(61) }],
  },
  FinishMeeting: {
    record: FinishMeeting,
    base: { chunkCount: 0, typedNotes: '', endedAt: 1 },
    passes: [{ chunkCount: 1000, attendees: [{ email: 'ada@example.com', name: letters(80) }] }],
    fails: [{ chunkCount: 1001 }],
  },
  MeetingSpeaker: {
    record: MeetingSpeaker,
    base: { id: 's1', label: 'Speaker 1', name: null, personId: null, suggestions: [], turns: 0 },
    passes: [{ id: 's12' }],
    fails: [{ id: 's123' }, { id: 'S1' }, { id: 's' }],
  },
  ListenVoices: {
    record: ListenVoices,
    base: { voices: [], defaults: { en: 'ada', es: 'luz', fr: 'zoe' } },
    passes: [{}],
    fails: [{ defaults: { en: 'ada' } }],
  },
  CompleteListenUpload: {
    record: CompleteListenUpload,
    base: { uploadId: 'u', name: 'book.pdf', parts: list(10_000, { partNumber: 1, etag: 'e' }) },
    passes: [{}],
    fails: [{ parts: [] }, { parts: list(10_001, { partNumber: 1, etag: 'e' }) }],
  },
  DictationRequest: {
    record: DictationRequest,
    base: { requestId: id, audio },
    passes: [
      {},
      { audio: { ...audio, durationMs: 1, sampleRateHz: 8000 } },
      { audio: { ...audio, durationMs: 300_000, sampleRateHz: 48_000 } },
      { words: [] },
      { words: list(2000, letters(100)), language: 'zh-Hant-TW' },
    ],
    fails: [
      { audio: { ...audio, durationMs: 0 } },
      { audio: { ...audio, durationMs: 300_001 } },
      { audio: { ...audio, sampleRateHz: 7999 } },
      { audio: { ...audio, sampleRateHz: 48_001 } },
      { words: list(2001, 'a') },
      { words: [''] },
      { words: [letters(101)] },
      { language: 'e' },
      { language: letters(36) },
      { requestId: 'first' },
    ],
  },
  DictationResult: {
    record: DictationResult,
    base: result,
    passes: [{}, { translatedTo: null }, { ownStyle: true }],
    fails: [{ language: 'e' }],
  },
  DictationSessionResult: {
    record: DictationSessionResult,
    base: { ...result, sessionId: id, segments: 1 },
    passes: [{}, { endedBy: 'idle', timings: { ...result.timings, firstTextMs: 3 } }],
    fails: [{ segments: 0 }],
  },
  RepolishRequest: {
    record: RepolishRequest,
    base: { raw: 'hi', language: 'en' },
    passes: [{}],
    fails: [{ raw: '' }],
  },
  FinishDictationSession: {
    record: FinishDictationSession,
    base: { segments: 1 },
    passes: [{}, { segments: 400 }],
    fails: [{ segments: 0 }, { segments: 401 }],
  },
  StreamStart: {
    record: StreamStart,
    base: { type: 'start', sessionId: id, encoding: 'pcm16' },
    passes: [{}, { context: {} }],
    fails: [
      { sampleRateHz: 7999 },
      { words: list(2001, 'a') },
      { context: { windowTitle: letters(501) } },
      { context: { beforeText: letters(4001) } },
    ],
  },
  StreamFinal: {
    record: StreamFinal,
    base: {
      type: 'final',
      sessionId: id,
      ...dictated,
      timings: { asrFinalizeMs: 1, formattingMs: 1, totalMs: 2 },
    },
    passes: [{}, { translatedTo: null }],
    fails: [{ language: 'e' }],
  },
  ApiError: {
    record: ApiError,
    base: { error: { code: 'not_found', message: 'No such note' } },
    passes: [{}, { error: { code: 'conflict', message: 'No', reason: 'learned_next_year' } }],
    fails: [{ error: { code: 'not_found', message: '' } }, { error: { code: 'teapot', message: 'No' } }],
  },
  EmailVerify: {
    record: EmailVerify,
    base: { email: 'ada@example.com', code: '012345' },
    passes: [
      {},
      { email: "o'neil+post@xn--e1afmkfd.xn--p1ai" },
      { local: { personId: id }, device: { platform: 'linux', name: 'Desk' } },
    ],
    fails: [
      { email: 'ada' },
      { email: 'ada@localhost' },
      { code: '12345' },
      { code: '1234567' },
      { code: '12345a' },
      { email: `${letters(250)}@a.io` },
    ],
  },
  GoogleSignIn: {
    record: GoogleSignIn,
    base: {},
    passes: [{ idToken: letters(10) }, code, { ...code, codeVerifier: letters(128) }],
    fails: [
      {},
      { ...code, redirectUri: undefined },
      { ...code, idToken: letters(10) },
      { ...code, codeVerifier: letters(42) },
      { ...code, codeVerifier: letters(129) },
    ],
  },
  Person: {
    record: Person,
    base: person,
    passes: [{}, { photoUrl: null, photo: null, uiLanguage: 'pt-BR' }],
    fails: [{ uiLanguage: 'pt' }],
  },
  Session: {
    record: Session,
    base: {
      accessToken: letters(20),
      accessExpiresAt: 1,
      refreshToken: letters(20),
      refreshExpiresAt: 1,
      person,
      deviceId: id,
      workspaceId: id,
      created: false,
    },
    passes: [{}],
    fails: [{ accessToken: letters(19) }],
  },
  AppRef: {
    record: AppRef,
    base: { id: 'gmail', name: `  ${letters(80)}  ` },
    passes: [{}],
    fails: [{ name: letters(81) }],
  },
  CustomStyleInput: {
    record: CustomStyleInput,
    base: { instructions: 'Be brief' },
    passes: [{}, { types: list(5, 'chat'), apps: list(30, { id: 'x', name: 'X' }) }],
    fails: [
      { types: list(6, 'chat') },
      { apps: list(31, { id: 'x', name: 'X' }) },
      { instructions: letters(4001) },
    ],
  },
  CustomStyleTry: {
    record: CustomStyleTry,
    base: { instructions: '', text: 'hello' },
    passes: [{}, { instructions: letters(4000) }],
    fails: [{ text: '   ' }],
  },
}

describe.each(Object.entries(LIMITS))('%s', (_name, { record, base, passes, fails }) => {
  test('accepts what lies within its limits', () => {
    // Comparing the error rather than success makes a failing run print the issues found. The
    // label is cut to 80 characters because a change can carry 120_000 letters. A misspelt key can
    // slip through here, since a record such as Person drops keys it doesn't know.
    for (const change of passes)
      expect(
        record.safeParse({ ...base, ...change }).error,
        JSON.stringify(change).slice(0, 80),
      ).toBeUndefined()
  })
  test('refuses what lies beyond them', () => {
    for (const change of fails)
      expect(record.safeParse({ ...base, ...change }).success, JSON.stringify(change).slice(0, 80)).toBe(
        false,
      )
  })
})

test('says why a body is refused', () => {
  // Gives the message of the first issue, or undefined when the body is accepted.
  const message = (record: z.ZodType, body: object) => record.safeParse(body).error?.issues[0]?.message
  expect(message(UpdateMe, {})).toBe('Nothing to change')
  // A null is a change in its own right; a body without the key is not.
  expect(message(UpdateMe, { uiLanguage: null })).toBeUndefined()
  expect(message(AppleSignIn, {})).toBe('Send idToken or code')
  // Exactly one of the two is wanted, so both together get the same message as neither.
  expect(message(AppleSignIn, { idToken: letters(10), code: 'c' })).toBe('Send idToken or code')
  expect(message(GoogleSignIn, {})).toBe('Send idToken, or code with codeVerifier and redirectUri')
  // One character more than the 10 million that the message names.
  expect(message(AddListenItem, { source: 'text', text: letters(10_000_001) })).toBe(
    'Pasted text over 10 million characters; add it as a file instead',
  )
})

test('drops what a record does not define, but keeps the columns of a synced row', () => {
  // toEqual overlooks keys whose value is undefined but not extra ones with a value, so plan must
  // really be gone.
  expect(Person.parse({ ...person, plan: 'pro' })).toEqual(person)
  const folder = { ...columns, name: 'Work', visibility: 'private', color: 'red' }
  expect(SYNC_ROWS.folder.parse(folder)).toEqual(folder)
})

test('trims, lower-cases and fills in defaults', () => {
  const start = { type: 'start', sessionId: id, encoding: 'pcm16' }
  // The rate is missing from start and comes back as 16_000; any further default with a value
  // would break the equality.
  expect(StreamStart.parse(start)).toEqual({ ...start, sampleRateHz: 16_000 })
  expect(UpdateWorkspace.parse({ name: ' Team ', domain: 'Example.COM' })).toEqual({
    name: 'Team',
    domain: 'example.com',
  })
  expect(ExportNoteRequest.parse({ markdown: '' })).toEqual({ title: '', markdown: '' })
  expect(SendTargets.parse({ targets: [{ id: 'c1', name: 'general' }] }).targets[0]).toHaveProperty(
    'private',
    false,
  )
})
