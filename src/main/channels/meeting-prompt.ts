import type { Answers, Listeners } from '../channels'

// Calls aren't noticed yet, so neither the meeting prompt nor the recording pill has anything to do.

const nothing = () => null
const ignored = () => {}

export const meetingPromptAnswers = {
  notesDetected: nothing,
  notesDismissDetected: ignored,
  notesSilenceApp: ignored,
  promptPreview: ignored,
} satisfies Answers

export const meetingPromptListeners = {
  promptAct: ignored,
  promptResize: ignored,
  promptInteractive: ignored,
  nubAct: ignored,
  nubInteractive: ignored,
} satisfies Listeners
