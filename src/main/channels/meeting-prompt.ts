/*
 * Connects the meeting prompt and the nub, two floating windows, with the meeting offers behind
 * them. `meetingPromptAnswers` returns values to whoever asks; `meetingPromptListeners` acts on a
 * message only if it came from the window it concerns, and prompt actions must pass `isAction` as
 * well.
 */
import type { BrowserWindow } from 'electron'
import type { PromptAction } from '../../shared/records/meeting'
import type { MeetingOffers } from '../notes/notes'
import type { Answers, Asker, Listeners } from './answer'

export interface MeetingPromptDeps {
  notes: { offers: MeetingOffers }
  windows: { prompt: BrowserWindow | null; nub: BrowserWindow | null }
}

export const meetingPromptAnswers = ({ notes: { offers } }: MeetingPromptDeps) =>
  ({
    notesDetected: () => offers.detector.detected,
    notesDismissDetected(_asker, key) {
      offers.prompt.hide()
      offers.detector.dismiss(String(key))
    },
    notesSilenceApp: (_asker, bundleId) => offers.silence(String(bundleId)),
    promptPreview: () => offers.preview(),
  }) satisfies Answers

/** Each floating window speaks only for itself. */
export function meetingPromptListeners({ notes: { offers }, windows }: MeetingPromptDeps) {
  const { prompt, nub } = offers
  // The null check matters: a window that isn't open is null in `windows`, and an asker without a
  // window would otherwise equal it.
  const from = (name: 'prompt' | 'nub', { window }: Asker) => window !== null && window === windows[name]
  return {
    promptAct(asker, action) {
      if (from('prompt', asker) && isAction(action)) offers.act(action)
    },
    promptResize(asker, height) {
      if (from('prompt', asker)) prompt.resize(height)
    },
    promptInteractive(asker, on) {
      // Anything but the boolean true switches it off.
      if (from('prompt', asker)) prompt.setInteractive(on === true)
    },
    nubAct(asker, action) {
      if (from('nub', asker)) nub.act(action)
    },
    nubInteractive(asker, on) {
      if (from('nub', asker)) nub.setInteractive(on === true)
    },
  } satisfies Listeners
}

const isText = (value: unknown) => typeof value === 'string'

function isAction(value: PromptAction): boolean {
  // The type isn't enforced on what a window sends, so `?.` lets a null action fall to `default`
  // and be ignored.
  switch (value?.kind) {
    case 'dismiss':
      // The key may be absent here, but if it is given it has to be text.
      return value.key === undefined || isText(value.key)
    case 'silence-app':
      return isText(value.key) && isText(value.bundleId)
    case 'open-settings':
      return true
    case 'join-only':
    case 'join-and-open':
    case 'open-only':
      // If `meeting` is absent the first check is already false, so the second can read it without
      // `?.`.
      return isText(value.meeting?.key) && isText(value.meeting.title)
    default:
      return false
  }
}
