/*
 * Checks how the window's place changes through links, changes of person or workspace, and test
 * requests, on plain values without rendering anything. The expectations are mostly partial, so a
 * row names just the fields its case is about. The two sample places start from `start` and hold
 * something open, which shows whether a change keeps or clears it.
 */
import { expect, test } from 'vitest'
import { changePerson, changeWorkspace, navigate, openForTest, type Place, startPlace } from './place'

const start = startPlace('notes')
/**
 * Has both a folder and a note open, so the rows below can tell a link that keeps them ('ask')
 * from one that resets them ('n2').
 */
const inFolder: Place = {
  ...start,
  notes: { ...start.notes, folder: 'f1', note: 'n1' },
  settings: { sub: 'about' },
}
const searching: Place = {
  ...start,
  screen: 'history',
  page: 'history',
  history: { ...start.history, query: 'tent', dictation: 'd1' },
}

// An unknown or absent name falls back to home, while 'library' still leads to a page.
test.each([
  ['library', 'dictionary'],
  ['nowhere', 'home'],
  [null, 'home'],
  ['history', 'history'],
])('a window for %s starts on %s', (asked, page) => {
  expect(startPlace(asked)).toMatchObject({ screen: page, page })
})

test.each([
  ['notes', 'new-meeting', { note: 'n1', folder: 'f1', startMeeting: { count: 1, context: null } }],
  ['notes', 'ask', { note: 'n1', folder: 'f1', askNotes: 'ask' }],
  ['notes', 'n2', { note: 'n2', folder: 'all', askNotes: null }],
  ['notes', null, { note: null, folder: 'all' }],
  ['listen', 'add', { item: null, addToListen: 1 }],
  ['listen', 'play:i1', { item: 'i1', autoplay: true }],
  ['listen', 'i1', { item: 'i1', autoplay: false }],
  ['listen', 'refused:Damaged:\nsorry.', { item: null, error: 'Damaged:\nsorry.' }],
  ['settings', 'shortcuts', { sub: 'shortcuts' }],
  ['settings', null, { sub: null }],
  ['history', 'd2', { dictation: 'd2' }],
  ['workspace', 'invite', { page: 'members', inviting: true, opened: 1 }],
] as const)('a link to %s and %s', (screen, link, own) => {
  // The workspace screen lies over the page it was opened from, so `page` stays 'notes' there.
  const there = navigate(inFolder, screen, link)
  expect(there[screen]).toMatchObject(own)
  expect(there).toMatchObject({ screen, page: screen === 'workspace' ? 'notes' : screen })
})

// Going to History again counts as entering but not as leaving: the query stays and the open
// dictation closes.
test('the History search lasts until another page opens, and is nobody else’s', () => {
  expect(navigate(searching, 'history').history).toMatchObject({ query: 'tent', dictation: null })
  expect(changeWorkspace(searching).history).toMatchObject({ query: 'tent', dictation: null })
  expect(navigate(searching, 'home').history).toEqual(start.history)
  expect(changePerson(searching)).toEqual(startPlace('history'))
})

test.each([
  [{ page: 'library', sub: 'Styles' }, { screen: 'style' }],
  [
    { page: 'workspace', sub: 'members' },
    { screen: 'workspace', workspace: { page: 'members' } },
  ],
  [{ page: 'history', id: 'd1', open: 'row-menu' }, { history: { dictation: null, rowMenu: 'd1' } }],
  [{ page: 'history', id: 'd1', open: 'more' }, { history: { dictation: 'd1', moreMenu: true } }],
  [{ page: 'listen', id: 'i1' }, { listen: { item: 'i1' } }],
])('a test run asks for %o', (asked, there) => {
  // Fields that a row leaves out are sent as empty strings, which `openForTest` takes as not asked
  // for.
  expect(openForTest(start, { id: '', sub: '', open: '', ...asked })).toMatchObject(there)
})
