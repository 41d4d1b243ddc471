/*
 * Checks the rules of a dictation as a pure function: events go in one after the other, starting
 * from rest, and the state and effects of the last step are compared. Nothing is recorded, sent or
 * typed, and no time passes; a timer is just an effect, and its end just another event. Most rules
 * are rows of one table, built from the short events below, while the tests after it cover failure
 * codes, the buttons of failures and presses without a time.
 */
import { describe, expect, it } from 'vitest'
import {
  type DictationEvent,
  type DictationState,
  type DictationStep,
  FAILURE_ACTIONS,
  type FailReason,
  IDLE,
  reduce,
} from './machine'

/**
 * Reports must carry the id of the dictation on screen, or they fall away; hence one id for nearly
 * all events here.
 */
const id = 'd1'
/**
 * 2000 ms is more than the 300 that a recording needs to be sent, and is told as `limitSecs: 2`
 * when it broke off by itself.
 */
const recording = { path: '/r/d1.wav', durationMs: 2000 }
const text = { formatted: 'Hello.', raw: 'hello' }

/**
 * The time matters only for a press that follows the end of a hands-free dictation; the one that
 * begins a dictation ignores it.
 */
const press = { type: 'press', id, at: 1000 } as const
const hold = { type: 'holdStart' } as const
/**
 * Ends a dictation only after `hold` or a tap; while the press is still pending, it is ignored.
 */
const letGo = { type: 'holdEnd' } as const
/**
 * Without `at`, a tap that ends a hands-free dictation leaves `stopPressedAt: 0`, so rows about a
 * quick second press add the time.
 */
const tap = { type: 'tap' } as const
/**
 * Only the reason `stopped` means that someone asked for it. With any other, the recording's
 * length is kept as `limitSecs`, or a too short one fails with the reason.
 */
const stopped = { type: 'recordingStopped', id, reason: 'stopped', recording } as const
const answered = { type: 'serviceOk', id, text } as const
/**
 * A failure that keeps the recording and offers Retry, unlike `no_speech`, which deletes the
 * audio.
 */
const offline = { type: 'serviceFailed', id, failure: 'offline' } as const
const inserted = { type: 'inserted', id } as const
const timeout = { type: 'timeout', id } as const
const bar = (action: 'undo' | 'retry' | 'cancel' | 'finish') => ({ type: 'bar', action }) as const
/**
 * `heldMs` counts only on release, where 450 or more ends the dictation and less, or none given,
 * makes it hands-free.
 */
const key = (name: 'edit' | 'translate', down: boolean, heldMs?: number) =>
  ({ type: 'shortcut', name, down, id, heldMs }) as const
/**
 * A selection that can be edited, unless the row overrides what makes it fail.
 */
const selected = (selection: object) =>
  ({
    type: 'selection',
    id,
    selection: { ok: true, text: 'old', editable: true, ...selection },
  }) as DictationEvent

/** Plays the events from rest, and answers the last step. */
function play(...events: DictationEvent[]): DictationStep {
  // The effects of earlier steps are dropped, so a row lists only what its last event causes.
  let step: DictationStep = { state: IDLE, effects: [] }
  for (const event of events) step = reduce(step.state, event)
  return step
}

const spoken = [press, hold, letGo, stopped] as const
/**
 * Held for 900 ms, so the release stops the recording. The selection has been read by then, and
 * has to survive into `send`.
 */
const editing = [key('edit', true), selected({}), key('edit', false, 900), stopped] as const

type Expected = [
  name: string,
  events: DictationEvent[],
  state: Partial<Record<string, unknown>>,
  effects: string[],
]

/**
 * Many rows come in pairs around a limit. A second press at 9450 is 9450 - 9000 = 450 ms after the
 * stop and still asks for Return; at 9451 it is ignored. A shortcut let go after 450 ms ends the
 * dictation, after 449 it goes on hands-free. A recording of 299 ms is deleted, and 20,001
 * characters are too many to edit. 1,800,400 ms are rounded to 1800 seconds. Rows with Retry or
 * Undo show what must be carried along: the selection of an edit, the limit, and that History
 * already has the text.
 */
