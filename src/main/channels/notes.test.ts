/*
 * Calls the note channels directly, with a real `NotesStore` in a temporary folder and recording
 * proxies for the parts that only act. `called` lists the methods asked of those proxies and the
 * notes that were filed, `changed` the ids that lists were told about, and `served` sets what a
 * proxy method returns. All of it is set up anew before each test, so tests can change it freely.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { LocalNote } from '../../shared/records/notes'
import { newQuickNote } from '../notes/quick-notes'
import { NotesStore } from '../notes/store'
import { type NotesChannelDeps, notesAnswers } from './notes'

vi.mock('electron', () => ({}))

const ADA = { personId: 'ada', workspaceId: 'w1' }
/**
 * None of the channels reads its asker, so null does for all of them.
 */
const NOBODY = null as never

let dataDir: string
let store: NotesStore
let answers: ReturnType<typeof notesAnswers>
const called: string[] = []
const changed: string[] = []
/** What the service answers, by method. */
let served: Record<string, unknown>

beforeEach(() => {
  // Replaced here and not in the proxies, which look `served` up at the time of the call; a test
  // can therefore set an answer after the setup.
  served = {}
  dataDir = mkdtempSync(join(tmpdir(), 'ravvel-channels-'))
  store = new NotesStore(dataDir)
  store.open('ada')
  called.length = 0
  changed.length = 0
  /** Stands for the parts that only act: it notes what is asked of them. */
  const acting = (name: string): never =>
    new Proxy(
      {},
      {
        // Every property is a function that records its name, as in 'uploads.retry', so no method
        // has to be listed beforehand.
        get: (_target, method) => () => {
          called.push(`${name}.${String(method)}`)
          return served[String(method)]
        },
      },
    ) as never
  answers = notesAnswers({
    notes: {
      store,
      api: acting('api'),
      meeting: acting('meeting'),
      uploads: acting('uploads'),
      sharing: acting('sharing'),
      quickNotes: acting('quickNotes'),
      panel: acting('panel'),
      offers: acting('offers'),
      changed: (id: string) => changed.push(id),
      filed: (id: string) => called.push(`filed ${id}`),
    },
    // Ada is signed in throughout, so a note with another `ownerId` belongs to a colleague.
    account: () => ({ person: () => ADA, activeWorkspaceId: () => ADA.workspaceId }),
    microphoneTest: { active: false },
    editionNotice: () => null,
    settings: { get: () => ({ notesSeenAt: 0 }), remember() {} },
    platform: 'linux',
  } as unknown as NotesChannelDeps)
})
afterEach(() => rmSync(dataDir, { recursive: true, force: true }))

/**
 * Puts a note of Ada's in the store, with the given fields changed, and returns its id.
 */
const keep = (change: Partial<LocalNote> = {}) =>
  store.put({ ...newQuickNote(ADA, { typed: 'Milk' }), ...change }).id

describe('a colleague’s note', () => {
  // Arguments that follow the note's id, by channel. They are valid ones, so a refusal can come
  // only from the note's owner.
  const asked = {
    notesType: ['x'],
    notesRename: ['x'],
    notesNameThem: ['x'],
    notesNameVoice: ['s1', 'x'],
    notesAddAttendee: [{ name: 'x' }],
    notesTick: [0, true],
    notesMove: ['x'],
    notesShare: [true],
    notesRemove: [],
    notesEnhance: ['auto'],
    notesRetry: [],
    notesResumeAutoStopped: [],
  }
  it.each(Object.entries(asked))('isn’t changed by %s', async (channel, args) => {
    const id = keep({ ownerId: 'ben' })
    const before = store.get(id)
    const answer = answers[channel as 'notesType'] as (...all: unknown[]) => unknown
    // Awaited because some of these channels answer with a promise; each sentence has to begin
    // with 'Only'.
    expect(await answer(NOBODY, id, ...args)).toMatchObject({
      ok: false,
      message: expect.stringMatching(/^Only/),
    })
    // A refusal must leave no trace: the stored note is equal to the one before, and no other part
    // was asked to do anything.
    expect(store.get(id)).toEqual(before)
    expect(called).toEqual([])
  })
})

