/*
 * Checks which names are offered for a voice, where each comes from and in which order.
 */
import { expect, test } from 'vitest'
import { nameSuggestions } from './speakers'

test('a voice is offered each name once, and none that another voice has', () => {
  const speaker = { label: '', personId: null, turns: 1 }
  const note = {
    speakers: [
      { ...speaker, id: 's1', name: 'Ben', suggestions: [] },
      { ...speaker, id: 's2', name: null, suggestions: ['Ana '] },
    ],
    callNames: ['Cleo', 'ana'],
    calendarEvent: {
      title: '',
      attendees: [{ name: 'Me', self: true }, { name: 'ben' }, { name: 'Dora' }],
    },
  }
  // "ana" from the call repeats "Ana " once spaces and capitals are ignored, "ben" belongs to s1,
  // and "Me" is oneself.
  expect(nameSuggestions(note, 's2')).toEqual([
    { name: 'Ana', source: 'said' },
    { name: 'Dora', source: 'invite' },
    { name: 'Cleo', source: 'call' },
  ])
  expect(nameSuggestions({ ...note, themName: 'Dora' })).toEqual([{ name: 'ben', source: 'invite' }])
})
