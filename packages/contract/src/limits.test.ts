import { describe, expect, test } from 'vitest'
import type * as z from 'zod'
import { AppleSignIn, EmailVerify, GoogleSignIn, Person, Session, UpdateMe } from './account'
import { DictationRequest, DictationResult, RepolishRequest } from './dictation'
import { ApiError } from './errors'
import { DictationSessionResult, FinishDictationSession } from './segments'
import { StreamFinal, StreamStart } from './stream'
import { AppRef, CustomStyleInput, CustomStyleTry } from './styles'

const id = '3f1c0a52-7f0e-4a0b-9d51-0c2f6a7f8e11'
const letters = (length: number) => 'a'.repeat(length)
const list = <T>(length: number, entry: T) => Array.from({ length }, () => entry)

interface Limits {
  record: z.ZodType
  /** Each change below is laid over it. */
  base: object
  passes: object[]
  fails: object[]
}

const style = { kind: 'email', tone: 'neutral' }
const audio = { format: 'm4a', sampleRateHz: 16_000, durationMs: 900 }
const person = { id, email: 'ada@example.com', name: null }
const verifier = letters(43)
const code = { code: '4/abc', codeVerifier: verifier, redirectUri: 'http://127.0.0.1:4000/back' }
const dictated = { raw: 'hi', formatted: 'Hi.', language: 'en', durationMs: 900, style, fallback: false }
const result = {
  requestId: id,
  ...dictated,
  timings: { recognitionMs: 1, formattingMs: 1, totalMs: 2 },
}

const LIMITS: Record<string, Limits> = {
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
    passes: [{}, { local: { personId: id }, device: { platform: 'linux', name: 'Desk' } }],
    fails: [{ code: '12345' }, { code: '1234567' }, { code: '12345a' }, { email: `${letters(250)}@a.io` }],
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
  const message = (record: z.ZodType, body: object) => record.safeParse(body).error?.issues[0]?.message
  expect(message(UpdateMe, {})).toBe('Nothing to change')
  expect(message(UpdateMe, { uiLanguage: null })).toBeUndefined()
  expect(message(AppleSignIn, {})).toBe('Send idToken or code')
  expect(message(AppleSignIn, { idToken: letters(10), code: 'c' })).toBe('Send idToken or code')
  expect(message(GoogleSignIn, {})).toBe('Send idToken, or code with codeVerifier and redirectUri')
})

test('drops what a record does not define and fills in defaults', () => {
  expect(Person.parse({ ...person, plan: 'pro' })).toEqual(person)
  expect(StreamStart.parse({ type: 'start', sessionId: id, encoding: 'pcm16' })).toHaveProperty(
    'sampleRateHz',
    16_000,
  )
})
