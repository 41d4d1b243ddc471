/*
 * Checks which window may say what to the meeting prompt and the nub, and what `nubState` tells
 * the pill about a note. In the first test the parts behind the listeners all push into `heard`,
 * so an empty list proves that nothing got through.
 */
import type { BrowserWindow } from 'electron'
import { expect, it, vi } from 'vitest'
import type { MeetingLiveState, PromptAction } from '../../shared/records/meeting'
import type { LocalNote } from '../../shared/records/notes'
import { nubState } from '../notes/detection/nub-host'
import type { MeetingOffers } from '../notes/notes'
import type { Asker } from './answer'
import { meetingPromptListeners } from './meeting-prompt'

vi.mock('electron', () => ({}))

it('hears each floating window only about itself, and only what makes sense', () => {
  const heard: unknown[] = []
  const hear = (it: unknown) => void heard.push(it)
  const offers = { act: hear, prompt: { resize: hear, setInteractive: hear }, nub: { act: hear } }
  // Empty objects are enough, since the listeners compare windows by identity.
  const [prompt, nub] = [{}, {}] as BrowserWindow[]
  const listeners = meetingPromptListeners({
    notes: { offers: offers as unknown as MeetingOffers },
    windows: { prompt: prompt!, nub: nub! },
  })
  const from = (window: BrowserWindow | null) => ({ window }) as Asker
  const settings = { kind: 'open-settings' } as const
  for (const other of [nub!, null]) {
    listeners.promptAct(from(other), settings)
    listeners.promptInteractive(from(other), true)
  }
  listeners.nubAct(from(prompt!), 'stop')
  // In turn: no action at all, one without its meeting, one without its bundle id, and an unknown
  // kind.
  for (const bad of [null, { kind: 'open-only' }, { kind: 'silence-app', key: 'app:a' }, { kind: 'dance' }]) {
    listeners.promptAct(from(prompt!), bad as PromptAction)
  }
  expect(heard).toEqual([])
  listeners.promptAct(from(prompt!), settings)
  listeners.nubAct(from(nub!), 'stop')
  expect(heard).toEqual([settings, 'stop'])
})

it('tells the pill the last lines, and who speaks when that can only be one', () => {
  const stateWith = (...names: string[]) => {
    const attendees = [{ name: 'Me', self: true }, ...names.map((name) => ({ name }))]
    // The lines read '0' to '99'; the pill gets the last 60, so its first is '40'.
    const transcript = Array.from({ length: 100 }, (_, index) => ({ text: `${index}` }))
    const note = { kind: 'voice', title: '', transcript, calendarEvent: { title: '', attendees } }
    return nubState(note as unknown as LocalNote, { id: 'n' } as MeetingLiveState)
  }
  const { transcript, title, remoteSpeaker } = stateWith(' Ana ')
  expect([transcript.length, transcript[0]!.text, title, remoteSpeaker]).toEqual([
    60,
    '40',
    'Voice note',
    'Ana',
  ])
  // With two others in the meeting, a remote voice could be either, so no name is given.
  expect(stateWith('Ana', 'Ben').remoteSpeaker).toBeNull()
})
