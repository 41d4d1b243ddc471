/*
 * Checks what the bar shows and where its clicks go. The first table gives composeBar a dictation
 * view, a toast about learned words and a reading state, and fixes which one wins. The click tests
 * run handleBarAction with hooks that write into one list, so a single comparison covers both the
 * targets and their order.
 */
import { expect, it, vi } from 'vitest'
import { READY_VIEW } from '../../shared/ipc'
import type { BarToast, BarView, ReadingView } from '../../shared/records/bar'
import type { BarReader } from '../read-selection/reader'
import { createSelectionBridge } from '../read-selection/selection-bridge'
import { defaultSettingsForPlatform } from '../settings'
import { composeBar } from './bar'
import { type BarActionHooks, handleBarAction } from './bar-actions'

// Vitest hoists this above the imports, so modules that load electron get an empty object in a
// plain Node process.
vi.mock('electron', () => ({}))

const toast = (kind: BarToast['kind']): BarToast => ({ kind, text: kind })
const capsule: ReadingView = { playing: true, rate: 1 }

// Columns are the name, the dictation, the learned toast, the reading state and the expected part
// of the result. An active dictation beats everything, and its toast beats the reader's. A learned
// toast comes before the reading capsule, which shows when no toast is waiting.
it.each<[string, BarView, BarToast | null, { view: ReadingView | null; toast: BarToast | null }, object]>([
  [
    'rests',
    READY_VIEW,
    null,
    { view: null, toast: null },
    { phase: 'ready', toast: null, hotkey: 'right Alt', listenKeys: ['right Alt', 'L'] },
  ],
  ['reads aloud', READY_VIEW, null, { view: capsule, toast: null }, { phase: 'reading', read: capsule }],
  [
    'tells of learned words first',
    READY_VIEW,
    toast('idle'),
    { view: capsule, toast: null },
    { phase: 'ready', toast: toast('idle') },
  ],
  [
    'lets a dictation win',
    { ...READY_VIEW, phase: 'listening' },
    toast('idle'),
    { view: capsule, toast: null },
    { phase: 'listening', toast: null },
  ],
  [
    'keeps the dictation’s toast',
    { ...READY_VIEW, toast: toast('failed') },
    null,
    { view: capsule, toast: toast('secure') },
    { phase: 'ready', toast: toast('failed') },
  ],
  [
    'shows the reader’s toast',
    READY_VIEW,
    null,
    { view: null, toast: toast('secure') },
    { phase: 'ready', toast: toast('secure') },
  ],
])('the bar %s', (_name, dictation, learned, reading, expected) => {
  const settings = defaultSettingsForPlatform('linux')
  expect(composeBar({ dictation, settings, platform: 'linux', learned, reading })).toMatchObject(expected)
})

/** Hooks that write down what they were called for. */
function hooksWith(change: Partial<BarActionHooks> = {}) {
  const done: string[] = []
  // Adds the detail only if there is one: openApp('home') writes "page home", while pause() writes
  // "pause".
  const note = (what: string) => (detail?: unknown) => void done.push(detail ? `${what} ${detail}` : what)
  const call = vi.fn(async () => ({ event: 'selection', text: 'Read me' }))
  const selectionHelper = { call }
  const bridge = createSelectionBridge(selectionHelper)
  const hooks: BarActionHooks = {
    isSignedIn: () => true,
    microphoneTestActive: () => false,
    selectionHelper,
    listenBridge: bridge,
    reader: { active: false, pause: note('pause') } as unknown as BarReader,
    openApp: note('page'),
    openSignIn: note('sign in'),
    dictationAct: note('dictation'),
    ...change,
  }
  return { hooks, done, call, note, bridge }
}

// Neither startNewMeetingNote nor requestMicrophone is set, so both fallbacks show. That is why
// allowMic leaves two entries, and undo, which the table doesn't know, reaches the dictation.
it('gives each click to whom it concerns', () => {
  const { hooks, done } = hooksWith()
  for (const action of ['open', 'notes', 'allowMic', 'dictate', 'undo', 'pause'])
    void handleBarAction(action, hooks)
  expect(done).toEqual([
    'page home',
    'page notes',
    'dictation allowMic',
    'page settings',
    'dictation dictate',
    'dictation undo',
    'pause',
  ])
})

it('reads a selection once for a click on Listen, and opens Listen without one', async () => {
  const { hooks, done, call, note, bridge } = hooksWith()
  const reader = { active: false, start: note('reads'), stop: note('stops') } as unknown as BarReader
  await handleBarAction('listen', { ...hooks, reader })
  // Asks through the bridge as a reader would. The stashed answer is returned, so the helper has
  // still been called just once.
  expect(await bridge.helper.call('selection')).toMatchObject({ text: 'Read me' })
  expect(call).toHaveBeenCalledOnce()
  // From here the selection is blank, which opens the page instead of reading. The last two clicks
  // end before any selection is asked for: one stops the active reader, the other leads to the
  // sign-in.
  call.mockResolvedValue({ event: 'selection', text: ' ' })
  await handleBarAction('listen', { ...hooks, reader })
  await handleBarAction('listen', { ...hooks, reader: { ...reader, active: true } as BarReader })
  await handleBarAction('listen', { ...hooks, isSignedIn: () => false })
  expect(done).toEqual(['reads', 'page listen', 'stops', 'sign in'])
})
