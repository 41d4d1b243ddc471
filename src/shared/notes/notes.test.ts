/*
 * Exercises the shared note helpers together: titles and short labels, write-ups as lines, text
 * and Markdown, list rows with search, and folder proposals. Nearly all cases start from one
 * sample write-up and the `note` factory, and change just the fields they are about. A change to
 * those defaults therefore shifts expectations in several tests at once.
 */
import type { Writeup } from '@ravvel/contract/notes'
import { describe, expect, it } from 'vitest'
import type { LocalNote } from '../records/notes'
import { suggestFolder } from './folders'
import { listRows, rowOf } from './rows'
import {
  appendParagraph,
  cleanSpeakerName,
  lengthWord,
  peopleLine,
  prosePreview,
  quickNoteTitle,
} from './titles'
import { enhancedLinesFromWriteup, enhancedMarkdown, writeupText } from './writeup'

/**
 * "You" among the people and an action item without an owner are there on purpose: the first must
 * vanish from the people line, the second must get no name in brackets.
 */
const writeup: Writeup = {
  title: 'Launch',
  sections: [{ heading: 'Plan', bullets: [{ text: 'Ship on Friday', from: 'typed' }] }],
  decisions: ['No delay'],
  actionItems: [
    { text: 'Send the report', owner: 'Ana', from: 'transcript' },
    { text: 'Book a room', owner: null, from: 'transcript' },
  ],
  people: ['You', 'Ana', 'Ben', 'Cleo', 'Dan'],
  model: 'm',
}

/**
 * `ticked` holds positions in the action items counted from 0, so [1] marks "Book a room" as done.
 */
const note = (change: Partial<LocalNote> = {}): LocalNote => ({
  id: 'n1',
  workspaceId: 'w1',
  ownerId: 'ada',
  kind: 'meeting',
  title: 'Launch',
  typed: '',
  status: 'done',
  startedAt: 5,
  endedAt: 6,
  recordedMs: 90_000,
  chunks: [],
  transcript: [{ speaker: 'Them', startMs: 0, endMs: 1, text: 'The budget is fine.', chunk: 0 }],
  writeup,
  ticked: [1],
  folderId: null,
  created: true,
  problem: null,
  updatedAt: 7,
  ...change,
})

// The long case has 7 × 13 = 91 characters and is cut after a whole word: 4 × 13 + 6 = 58
// characters, then the ellipsis. The Japanese case shows that its full stop does not end a title,
// unlike ". " in the first.
it.each([
  ['- [ ] Buy milk, and bread. Then call Ana.', 'Buy milk, and bread'],
  ['# \n\n**Ideas** for the proposal!', 'Ideas for the proposal'],
  ['牛乳を買う。パンも', '牛乳を買う。パンも'],
  ['', 'Quick note'],
  [`[x] ${'twelve chars '.repeat(7)}`, `${'twelve chars '.repeat(4)}twelve…`],
])('a quick note "%s" is called "%s"', (text, title) => {
  expect(quickNoteTitle(text)).toBe(title)
})

it('shortens what a list shows', () => {
  expect(appendParagraph('Milk\n\n', ' Bread ')).toBe('Milk\n\nBread')
  expect(prosePreview('# Milk\n\n* and  bread\n\nnot this')).toBe('Milk and bread')
  // Nothing recorded gives an empty word, and a minute and a half counts as 2 min.
  expect([0, 59_000, 90_000].map(lengthWord)).toEqual(['', 'under a minute', '2 min'])
  // Without "You" four people are left: three are named and the fourth is counted.
  expect(peopleLine(writeup.people)).toBe('Ana, Ben, Cleo +1')
  expect(cleanSpeakerName(' Ana\n\tSilva ')).toBe('Ana Silva')
})

