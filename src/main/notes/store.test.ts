/*
 * Tests NotesStore on a real disk folder together with the real database from the companions'
 * core. Finished notes live as rows in that database, while unfinished ones wait in a JSON file
 * per person. The tests move notes between the two, damage either side, take the database away and
 * let a second writer change rows. Calling open() again stands for a restart, because a new store
 * then has to find everything on disk.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { Store } from '../../../companions/core'
import { forOthers } from '../../shared/notes/for-others'
import { enhancedMarkdown } from '../../shared/notes/writeup'
import type { LocalNote } from '../../shared/records/notes'
import { fromCore, rowChange } from './envelope'
import type { NotesCore } from './notes-core'
import { newQuickNote } from './quick-notes'
import { NotesStore } from './store'

const ALL = { query: '', kind: null, folderId: null, unfiled: false, cursor: null, limit: 50 }

let dataDir: string
let core: NotesCore
let hasCore: boolean
let store: NotesStore
let me: { personId: string; workspaceId: string }

function open(): NotesStore {
  // The store gets a function, not the database itself, so a test can switch `hasCore` and the
  // same store sees it come or go.
  store = new NotesStore(dataDir, () => (hasCore ? core : null))
  store.open(me.personId)
  return store
}

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'ravvel-store-'))
  const handle = Store.open(join(dataDir, 'person.db'))
  const scope = handle.localScope()
  me = { personId: scope.ownerId, workspaceId: scope.workspaceId }
  core = { ...handle, scope, personId: scope.ownerId }
  hasCore = true
  open()
})
afterEach(() => rmSync(dataDir, { recursive: true, force: true }))

const note = (change: Partial<LocalNote> = {}): LocalNote => ({
  ...newQuickNote(me, { typed: 'Milk' }),
  ...change,
})
/**
 * Without an end and with the status "recording" the note is unfinished, and so belongs in the
 * file and not in a row.
 */
const recording = (change: Partial<LocalNote> = {}) =>
  note({ kind: 'meeting', status: 'recording', title: 'Call', endedAt: null, ...change })
const titles = async (wish = {}) =>
  (await store.page(me.workspaceId, { ...ALL, ...wish })).notes.map(({ title }) => title)
const files = () => readdirSync(join(dataDir, 'notes')).sort()