const cases: Expected[] = [
  ['a held key listens', [press, hold], { kind: 'listening', mode: 'hold' }, []],
  [
    'letting go stops the recording',
    [press, hold, letGo],
    { kind: 'sending', recording: null },
    ['stopRecording'],
  ],
  ['the recording is sent', [...spoken], { kind: 'sending', recording }, ['send']],
  ['the text is inserted', [...spoken, answered], { kind: 'inserting' }, ['insert']],
  ['a plain success is quiet', [...spoken, answered, inserted], { kind: 'done' }, ['save', 'timer 300']],
  [
    'a copied text says so',
    [...spoken, answered, { ...inserted, copied: true }],
    { kind: 'done', copied: true },
    ['save', 'timer 4000'],
  ],
  ['a tap goes on hands-free', [press, tap], { kind: 'listening', mode: 'handsFree' }, []],
  [
    'the next tap ends it',
    [press, tap, press, { ...tap, at: 9000 }],
    { kind: 'sending', stopPressedAt: 9000 },
    ['stopRecording'],
  ],
  [
    'and so does a hold, at its end',
    [press, tap, press, hold, letGo],
    { kind: 'sending' },
    ['stopRecording'],
  ],
  [
    'but no character that is typed with the key',
    [press, tap, press, { type: 'otherKey' }],
    { kind: 'listening', mode: 'handsFree' },
    [],
  ],
  [
    'a quick second tap asks for Return',
    [press, tap, { ...tap, at: 9000 }, { ...press, at: 9450 }, tap, stopped, answered],
    { autoSubmit: true },
    ['insert submit'],
  ],
  [
    'a late one does not',
    [press, tap, { ...tap, at: 9000 }, { ...press, at: 9451 }],
    { autoSubmit: undefined },
    [],
  ],
  [
    'another key with it was a character',
    [press, { type: 'otherKey' }],
    { kind: 'idle' },
    ['discardRecording'],
  ],
  [
    'less than 300 ms is nothing',
    [press, hold, letGo, { ...stopped, recording: { ...recording, durationMs: 299 } }],
    { kind: 'idle' },
    ['deleteAudio'],
  ],
  [
    'the limit stops it and is told',
    [press, tap, { ...stopped, reason: 'maxSeconds', recording: { ...recording, durationMs: 1_800_400 } }],
    { kind: 'sending', limitSecs: 1800 },
    ['send'],
  ],
  [
    'one that breaks off is told as well, also after Retry',
    [
      ...[press, hold, { ...stopped, reason: 'deviceLost' }, offline, bar('retry')],
      ...[answered, { type: 'insertFailed', id, code: 'error' }, bar('retry'), inserted],
    ] as DictationEvent[],
    { kind: 'done', limitSecs: 2 },
    ['timer 4000'],
  ],
  [
    'one that ends before a word was heard says why',
    [press, tap, { ...stopped, reason: 'diskFull', recording: { ...recording, durationMs: 0 } }],
    { kind: 'failed', reason: 'diskFull' },
    ['deleteAudio', 'timer 10000'],
  ],

  [
    'a shortcut held is let go',
    [key('translate', true), key('translate', false, 450)],
    { kind: 'sending' },
    ['stopRecording'],
  ],
  [
    'a short press of it goes on',
    [key('translate', true), key('translate', false, 449)],
    { mode: 'handsFree' },
    [],
  ],
  [
    'and the same one ends it',
    [key('translate', true), key('translate', false, 9), key('edit', true), key('translate', true)],
    { kind: 'sending', feature: 'translate' },
    ['stopRecording'],
  ],
  [
    'a shortcut takes the pressed key over',
    [press, hold, key('edit', true)],
    { mode: 'pending', feature: 'edit', origin: 'shortcut' },
    ['readSelection'],
  ],
  [
    'an edit is not saved',
    [...editing, answered, inserted],
    { kind: 'done', feature: 'edit' },
    ['timer 300'],
  ],
  [
    'nothing to edit',
    [key('edit', true), selected({ text: ' ' })],
    { kind: 'failed', reason: 'noSelection' },
    ['discardRecording', 'timer 10000'],
  ],
  [
    '20,000 characters can be edited',
    [key('edit', true), selected({ text: 'x'.repeat(20_000) })],
    { kind: 'listening' },
    [],
  ],
  [
    'one more cannot',
    [key('edit', true), selected({ text: 'x'.repeat(20_001) })],
    { reason: 'tooLong' },
    ['discardRecording', 'timer 10000'],
  ],
  [
    'an edit that changed nothing says why',
    [...editing, { ...answered, text: { ...text, unchanged: 'It is fine' } }],
    { kind: 'failed', reason: 'unchanged', message: 'It is fine' },
    ['deleteAudio', 'timer 10000'],
  ],
  [
    'an untranslated text says so',
    [
      key('translate', true),
      key('translate', false, 900),
      stopped,
      { ...answered, text: { ...text, translatedTo: null } },
      inserted,
    ],
    { kind: 'done', untranslated: true },
    ['save', 'timer 4000'],
  ],

  [
    'a failure keeps the recording',
    [...spoken, offline],
    { kind: 'failed', reason: 'offline', recording },
    ['timer 10000'],
  ],
  ['Retry sends it again', [...spoken, offline, bar('retry')], { kind: 'sending', recording }, ['send']],
  [
    'Retry of an edit knows what to change',
    [...editing, offline, bar('retry')],
    { kind: 'sending', feature: 'edit', selection: 'old' },
    ['send edit "old"'],
  ],
  [
    'silence can’t be retried',
    [...spoken, { ...offline, failure: 'no_speech' }, bar('retry')],
    { kind: 'failed', reason: 'nothingHeard' },
    [],
  ],
  [
    'a text that can’t be typed is saved',
    [...spoken, answered, { type: 'insertFailed', id, code: 'error' }],
    { kind: 'failed', reason: 'insert', text },
    ['save', 'timer 10000'],
  ],
  [
    'and only once, though Retry types it',
    [...spoken, answered, { type: 'insertFailed', id, code: 'error' }, bar('retry'), inserted],
    { kind: 'done' },
    ['timer 300'],
  ],

  [
    'Escape cancels',
    [press, hold, { type: 'escape' }],
    { kind: 'cancelled', recording: null },
    ['stopRecording', 'timer 5000'],
  ],
  [
    'Undo sends what was said',
    [press, hold, { type: 'escape' }, stopped, bar('undo')],
    { kind: 'sending' },
    ['send'],
  ],
  [
    'Undo may come before the recording',
    [press, hold, { type: 'escape' }, bar('undo'), stopped],
    { kind: 'sending' },
    ['send'],
  ],
  [
    'Undo of an edit is still an edit',
    [...editing, bar('cancel'), bar('undo')],
    { kind: 'sending', feature: 'edit', selection: 'old' },
    ['send edit "old"'],
  ],
  [
    'Undo of a lost recording fails',
    [press, hold, { type: 'escape' }, { type: 'recordingFailed', id, code: 'error' }, bar('undo')],
    { kind: 'failed', reason: 'noMic' },
    ['discardRecording', 'timer 10000'],
  ],
  [
    'a cancelled recording goes in the end',
    [...spoken, bar('cancel'), timeout],
    { kind: 'idle' },
    ['deleteAudio'],
  ],
  [
    'the next press cleans up after it',
    [...spoken, bar('cancel'), { ...press, id: 'd2' }],
    { kind: 'listening', id: 'd2' },
    ['deleteAudio', 'startRecording'],
  ],

  [
    'signing out ends it',
    [...spoken, { type: 'sessionEnded' }],
    { kind: 'failed', reason: 'signedOut' },
    ['discardRecording', 'timer 10000'],
  ],
  [
    'but a text that is being typed goes to History',
    [...spoken, answered, { type: 'sessionEnded' }],
    { kind: 'failed', reason: 'signedOut' },
    ['save', 'timer 10000'],
  ],
  [
    'and an edit is no use to anybody later',
    [key('edit', true), { type: 'sessionEnded', isKept: true }],
    { kind: 'failed', reason: 'signedOut' },
    ['discardRecording', 'timer 10000'],
  ],
  [
    'but leaves the recording that History has',
    [
      ...spoken,
      answered,
      { type: 'insertFailed', id, code: 'error' },
      bar('retry'),
      { type: 'sessionEnded' },
    ],
    { kind: 'failed', reason: 'signedOut' },
    ['timer 10000'],
  ],
  ['news of another dictation falls away', [press, { ...timeout, id: 'd0' }], { kind: 'listening' }, []],
  [
    'a practice given up is gone',
    [press, { type: 'abandonPractice', id }],
    { kind: 'idle' },
    ['discardRecording'],
  ],
]