it('a text that doesn’t fit is refused, and a longer one that is there can still be changed', async () => {
  // One character over the limit of 50,000.
  const long = 'x'.repeat(50_001)
  const id = keep()
  expect(answers.notesType(NOBODY, id, long, 'Milk')).toEqual({
    ok: false,
    message: 'Keep the text under 50,000 characters.',
  })
  expect(store.get(id)?.typed).toBe('Milk')
  // This note already holds 50,003 characters, so taking two away is allowed although 50,001 are
  // still too many for a new text.
  const imported = keep({ typed: `${long}yz` })
  expect(answers.notesType(NOBODY, imported, long, `${long}yz`)).toEqual({ ok: true, typed: long })
  expect(store.get(imported)?.typed).toBe(long)
})

it('a typed note is called after its first words until a person names it, and lists are told', () => {
  const id = keep({ typed: '', title: 'Quick note' })
  // Holds the text as the page last had it, which the channel needs as the base for merging.
  let from = ''
  const type = (typed: string) => {
    changed.length = 0
    answers.notesType(NOBODY, id, typed, from)
    from = typed
    return [store.get(id)!.title, changed.length]
  }
  expect(type('Oat')).toEqual(['Oat', 1])
  expect(type('**Oat milk**. And bread')).toEqual(['Oat milk', 1])
  expect(type('**Oat milk**. And bread\n\none\n\ntwo')).toEqual(['Oat milk', 1])
  // The first lines are what lists show, so a further paragraph this far down changes neither
  // title nor preview, and nobody is told.
  expect(type('**Oat milk**. And bread\n\none\n\ntwo\n\nthree')).toEqual(['Oat milk', 0])
  answers.notesRename(NOBODY, id, 'Shopping')
  // The title stays as the person chose it; the one call comes from the new beginning of the text.
  expect(type('Bread')).toEqual(['Shopping', 1])
})

it('a note moves into a folder by its id or its name, and out of one that is gone', () => {
  const id = keep()
  const folderOf = () => store.folders('w1').find((folder) => folder.id === store.get(id)?.folderId)?.name
  // In turn: a name no folder has, the id of a folder, an id whose folder doesn't exist, and no
  // folder at all. The third must not create a folder named after the id.
  for (const [folder, expected] of [
    ['Sales', 'Sales'],
    [store.addFolder('w1', 'Team').id, 'Team'],
    ['0c7e7e0e-7a53-4b53-9f0f-2f2b7a6d5a11', undefined],
    [null, undefined],
  ] as const) {
    expect(answers.notesMove(NOBODY, id, folder)).toEqual({ ok: true })
    expect(folderOf()).toBe(expected)
  }
  // Only the two moves that ended in a folder count as filing.
  expect(called).toEqual([`filed ${id}`, `filed ${id}`])
})

it('a voice that gets a name has it wherever the note speaks of it', async () => {
  const id = keep({ kind: 'meeting' })
  const item = { text: 'Send the numbers', owner: 'Ben', from: 'transcript' as const }
  const writeup = { title: '', sections: [], decisions: [], actionItems: [item], people: [], model: '' }
  const enhancedLines = [{ kind: 'bullet', text: 'Send the numbers (Ben)', from: 'transcript' }]
  // The empty transcript stands for a service that sends none back; the stored one is kept in that
  // case.
  served.nameSpeaker = { transcript: [], writeup, enhancedLines }
  expect(await answers.notesNameVoice(NOBODY, id, 's1', 'Ben')).toEqual({ ok: true })
  expect(store.get(id)).toMatchObject({ writeup, enhancedLines })
})

it('what pages send by mistake does no harm', async () => {
  const id = keep()
  expect(answers.notesTick(NOBODY, id, 1, true)).toEqual({ ok: true })
  // Ticking twice must not list the task twice.
  expect(answers.notesTick(NOBODY, id, 1, true)).toEqual({ ok: true })
  expect(store.get(id)?.ticked).toEqual([1])
  expect(answers.notesTick(NOBODY, id, '__proto__' as never, true)).toMatchObject({ ok: false })
  // A voice is 's' with one or two digits, so three are refused.
  expect(await answers.notesNameVoice(NOBODY, id, 's123', 'Ben')).toMatchObject({ ok: false })
  expect(answers.notesAddAttendee(NOBODY, id, { name: ' ' })).toMatchObject({ ok: false })
  expect(answers.notesRename(NOBODY, '../../etc/passwd', 'x')).toMatchObject({ ok: false })
  expect(await answers.notesPage(NOBODY, null as never)).toMatchObject({ rows: [{ id }] })
  expect(answers.notesFolderCreate(NOBODY, ' ')).toMatchObject({
    ok: false,
    message: 'Give the folder a name.',
  })
})
