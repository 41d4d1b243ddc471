/*
 * Runs note export and sending against stubbed dependencies, while the file system under them is
 * real. The export test writes into a temporary folder and reads the result back, so content,
 * ending and permissions are checked on disk. The sending tests build their dependencies with one
 * helper that records what was copied, opened or told, and override only the service answers that
 * a case is about. Two fixtures, a quick note and a meeting derived from it, are shared and never
 * changed; variants are spread copies.
 */
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { AccountFailure } from '@ravvel/contract/errors'
import { afterAll, expect, it } from 'vitest'
import type { Autosent, LocalNote } from '../../shared/records/notes'
import { type ExportDeps, exportNote, fileNameOf } from './export'
import { noteHtml } from './export-page'
import { autosendNote, type SendDeps, sendNote } from './export-send'
import { newQuickNote } from './quick-notes'

const folder = mkdtempSync(join(tmpdir(), 'ravvel-export-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const quick = newQuickNote(
  { personId: 'p1', workspaceId: 'w1' },
  { title: 'Plan', typed: '- one\n  - two\n\nEnd' },
)
/**
 * The export reads only the start, the speaker or label, and the text of a line, so end and chunk
 * can stay 0.
 */
const line = { endMs: 0, chunk: 0, speaker: 'Them' as const }
const meeting: LocalNote = {
  ...quick,
  kind: 'meeting',
  folderId: 'f1',
  transcript: [
    { ...line, startMs: 5000, text: 'Hello.' },
    { ...line, startMs: 754_900, text: 'Goodbye.', label: 'Ben' },
  ],
}

it('writes what the file’s ending says, for its owner only', async () => {
  const wanted: string[] = []
  // The stubs read this when they are called, so `written` must set it before it starts an export.
  let name = ''
  const deps: ExportDeps = {
    note: (id) => (id === 'gone' ? null : meeting),
    api: {
      exportDocx: async (_workspace, title) => {
        if (name === 'offline.docx') throw new Error('no answer')
        return Buffer.from(`Word: ${title}`)
      },
    },
    chooseFile: async (proposed, format) => {
      wanted.push(`${proposed} ${format}`)
      // An empty name comes back as an empty path, which `exportNote` treats like null: cancelled.
      return name && join(folder, name)
    },
    // Hands the page back as its own bytes, so that the "PDF" can be read as text below.
    print: async (html) => Buffer.from(html),
    log() {},
  }
  const written = async (file: string, format?: 'pdf' | 'docx') => {
    name = file
    const answer = await exportNote(deps, 'n1', format)
    return answer.ok ? readFileSync(answer.path, 'utf8') : answer.message
  }
  expect(await written('a.md')).toBe(
    '# Plan\n\n- one\n  - two\n\nEnd\n\n## Transcript\n\n[0:05] Them: Hello.\n\n[12:34] Ben: Goodbye.\n',
  )
  // The mask drops the file type bits and leaves the permissions.
  expect(statSync(join(folder, 'a.md')).mode & 0o777).toBe(0o600)
  // The capital ending shows that case doesn't matter. 754,900 ms are 754 whole seconds, hence
  // 12:34.
  expect(await written('b.PDF')).toMatch(/<h1>Plan<\/h1>.*\[12:34] Ben: Goodbye\./s)
  // Without an ending in the path, the format passed in decides.
  expect(await written('chosen without an ending', 'docx')).toBe('Word: Plan')
  expect(await written('offline.docx')).toMatch(/Word file/)
  expect(await written('')).toBe('Nothing was exported.')
  // `name` is still empty from the call before, so this one is cancelled too.
  expect(await exportNote(deps, 'n1')).toMatchObject({ cancelled: true })
  expect(await exportNote(deps, 'gone')).toEqual({ ok: false, message: 'This note is gone.' })
  // The second and third calls: the format reaches the chooser as it was passed, also when there
  // is none.
  expect(wanted.slice(1, 3)).toEqual(['Plan undefined', 'Plan docx'])
})

it('proposes names that every disk takes', () => {
  const names = ['Q3: plans / "budget"?', '../..\\etc', '日本 の\n会議 v1.2_a-b', '🎉', 'x'.repeat(200)]
  // Forbidden characters go first, then runs of white space shrink to one space, which also turns
  // the line break into one. A title with nothing left becomes "Note".
  expect(names.map(fileNameOf)).toEqual([
    'Q3 plans budget',
    '....etc',
    '日本 の 会議 v1.2_a-b',
    'Note',
    'x'.repeat(80),
  ])
})

it('prints the title once, and where links lead', () => {
  const page = noteHtml(
    'Plan <b>',
    '# Plan <b>\n\n[site](https://a.b) https://c.d **[two *words*](https://e.f)**',
  )
  expect(page.match(/<h1>/g)).toHaveLength(1)
  // Removes the real tags only; the title's `<b>` was escaped and therefore survives as text.
  const text = page.replace(/.*<body>/s, '').replace(/<[^>]+>/g, '')
  expect(text.trim()).toBe('Plan &lt;b&gt;site (https://a.b) https://c.d two words (https://e.f)')
})

/** Sends from a service that refuses or knows what the test says. */
function sender(answers: Partial<SendDeps['api']>, note = meeting) {
  const copied: string[] = []
  const opened: string[] = []
  const told: Autosent[] = []
  const deps: SendDeps = {
    note: () => note,
    api: {
      autosend: async () => ({ status: 'none' }),
      folderSend: async () => ({ send: null }),
      get: async () => undefined,
      ...answers,
    },
    sharing: { getShare: async () => ({ ok: false, message: 'no' }) },
    serviceUrl: () => 'https://service.example/',
    // Syncing fails in each of these tests, which shows that posting goes on regardless.
    syncNow: () => Promise.reject(new Error('offline')),
    copy: async (text) => void copied.push(text),
    open: async (address) => void opened.push(address),
    autosent: (sent) => told.push(sent),
    unposted: new Map(),
    log() {},
  }
  return { deps, copied, opened, told }
}

it('tells of a note that its folder posted, and why one was not', async () => {
  const place = { provider: 'slack', targetName: '#plans' } as const
  const posted = sender({ autosend: async () => ({ status: 'sent', ...place, url: 'https://s.example/1' }) })
  await autosendNote(posted.deps, 'n1')
  expect(posted.told).toEqual([{ id: 'n1', ...place, url: 'https://s.example/1', error: null }])

  const refused = sender({
    autosend: () => Promise.reject(new AccountFailure(410, 'gone', 'The channel is gone')),
    folderSend: async () => ({ send: { ...place, targetId: 'c1' } }),
  })
  await autosendNote(refused.deps, 'n1')
  // The provider and the target's name come from `folderSend`, as the refused call returned
  // neither.
  expect(refused.told).toMatchObject([{ ...place, url: null, error: expect.stringMatching(/\w/) }])
  // It is kept for whoever comes back to the notes, until the note is posted.
  expect([...refused.deps.unposted.values()]).toEqual(refused.told)
  // `autosendNote` takes `api` from its dependencies on each call, so the swapped answer counts.
  // "already" clears the kept failure without telling anything new.
  refused.deps.api.autosend = async () => ({ status: 'already' })
  await autosendNote(refused.deps, 'n1')
  expect(refused.deps.unposted.size).toBe(0)

  const unfiled = sender({ autosend: () => Promise.reject(new Error('never asked')) }, quick)
  await autosendNote(unfiled.deps, 'n1')
  expect(unfiled.told).toEqual([])
})

it('copies for Slack what is read', async () => {
  // The escaped star must arrive as a plain one, and the bold marks must vanish; only the title
  // gets Slack's own stars.
  const { deps, copied } = sender({}, { ...quick, typed: '**5\\*3**\n- one' })
  await sendNote(deps, 'n1', 'slack')
  expect(copied).toEqual(['*Plan*\n\n5*3\n- one'])
})

it('finds a link for every note, and keeps an issue’s address short', async () => {
  const linkFrom = async (answers: Partial<SendDeps['api']>, change: Partial<LocalNote> = {}) => {
    // The space in the id shows that it is encoded in a link that is built here. Since `getShare`
    // refuses, the order seen is: the note's own address, the service's link, the built one.
    const { deps, copied } = sender(answers, { ...meeting, id: 'n 1', ...change })
    await sendNote(deps, 'n1', 'link')
    return copied[0]
  }
  expect(await linkFrom({}, { shareUrl: 'https://x.org/t/1' })).toBe('https://x.org/t/1')
  expect(await linkFrom({ get: async () => ({ link: 'https://x.org/n/1' }) })).toBe('https://x.org/n/1')
  expect(await linkFrom({ get: () => Promise.reject(new Error('offline')) })).toBe(
    'https://service.example/n/n%201',
  )
  // Each emoji takes two UTF-16 units, and the limit counts units: 8 for the heading and its blank
  // line, then 2,996 emoji, make 6,000.
  const { deps, opened } = sender({}, { ...meeting, typed: '🎉'.repeat(9000) })
  await sendNote(deps, 'n1', 'linear')
  expect(new URL(opened[0]!).searchParams.get('description')).toHaveLength(6000)
})