describe('the rules of a dictation', () => {
  it.each(cases)('%s', (_, events, state, effects) => {
    const step = play(...events)
    expect(step.state).toMatchObject(state)
    // The state may hold more than the row names, but the effects must match exactly and in order;
    // an empty list means that nothing is to be done.
    expect(step.effects.map(summary)).toEqual(effects)
  })

  it.each([
    ['permissionDenied', 'denied', 'micOff'],
    ['permissionDenied', 'notDetermined', 'micAsk'],
    ['noDevice', undefined, 'noMic'],
    ['appUpdated', undefined, 'updating'],
  ])('a recording that fails with %s (%s) shows %s', (code, status, reason) => {
    // The recording fails during the press, where code and status together choose the reason; once
    // the dictation is sending, the status is not looked at.
    expect(play(press, { type: 'recordingFailed', id, code, status }).state).toMatchObject({ reason })
  })

  it('does something on every button that a failure shows', () => {
    for (const [reason, action] of Object.entries(FAILURE_ACTIONS)) {
      // A recording without a text is what Retry needs to send again; with no recording, it would
      // do nothing.
      const failed = { kind: 'failed', id, reason: reason as FailReason, recording, text: null } as const
      const step = reduce(failed, { type: 'bar', action })
      // Either change will do: opening the settings or the sign-in keeps the very same state and
      // only has an effect, while `allowMic` goes to rest without one.
      expect(step.state !== failed || step.effects.length > 0, reason).toBe(true)
    }
  })

  it('treats a stop without a time as no time to press twice in', () => {
    const { at: _, ...untimed } = press
    const state: DictationState = play(press, tap, tap).state
    expect(state).toMatchObject({ stopPressedAt: 0 })
    // 1000 - 0 is more than 450 ms, so the press is ignored, and the same object comes back.
    expect(reduce(state, press).state).toBe(state)
    // A press without a time can't be measured, and counts as quick. It is only `down` until its
    // tap confirms it.
    expect(reduce(state, untimed).state).toMatchObject({ autoSubmit: 'down' })
  })
})

/**
 * Keeps just what the rows tell apart: how long a timer runs, whether Return follows the text, and
 * what an edit sends along.
 */
function summary(effect: DictationStep['effects'][number]): string {
  if (effect.type === 'timer') return `timer ${effect.ms}`
  if (effect.type === 'insert' && effect.submit) return 'insert submit'
  if (effect.type === 'send' && effect.feature) return `send ${effect.feature} "${effect.selection}"`
  return effect.type
}