describe('a note', () => {
  it('that is finished comes back from its row as it was', () => {
    const full = note({
      kind: 'meeting',
      title: 'Launch',
      transcript: [{ speaker: 'You', startMs: 0, endMs: 900, text: 'Hello.', chunk: 0 }],
      enhancedLines: [{ kind: 'bullet', text: 'Greeting', from: 'transcript' }],
      calendarEvent: { id: 'e1', title: 'Launch' },
      shareToken: null,
      ticked: [2],
    })
    // `updatedAt` is left out of the comparison. `created` is expected to be true after the
    // reading, whatever the note said before.
    const { updatedAt: _, ...kept } = store.put(full)
    expect(open().get(full.id)).toMatchObject({ ...kept, created: true })
  })

  it('that another program made has its text alone', () => {
    const row = core.addNote(core.scope, {
      kind: 'voice',
      title: 'Old',
      bodyText: 'Eggs',
      transcript: '{"v":2}',
    })
    expect(store.get(row.id)).toMatchObject({ status: 'done', typed: 'Eggs', transcript: [], writeup: null })
  })

  it('with a damaged transcript keeps the lines that are whole, and can be changed', () => {
    const whole = { speaker: 'You' as const, startMs: 0, endMs: 900, text: 'Hello.', chunk: 0 }
    // Two broken entries come before the whole one, so a reader that gave up at the first would
    // lose the good line.
    const transcript = ['Hello?', null, whole] as LocalNote['transcript']
    const unfinished = recording({ transcript })
    mkdirSync(join(dataDir, 'notes'), { recursive: true })
    writeFileSync(
      join(dataDir, 'notes', `${me.personId}.json`),
      JSON.stringify({ version: 2, pending: [unfinished] }),
    )
    const row = core.addNote(core.scope, {
      kind: 'meeting',
      title: 'Old',
      bodyText: '',
      transcript: JSON.stringify({ v: 1, lines: transcript }),
    })
    open()
    // One note comes from the file and one from a row: both ways in have to drop the broken lines,
    // and both notes must still take a change.
    for (const id of [unfinished.id, row.id]) {
      expect(store.get(id)!.transcript).toEqual([whole])
      expect(store.put({ ...store.get(id)!, title: 'New' })).toMatchObject({ title: 'New' })
    }
  })

  it('of another computer may hold anything, and only what is sound of it counts', () => {
    const line = { kind: 'bullet', text: 'Whole', from: 'transcript' }
    // Each value is put into every field in turn, from plain null to an object whose inner parts
    // have the wrong types.
    const odd = [null, 1, 'x', [null], {}, { title: 'x', sections: [1], attendees: [{ name: {} }] }]
    for (const value of odd) {
      const envelope = {
        v: 1,
        lines: [value],
        writeup: value,
        enhancedLines: [value, line],
        calendarEvent: value,
        speakers: [value],
        callNames: value,
        ticked: value,
        themName: value,
        template: value,
        shareUrl: value,
        recordedMs: value,
      }
      const { id } = core.addNote(core.scope, {
        kind: 'meeting',
        title: 'Long '.repeat(100_000),
        bodyText: '',
        transcript: JSON.stringify(envelope),
      })
      const kept = store.get(id)!
      expect(kept).toMatchObject({ writeup: null, enhancedLines: [line], transcript: [] })
      expect(kept.title).toHaveLength(200)
      expect(enhancedMarkdown(forOthers(kept, 'Ann'))).toContain('Whole')
    }
    // No odd row may vanish from the list: what can't be read costs a note its fields, not its
    // place.
    expect(store.all(me.workspaceId)).toHaveLength(odd.length)
  })

  it('keeps every typed word through a crash, and writes little for each key', () => {
    const long = Array.from({ length: 3000 }, (_, index) => ({
      speaker: 'Them' as const,
      startMs: index,
      endMs: index,
      text: 'As I said before.',
      chunk: 0,
    }))
    // The long transcript makes the file large, so writing all of it for each key would be costly.
    const { id } = store.put(recording({ transcript: long }))
    const file = join(dataDir, 'notes', `${me.personId}.json`)
    const before = readFileSync(file, 'utf8')
    store.update(id, (it) => ({ ...it, typed: 'Budget' }), { typing: true })
    // With `typing` the big file stays byte for byte the same, yet the new store below finds the
    // word. The typed text must therefore have been kept somewhere else on disk.
    expect(readFileSync(file, 'utf8')).toBe(before)
    expect(open().get(id)).toMatchObject({ typed: 'Budget', transcript: long })
  })

  it('in the making keeps what another computer writes in it, also over a restart', () => {
    vi.useFakeTimers()
    const { id } = store.put(recording({ typed: 'Budget' }))
    const type = (typed: string) => store.update(id, (it) => ({ ...it, typed }), { typing: true })
    // Writes to the row behind the store's back, as another computer's change would arrive,
    // starting from what the row holds now.
    const elsewhere = (change: Partial<LocalNote>) => {
      const { title, bodyText, transcript } = rowChange({ ...fromCore(core.getNote(id)), ...change })
      core.updateNote(id, { title, bodyText, transcript })
    }
    type('Budget is')
    // The pause lies between the two typed texts, so "Budget is" is the text both sides share when
    // the other computer adds its paragraph to it.
    vi.advanceTimersByTime(2000)
    type('Budget is tight')
    elsewhere({ title: 'Friday', typed: 'Budget is\n\nAsk Ben' })
    open()
    store.takeIn()
    // Both changes last: "tight" was typed here, and the title and "Ask Ben" came from the row.
    expect(store.get(id)).toMatchObject({ title: 'Friday', typed: 'Budget is tight\n\nAsk Ben' })
    elsewhere({ typed: 'Budget is\n\nAsk Ben\n\nAsk Ada' })
    vi.useRealTimers()
    // takeIn() isn't called this time. Finishing the note has to bring in "Ask Ada" by itself
    // before the row is written, or that paragraph would be lost.
    store.update(id, (it) => ({ ...it, status: 'done', endedAt: 1 }))
    expect(store.pending).toEqual([])
    const typed = 'Budget is tight\n\nAsk Ben\n\nAsk Ada'
    expect(store.get(id)).toMatchObject({ title: 'Friday', typed, status: 'done' })
  })

  // Each turn changes the title and restarts. If the store took the older title in the row for
  // news from elsewhere, "Monday" would fall back to "Friday".
  it('in the making takes its own name for no news after a restart', () => {
    const { id } = store.put(recording())
    for (const title of ['Friday', 'Monday']) {
      store.update(id, (it) => ({ ...it, title }))
      expect(store.get(id)?.title).toBe(title)
      open()
    }
  })

  it('finished while the database is away reaches it later', () => {
    hasCore = false
    // With no database even a finished note waits among the pending ones; migrate() moves it and
    // answers how many it moved.
    const { id } = store.put(note())
    hasCore = true
    expect(store.migrate()).toBe(1)
    expect(core.getNote(id).title).toBe('Milk')
    expect(store.pending).toEqual([])
  })

  it('survives a disk that refuses for a while', () => {
    vi.useFakeTimers()
    const { id } = store.put(recording())
    const file = join(dataDir, 'notes', `${me.personId}.json.tmp`)
    // A folder in the place of the temporary file makes each write fail until it is removed.
    mkdirSync(file)
    // The change counts in memory although the disk refused it. It is written once the disk allows
    // it, here within five seconds.
    expect(store.record(id, (it) => ({ ...it, status: 'writing' }))?.status).toBe('writing')
    rmSync(file, { recursive: true })
    vi.advanceTimersByTime(5000)
    vi.useRealTimers()
    expect(open().get(id)?.status).toBe('writing')
  })
})

