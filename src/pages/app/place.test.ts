import { expect, test } from 'vitest'
import { followRequest, navigate, type Place, startPlace } from './place'

const inFolder: Place = { ...startPlace('notes'), folder: 'f1', note: 'n1', query: 'tent', dictation: 'd1' }

test.each([
  ['library', 'dictionary'],
  ['nowhere', 'home'],
  [null, 'home'],
  ['history', 'history'],
])('a window for %s starts on %s', (asked, page) => {
  expect(startPlace(asked).page).toBe(page)
})

test.each<[string, string | undefined, Partial<Place>]>([
  [
    'notes',
    'new-meeting',
    { page: 'notes', note: 'n1', folder: 'f1', startMeeting: { count: 1, context: null } },
  ],
  ['notes', 'ask', { page: 'notes', note: 'n1', folder: 'f1', askNotes: 1 }],
  ['notes', 'n2', { page: 'notes', note: 'n2', folder: 'all', askNotes: 0 }],
  ['listen', 'add', { page: 'listen', item: null, addToListen: 1 }],
  ['listen', 'play:i1', { page: 'listen', item: 'i1', autoplay: true }],
  ['settings', 'about', { page: 'settings', sub: 'about' }],
  ['history', 'about', { page: 'history', sub: null, query: 'tent' }],
])('a request for %s and %s', (page, sub, there) => {
  expect(followRequest(inFolder, page, sub)).toMatchObject({ dictation: null, ...there })
})

test('the History search is forgotten on any other page', () => {
  expect(navigate(inFolder, 'home').query).toBe('')
})
