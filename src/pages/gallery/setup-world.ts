/*
 * Answers what the setup asks, so that a step can be shown in a chosen state without a helper or a
 * system behind it. `step` picks the place, and `state` is looked up in the tables for the key
 * test, the practice, the reading aloud and the bar. What is found there is pushed shortly after
 * the matching request, or after the jump to the step. A state that a table doesn't know pushes
 * nothing from it, except that the key test then stays at its start.
 */
import { READY_VIEW } from '../../shared/ipc'
import type { PermissionState, Permissions } from '../../shared/records/permissions'
import type { SetupListen } from '../../shared/records/setup'
import { type KeyTest, PROBE_START, type PracticeEvent, type PracticeKind } from '../../shared/records/setup'
import type { Answers, FakeBridge } from './fake-bridge'

type Push = FakeBridge['push']

/**
 * 28 values from 0 to below 0.8, the same on each run: place 0 gives 0, place 1 gives |sin 0.9| ×
 * 0.8, about 0.63.
 */
const LEVELS = Array.from({ length: 28 }, (_, place) => Math.abs(Math.sin(place * 0.9)) * 0.8)

/** How the test of the key can stand: `?view=setup&step=3&state=quiet`. */
const KEY_TESTS: Record<string, Partial<KeyTest>> = {
  listening: { keySeen: true, keyDown: true, levels: LEVELS },
  ok: { keySeen: true, keyDown: true, verdict: 'ok', levels: LEVELS },
  quiet: { keySeen: true, verdict: 'quiet' },
  nokey: { verdict: 'nokey', elapsedMs: 5000 },
  stuck: { elapsedMs: 9000 },
}

const FORMATTED: Record<PracticeKind, string> = {
  email:
    'Hi Dana,\n\nThanks for the notes.\n\nTwo things before Friday:\n• Book the room\n• Send the agenda\n\nThanks,\nAlex',
  list: 'To do before the freeze:\n\n- [ ] Update the pricing page\n- [ ] Send Dana the launch checklist\n- [ ] Book the retro',
}

const practiceEvents = (practice: PracticeKind): Record<string, PracticeEvent> => ({
  done: { kind: 'text', practice, formatted: FORMATTED[practice], raw: '' },
  failed: {
    kind: 'failed',
    practice,
    message: 'Ravvel didn’t catch the practice.',
    heard: 'Hi Donna, hello?',
  },
})

const LISTENS: Record<string, SetupListen> = {
  starting: { status: 'loading', progress: 0, text: '' },
  reading: {
    status: 'playing',
    progress: 0.4,
    text: 'In your next meeting, stay with the conversation while Ravvel takes notes.',
  },
  noSelection: { status: 'idle', progress: 0, text: '', problem: 'noSelection' },
  failed: { status: 'idle', progress: 0, text: '', problem: 'failed' },
}

const BARS = {
  listening: { phase: 'listening', secs: 4, levels: LEVELS.slice(0, 9) },
  silent: { phase: 'listening', secs: 4, levels: [] },
  writing: { phase: 'polishing', secs: 0, levels: [] },
} as const

/**
 * `?show=app&view=setup&step=4&state=done` shows any step as it can be. `microphone` and `access` are what the system
 * has allowed, `keyboards=foreign` are those of another maker, and `found` has another application's data at hand.
 */
export function setupAnswers(wish: URLSearchParams, push: Push): Answers {
  const state = wish.get('state') ?? ''
  // Without `step` this is 0, which counts as no step, so no jump is made below.
  const step = Number(wish.get('step') ?? 0)
  const allowed = (name: string, otherwise: PermissionState) =>
    (wish.get(name) ?? otherwise) as PermissionState
  // A step about a permission starts without it unless the query says otherwise: `step=2` gives
  // `denied` for access, `step=2&access=granted` gives `granted`.
  const permissions: Permissions = {
    microphone: allowed('microphone', step === 1 ? 'notDetermined' : 'granted'),
    accessibility: allowed('access', step === 2 ? 'denied' : 'granted'),
    postEvents: 'granted',
    inputMonitoring: allowed('input', 'denied'),
  }
  // The delay lets the answer to a request go out before the event that follows it.
  const soon = (act: () => void) => void setTimeout(act, 50)
  if (step) {
    // Looks again and again until the page has put its function on `window`. The timer is cleared
    // before the call, so the jump is made once.
    const go = setInterval(() => {
      if (!window.__ravvelSetupGo) return
      clearInterval(go)
      window.__ravvelSetupGo(step)
      const listen = LISTENS[state]
      if (listen) soon(() => push('setupListen', listen))
    })
  }
  const bar = BARS[state as keyof typeof BARS]
  return {
    permissionsGet: () => permissions,
    // `waiting` never settles, which keeps the page as it is while the system's question is open.
    permissionsRequest: () => (state === 'waiting' ? new Promise(() => {}) : permissions),
    setupKeyboards: () =>
      wish.get('keyboards') === 'foreign' ? [{ name: 'Keyboard', vendorId: 1133, builtIn: false }] : [],
    competitorImportDetect: () => ({
      sources: wish.has('found') ? [FOUND] : [],
      needsFolderPick: false,
      available: true,
    }),
    competitorImportRun: () => new Promise(() => {}),
    setupTestStart() {
      // Spreading undefined adds nothing, so an unknown state leaves `PROBE_START` as it is.
      // `quiet` changes just `keySeen` and `verdict`.
      soon(() => push('setupTest', { ...PROBE_START, ...KEY_TESTS[state] }))
    },
    setupTestStop() {},
    setupPracticeStart(kind) {
      const event = practiceEvents(kind)[state]
      if (event) soon(() => push('setupPractice', event))
      // The two tables share no state name, so a start sends an event or a bar, not both. The
      // levels are copied because `as const` makes the empty lists readonly.
      if (bar) soon(() => push('barView', { ...READY_VIEW, ...bar, levels: [...bar.levels] }))
    },
    setupPracticeStop() {},
    setupFinish: () => Promise.reject(new Error('No Home here')),
    appStatus: () => Promise.reject(new Error('No helper here')),
  }
}

/**
 * Can stand below its use, since the handler reads it when it is called, after the module has
 * loaded.
 */
const FOUND = {
  source: 'wispr_flow',
  detectedPath: '/home/mira/.config/wispr',
  dictionaryCount: 214,
  snippetsCount: 12,
  notesCount: 0,
  historyCount: 5120,
} as const