describe('a write-up', () => {
  it('reads the same as lines, as text and as Markdown', () => {
    const enhancedLines = enhancedLinesFromWriteup(writeup)
    expect(enhancedLines.map(({ text }) => text)).toEqual([
      'Plan',
      'Ship on Friday',
      'Decisions',
      'No delay',
      'Action items',
      'Send the report (Ana)',
      'Book a room',
    ])
    expect(writeupText(note())).toMatch(
      /^Launch\n\nPlan\n- Ship on Friday\n\nDecisions\n- No delay\n\nAction items\n- \[ \] Send/,
    )
    // These lines already contain the action items, so no checkbox list may be added a second
    // time.
    expect(enhancedMarkdown(note({ enhancedLines }))).not.toContain('[ ]')
  })

  it('adds the action items that its lines lack, and the link for whoever may open it', () => {
    // With just a heading among the lines, the action items have to come from the write-up, along
    // with their ticks.
    const shared = note({
      enhancedLines: [{ kind: 'heading', text: 'Plan', from: 'transcript' }],
      shareUrl: 'https://x.org/t/1',
      shareVisibility: 'public',
    })
    expect(enhancedMarkdown(shared)).toBe(
      [
        '# Launch\n\n## Plan\n\n## Action items',
        '- [ ] Send the report (Ana)\n- [x] Book a room\n',
        '---\nChat with meeting transcript: https://x.org/t/1',
      ].join('\n'),
    )
    // Either change alone must hide the link: a private note, or one whose readers may not chat.
    for (const closed of [{ shareVisibility: 'private' }, { shareAllowChat: false }] as const)
      expect(enhancedMarkdown({ ...shared, ...closed })).not.toContain('https')
  })
})

it('keeps every sign of a write-up when it becomes Markdown', () => {
  // Asterisks would turn into emphasis and need a backslash, but underscores inside the address
  // must stay as they are or the link would change.
  const text = '5*3*4, see https://x.org/a_b_c.'
  const written = note({
    title: '2*3*4',
    writeup: null,
    enhancedLines: [{ kind: 'bullet', text, from: 'typed' }],
  })
  expect(enhancedMarkdown(written)).toBe('# 2\\*3\\*4\n- 5\\*3\\*4, see https://x.org/a_b_c.')
})

it('finds a note by its folder and by what was said, and shows where', () => {
  const folders = [{ id: 'f1', workspaceId: 'w1', name: 'Sales' }]
  const notes = [note({ folderId: 'f1' }), note({ id: 'n2', startedAt: 9, transcript: [], title: 'Later' })]
  // One word is in the folder's name and the other in the transcript, so the words of a query may
  // match in different fields and in any case.
  expect(listRows(notes, folders, 'sales BUDGET', 'ada')).toMatchObject([
    { id: 'n1', preview: expect.stringContaining('budget') },
  ])
  // An empty query keeps both notes, and n2 comes first because it started at 9 rather than 5.
  expect(listRows(notes, folders, '', 'ben').map(({ id, mine }) => [id, mine])).toEqual([
    ['n2', false],
    ['n1', false],
  ])
  // The typed text holds a Markdown backslash before the colon; the search must find the address
  // as a person would type it.
  const typed = note({ kind: 'voice', typed: 'Buy at https\\://shop.example.org', writeup: null })
  expect(listRows([typed], [], 'https://shop', 'ada')).toMatchObject([
    { preview: expect.stringContaining('Buy at https://shop.example.org') },
  ])
  expect(rowOf(note({ status: 'writing' }), [], null)).toMatchObject({ preview: 'Writing up', mine: true })
  expect(rowOf(note({ status: 'paused' }), [], null).preview).toBe('Paused')
})

describe('a folder is proposed', () => {
  const folders = [{ id: 'f1', workspaceId: 'w1', name: 'Team' }]
  const event = (id: string, title: string, ...emails: string[]) => ({
    calendarEvent: {
      id,
      title,
      attendees: emails.map((email) => ({ name: email, email, self: email === 'me@x.org' })),
    },
  })
  // The earlier note needs an id other than n1, because a note is never compared with itself.
  const earlier = (more: object) => [note({ id: 'old', folderId: 'f1', title: 'Meeting notes', ...more })]

  it.each([
    ['for the same series', event('s1_0105', 'A'), event('s1_0112', 'B'), 'f1'],
    ['for the same title on another day', event('a', 'Standup 12/4'), event('b', 'Standup 12/11'), 'f1'],
    [
      'for the same people',
      event('a', 'One', 'Ana@x.org', 'ben@x.org'),
      event('b', 'Two', 'me@x.org', 'ana@x.org'),
      'f1',
    ],
    ['not for a title that everything has', {}, { title: 'Meeting notes' }, undefined],
    ['not when it is gone', { ...event('s1', 'A'), folderId: 'f2' }, event('s1', 'A'), undefined],
  ])('%s', (_name, before, now, folder) => {
    expect(suggestFolder(note(now), earlier(before), folders)?.id).toBe(folder)
  })
})
