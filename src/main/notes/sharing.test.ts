/*
 * Runs NoteSharing against a real NotesStore in a temporary folder, with a service that has just
 * the methods a test gives it. Each test starts from one finished, publicly shared note of Ada's;
 * `changed` and `removed` collect what the class reports and deletes. The tests cover what is kept
 * of a link's state, deletion while the service is silent, and the second ways taken when the
 * service has lost a note or can't draft mails.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { offlineFailure } from '@ravvel/contract/errors'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { NotesApi } from './api'
import { newQuickNote } from './quick-notes'
import { NoteSharing } from './sharing'
import { NotesStore } from './store'
import { refused } from './testing/rig'

const ADA = { personId: 'ada', workspaceId: 'w1' }
const SHARE = {
  visibility: 'public',
  token: 't1',
  url: 'https://x.org/t/t1',
  allowChat: true,
  showTranscript: false,
}

let dataDir: string
let store: NotesStore
let changed: string[]
let removed: string[]
let id: string

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'ravvel-sharing-'))
  store = new NotesStore(dataDir)
  store.open('ada')
  changed = []
  removed = []
  const transcript = [{ speaker: 'Them' as const, startMs: 0, endMs: 1, text: 'Friday.', chunk: 0 }]
  // With `created` and a recorded length the note counts as one the service has, so that remove()
  // also calls the service.
  const note = { ...newQuickNote(ADA, { typed: 'Milk' }), created: true, recordedMs: 9, transcript }
  id = store.put({ ...note, shareVisibility: 'public', shareUrl: SHARE.url }).id
})
afterEach(() => rmSync(dataDir, { recursive: true, force: true }))

const sharing = (api: Partial<Record<keyof NotesApi, (...args: never[]) => Promise<unknown>>>) =>
  new NoteSharing({
    api: api as unknown as NotesApi,
    store,
    uploads: {
      abort() {},
      forget() {},
      pump: async () => {},
      removeRecording: (it: string) => removed.push(`recording ${it}`),
    } as never,
    meeting: { current: null, stop: async () => ({ ok: true }), dismissAutoStopped() {} },
    who: () => ADA,
    changed: (it) => changed.push(it),
    // This fails on every call, so the deletion test also shows that a failure here holds nothing
    // up.
    async removeListenCopies(it) {
      removed.push(`copies ${it}`)
      throw new Error('their sound is in use')
    },
    log() {},
  })

const failing = (error: Error) => async () => {
  throw error
}

// The first answer brings a token and settings the stored note lacks, so it is recorded and told.
// The second and third match field by field.
it('tells of a changed link once, though everyone who hears of it asks again', async () => {
  const asking = sharing({ getShare: async () => SHARE })
  for (let turn = 0; turn < 3; turn++) expect(await asking.getShare(id)).toEqual({ ok: true, share: SHARE })
  expect(changed).toEqual([id])
})

// Looking passes the note's present visibility along, here "shared"; updating passes none, and a
// closed link then makes the note private.
it('takes a note from no colleague by looking at its closed link, but by closing it', async () => {
  store.update(id, (note) => ({ ...note, visibility: 'shared', shareVisibility: 'private' }))
  const closed = async () => ({ ...SHARE, visibility: 'private' })
  await sharing({ getShare: closed }).getShare(id)
  expect(store.get(id)?.visibility).toBe('shared')
  await sharing({ updateShare: closed }).updateShare(id, { visibility: 'private' })
  expect(store.get(id)?.visibility).toBe('private')
})

it('never says that a link is closed which still opens', async () => {
  for (const error of [refused(404), refused(500), offlineFailure('no network')]) {
    const answer = await sharing({ updateShare: failing(error) }).updateShare(id, { visibility: 'private' })
    expect(answer.ok).toBe(false)
    expect(store.get(id)?.shareVisibility).toBe('public')
  }
})

it.each<[string, () => Promise<unknown>]>([
  ['can’t be reached', failing(offlineFailure('no network'))],
  ['hasn’t answered when the person signs out', () => new Promise(() => {})],
])('deletes a note with its sound and its copies, though the service %s', async (_what, remove) => {
  const removing = sharing({ remove }).remove(id)
  // Signing out and in again comes after remove() has run up to its first await, by which time the
  // note must have left the store.
  store.open(null)
  store.open('ada')
  expect(store.get(id)).toBeNull()
  expect(await removing).toEqual({ ok: true })
  expect(removed).toEqual([`copies ${id}`, `recording ${id}`])
})

it('gives a service that has lost the note all that was said, and asks again', async () => {
  const asked: unknown[] = []
  const api = {
    create: async () => {},
    ask: async (...args: unknown[]) => {
      // The fourth argument is the context. It holds the typed text alone at first, and the
      // transcript as well once the service has answered 404.
      asked.push(args[3])
      if (asked.length === 1) throw refused(404)
      return { answer: 'On Friday.', sources: [] }
    },
  }
  expect(await sharing(api).ask(id, 'When?')).toMatchObject({ ok: true, answer: { answer: 'On Friday.' } })
  expect(asked).toEqual(['Milk', 'Milk\n\nTranscript:\nThem: Friday.'])
})

it('drafts a mail with a service that has no drafts', async () => {
  const answer = 'Subject: Friday\n\nHello Ana,\nsee you then.'
  const draft = (text: string) =>
    sharing({
      followUpEmail: failing(refused(501)),
      ask: async () => ({ answer: text, sources: [] }),
    }).followUpEmail(id)
  expect(await draft(answer)).toEqual({
    ok: true,
    draft: { subject: 'Friday', body: 'Hello Ana,\nsee you then.' },
  })
  // Without a subject line the whole answer becomes the body, and the subject is made from the
  // note's title.
  expect(await draft('Hello')).toMatchObject({ draft: { subject: 'Follow-up: Milk', body: 'Hello' } })
})
