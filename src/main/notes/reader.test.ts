/*
 * Reads one meeting note through noteReader, first as a colleague and then as its owner. The same
 * reader serves both, since `me` is asked anew on each read, and the names start empty so that the
 * change from an unknown to a known owner shows.
 */
import { expect, it, vi } from 'vitest'
import type { LocalNote } from '../../shared/records/notes'
import { emptyNote } from './new-note'
import { noteReader } from './reader'

const line = { startMs: 0, endMs: 1, text: 'Hello', chunk: 0 }
const NOTE: LocalNote = {
  ...emptyNote({ personId: 'ada', workspaceId: 'w1' }, 'meeting'),
  transcript: [
    { ...line, speaker: 'You', label: 'You' },
    { ...line, speaker: 'Them' },
  ],
  writeup: {
    title: 'Launch',
    sections: [],
    decisions: [],
    actionItems: [{ text: 'Send the texts', owner: 'You', from: 'typed' }],
    people: ['You', 'Jonas'],
    model: '',
  },
  enhancedLines: [
    { kind: 'bullet', text: 'You: send “You (and me)”', from: 'typed' },
    { kind: 'bullet', text: 'Send the texts (You)', from: 'typed' },
  ],
  calendarEvent: { title: 'Launch', startsAt: 0, attendees: [{ name: 'Ada Byron', self: true }] },
}

it('a colleague’s note never calls the colleague "You", and has their name as soon as that is known', async () => {
  const names: Record<string, string> = {}
  const renamed = vi.fn()
  let me = 'ben'
  const read = noteReader({
    store: { get: () => NOTE },
    me: () => me,
    names: { of: () => names, refresh: async () => void Object.assign(names, { ada: 'Ada' }) },
    renamed,
  })
  // The reader looks the name up before it asks for a refresh, so this first read still falls back
  // to "Them".
  expect(read('n')!.writeup!.actionItems[0]!.owner).toBe('Them')
  await expect.poll(() => renamed.mock.calls).toEqual([['n']])
  const note = read('n')!
  expect(note.transcript.map(({ speaker, label }) => [speaker, label])).toEqual([
    ['Them', 'Ada'],
    ['Them', undefined],
  ])
  expect(note.writeup).toMatchObject({ actionItems: [{ owner: 'Ada' }], people: ['Ada', 'Jonas'] })
  // The name replaces "You" at the start and in the closing brackets, while the words inside the
  // quotation marks stay as they were typed.
  expect(note.enhancedLines!.map(({ text }) => text)).toEqual([
    'Ada: send “You (and me)”',
    'Send the texts (Ada)',
  ])
  expect(note.calendarEvent!.attendees).toEqual([{ name: 'Ada Byron' }])
  me = 'ada'
  // The owner gets the stored object itself, not a copy.
  expect(read('n')).toBe(NOTE)
  expect(renamed).toHaveBeenCalledOnce()
})
