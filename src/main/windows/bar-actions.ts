/*
 * Routes a click on the bar by its action name to the reader, a page, the sign-in or the
 * dictation. Names in the table are handled here, and the rest are passed on unchanged. Optional
 * hooks have a page to fall back on, except the reading speed, which then does nothing.
 */
import { LISTEN_MAX_PASTE_CHARS } from '@ravvel/contract/listen'
import type { BarAction } from '../dictation/machine'
import type { HelperLink } from '../helper/manager'
import type { BarReader } from '../read-selection/reader'
import type { SelectionBridge } from '../read-selection/selection-bridge'

export interface BarActionHooks {
  isSignedIn(): boolean
  microphoneTestActive(): boolean
  selectionHelper: Pick<HelperLink, 'call'>
  listenBridge: Pick<SelectionBridge, 'stash'>
  reader: BarReader
  cycleReadSpeed?(): void
  openApp(page: string): void
  startNewMeetingNote?(): void
  openSignIn(): void
  requestMicrophone?(): void
  dictationAct(action: BarAction): void
}

const SELECTION_MS = 3000

/** Carries out a click on the bar; what isn't the bar's own is the dictation's. */
export function handleBarAction(action: string, hooks: BarActionHooks): void | Promise<void> {
  const { openApp, openSignIn, dictationAct, isSignedIn, reader } = hooks
  const own: Record<string, () => void | Promise<void>> = {
    pause: () => reader.pause(),
    resume: () => reader.resume(),
    stop: () => reader.stop(),
    back: () => reader.skip(-10),
    forward: () => reader.skip(10),
    speed: () => hooks.cycleReadSpeed?.(),
    open: () => openApp('home'),
    settings: () => openApp('settings'),
    signin: openSignIn,
    notes() {
      if (!isSignedIn()) openSignIn()
      else if (hooks.startNewMeetingNote) hooks.startNewMeetingNote()
      else openApp('notes')
    },
    allowMic() {
      dictationAct('allowMic')
      if (hooks.requestMicrophone) hooks.requestMicrophone()
      else openApp('settings')
    },
    dictate() {
      if (!hooks.microphoneTestActive()) dictationAct('dictate')
    },
    listen: () => clickListen(hooks),
  }
  // Checks own properties, so a name such as "toString" isn't taken from the object's prototype.
  if (Object.hasOwn(own, action)) return own[action]!()
  dictationAct(action as BarAction)
}

/**
 * An active reader is stopped first, even when nobody is signed in. The selection is asked for
 * only after both checks.
 */
async function clickListen(hooks: BarActionHooks): Promise<void> {
  const { selectionHelper, listenBridge, openApp, reader } = hooks
  if (reader.active) return reader.stop()
  if (!hooks.isSignedIn()) return hooks.openSignIn()
  const selection = selectionHelper.call('selection', { maxChars: LISTEN_MAX_PASTE_CHARS }, SELECTION_MS)
  const answer = await selection.catch(() => null)
  // A failed call gives null and isn't "nothing": only an answer with blank text opens the page.
  // The promise itself is stashed, so the reader gets the same result or error without a second
  // call.
  const isNothing = answer !== null && !answer.text.trim()
  if (isNothing) return openApp('listen')
  // The reader tells of a selection that couldn't be read.
  listenBridge.stash(selection)
  reader.start()
}