// Unlike a change to a note that is already kept, a new note that can't be written makes put()
// throw and leaves no trace in memory. The blocked file stops the recorded note, the failing
// addNote the quick one.
it.each(['recorded', 'quick'])('a new %s note that the disk refuses isn’t there', (kind) => {
  mkdirSync(join(dataDir, 'notes', `${me.personId}.json.tmp`), { recursive: true })
  core.addNote = () => {
    throw new Error('the disk is full, nothing was saved')
  }
  expect(() => store.put(kind === 'quick' ? note() : recording())).toThrow()
  expect(store.all(me.workspaceId)).toEqual([])
})

describe('the list', () => {
  it('has unfinished notes first, and counts each note once', async () => {
    store.put(note({ title: 'Shopping' }))
    store.put(recording())
    // The unfinished note comes first although it was put in second. It isn't in the database's
    // finished rows, so the page has to join both sources, and the filters below must hold for
    // each.
    expect(await titles()).toEqual(['Call', 'Shopping'])
    expect(await titles({ kind: 'voice' })).toEqual(['Shopping'])
    expect(await titles({ query: 'CALL' })).toEqual(['Call'])
    expect(store.counts(me.workspaceId, [])).toMatchObject({ all: 2, meetings: 1, quickNotes: 1, unfiled: 2 })
  })

  it('tells whether somebody else was heard before', async () => {
    const heard = (speaker: 'You' | 'Them'): Partial<LocalNote> => ({
      status: 'done',
      transcript: [{ speaker, startMs: 0, endMs: 1, text: 'Hello.', chunk: 0 }],
    })
    // The window runs from 5000 to 9000. The notes with "Them" start at 4999 and 9001, just
    // outside it; at 5000 there are just a note with "You" alone and a quick note, so the answer
    // is false.
    const [since, now] = [5000, 9000]
    const hasTalked = () => store.hasTalked([me.workspaceId], recording({ startedAt: now }), since)
    store.put(recording({ startedAt: since - 1, ...heard('Them') }))
    store.put(recording({ startedAt: since, ...heard('You') }))
    store.put(recording({ startedAt: now + 1, ...heard('Them') }))
    store.put(note({ startedAt: since }))
    expect(await hasTalked()).toBe(false)
    // A note still being written up counts even without a line, since who spoke isn't settled yet.
    const { id } = store.put(recording({ startedAt: since, status: 'writing' }))
    expect(await hasTalked()).toBe(true)
    store.update(id, (it) => ({ ...it, ...heard('Them') }))
    expect(await hasTalked()).toBe(true)
  })

  it('reads a long note again only when it has changed', async () => {
    const { id } = store.put(note())
    await titles()
    // The spy still calls the real method. The first titles() has read the note already, so the
    // second must do without getNote until the row changes.
    const getNote = vi.spyOn(core, 'getNote')
    await titles()
    expect(getNote).not.toHaveBeenCalled()
    core.updateNote(id, { title: 'Bread' })
    expect(await titles()).toEqual(['Bread'])
  })
})

