/*
 * Checks how typed text becomes a person, and how guests and names from the write-up come together
 * by organisation.
 */
import { expect, it, test } from 'vitest'
import { groupByOrg, noteAttendees, parseAttendeeText } from './attendees'

// A free mail address gives no org, and a@b has no dot after the @, so it stays a plain name.
it.each([
  ['  ', null],
  ['Ana Ruiz', { name: 'Ana Ruiz' }],
  ['Ana <ana@fernhill.example>', { name: 'Ana', email: 'ana@fernhill.example', org: 'Fernhill' }],
  ['ana_maria.ruiz@proton.me', { name: 'Ana Maria Ruiz', email: 'ana_maria.ruiz@proton.me' }],
  ['<ana@x.example>', { name: 'Ana', email: 'ana@x.example', org: 'X' }],
  ['a@b', { name: 'a@b' }],
])('reads "%s" as a person', (typed, expected) => {
  expect(parseAttendeeText(typed)).toEqual(expected)
})

test('somebody who was invited and named in the write-up is listed once, where they work', () => {
  const ana = { name: 'Ana Ruiz', email: 'ana@fernhill.example' }
  const attendees = noteAttendees({
    calendarEvent: { title: '', attendees: [ana, { name: 'Zoe', org: 'Acme' }, ana] },
    writeup: {
      title: '',
      sections: [],
      decisions: [],
      actionItems: [],
      people: ['You', 'ana ', 'Ben'],
      model: '',
    },
  })
  // Ana's group is worked out from her address, and her record gets no org by it. Attendees comes
  // last, though by the alphabet it would follow Acme.
  expect(groupByOrg(attendees)).toEqual([
    ['Acme', [{ name: 'Zoe', org: 'Acme' }]],
    ['Fernhill', [ana]],
    ['Attendees', [{ name: 'Ben' }]],
  ])
})