describe('the notes file', () => {
  // Writes a file of the first version, which held finished notes and folders too. Of its two
  // notes one is finished and filed, the other is still being written up.
  const first = () => {
    const folder = { id: 'f1', workspaceId: me.workspaceId, name: 'Team' }
    const notes = [note({ folderId: 'f1' }), recording({ status: 'writing' })]
    mkdirSync(join(dataDir, 'notes'), { recursive: true })
    writeFileSync(
      join(dataDir, 'notes', `${me.personId}.json`),
      JSON.stringify({ version: 1, notes, folders: [folder] }),
    )
  }

  it('of the first version moves into the database, and stays beside it', async () => {
    first()
    expect(open().migrate()).toBe(2)
    const [folder] = store.folders(me.workspaceId)
    expect(folder).toMatchObject({ name: 'Team' })
    // The folder is looked up by the id it has after the move, so this shows that the note
    // followed its folder.
    expect(await titles({ folderId: folder!.id })).toEqual(['Milk'])
    // The unfinished note stays in the file, now in the newer form; the old content lies beside it
    // under the name with "v1".
    expect(store.pending.map(({ status }) => status)).toEqual(['writing'])
    expect(files()).toEqual([`${me.personId}.json`, `${me.personId}.v1.json`])
  })

  it('holds everything while there is no database', () => {
    first()
    hasCore = false
    open().put(recording())
    // Two notes from the old file and the one just put in. The store is opened again in between,
    // so the new one was written without a database.
    expect(open().all(me.workspaceId)).toHaveLength(3)
    expect(store.folders(me.workspaceId)).toHaveLength(1)
  })

  // The cases are a file cut off halfway, JSON of the wrong shape, and a list whose entries are
  // not whole notes. After each the store must open and still take a new note.
  it.each(['{"version":2,"pen', '[]', '"text"', '{"version":2,"pending":[{"id":"n1"},7,null]}'])(
    'that holds %s hurts nobody',
    async (content) => {
      mkdirSync(join(dataDir, 'notes'), { recursive: true })
      writeFileSync(join(dataDir, 'notes', `${me.personId}.json`), content)
      open().put(recording())
      expect(await titles()).toContain('Call')
    },
  )
})

describe('a folder', () => {
  it('has a name of its own, in any letter case', () => {
    const team = store.addFolder(me.workspaceId, ' Team ')
    // Adding a name that exists gives back the same folder, and spaces around a name don't count.
    expect(store.addFolder(me.workspaceId, 'TEAM')).toEqual(team)
    // A folder may take its own name in another letter case; the clash below arises only with a
    // different folder.
    expect(store.renameFolder(me.workspaceId, team.id, 'team').name).toBe('team')
    store.addFolder(me.workspaceId, 'Sales')
    expect(() => store.renameFolder(me.workspaceId, team.id, 'sales')).toThrow('“sales” already exists')
    expect(() => store.addFolder(me.workspaceId, '  ')).toThrow('Give the folder a name.')
  })

  it('leaves its notes behind when it goes', () => {
    const { id: folderId } = store.addFolder(me.workspaceId, 'Team')
    // One note is in the database and one in the file, so deleting the folder has to clear its id
    // in both places.
    const ids = [store.put(note({ folderId })).id, store.put(recording({ folderId })).id]
    store.deleteFolder(me.workspaceId, folderId)
    expect(ids.map((id) => store.get(id)?.folderId)).toEqual([null, null])
    expect(store.folders(me.workspaceId)).toEqual([])
  })
})
