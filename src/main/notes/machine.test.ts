/*
 * Plays timed events through the recording's state machine and checks what the last one led to.
 * Most of it is a table: a case names its events with their seconds and the few values it cares
 * about, `play` feeds them to `reduce` one after the other, and a single test body compares the
 * outcome. No real clock is involved, as the time is passed in with each event. The naming of
 * chunk files and their place in a note are tested apart, at the end.
 */
import { describe, expect, it } from 'vitest'
import {
  begin,
  chunkIndex,
  countdownSecs,
  isUnderLid,
  type Recording,
  type RecordingEvent,
  recordedMs,
  reduce,
  withChunk,
} from './machine'

/**
 * Selects the Linux sentence in the lane cases; `reduce` takes the platform from the event, so the
 * tests don't depend on the machine they run on.
 */
const platform = 'linux'
const tick = { type: 'tick', behind: false } as const
/**
 * Not sure, so it starts the 20 seconds of grace; the countdown follows only at a tick after them.
 */
const callOver = { type: 'callOver', reason: 'mic-app-ended', isSure: false } as const
/**
 * Sure, so it skips the grace and starts the 10 second countdown at once.
 */
const goodbye = { type: 'callOver', reason: 'mic-app-and-llm', isSure: true } as const
/**
 * Loud on the microphone only. With the system side at 0 it can't take back the notice that the
 * other side is silent.
 */
const loud = { type: 'level', mic: 0.5, system: 0, platform } as const
/**
 * Index 0 is the first chunk of a recording that begins anew, and only a capture's first chunk can
 * raise the silence notice.
 */
const silentChunk = { type: 'chunk', index: 0, isSystemSilent: true, platform } as const
/**
 * Marks the microphone as built in, without which a closed lid is never assumed.
 */
const lidClosed = { type: 'lane', lane: 'mic', state: 'started', builtIn: true, platform } as const

type At = [seconds: number, event: RecordingEvent]

/** Plays the events, and answers what the last one led to, and when. */
function play(...events: At[]) {
  // Begins at 0, so the seconds of a case are also the time since the recording began and since
  // the last sign of life.
  let step: ReturnType<typeof reduce> = {
    recording: begin({ id: 'n1', kind: 'meeting', meetingId: null, calendarEventId: null }, 0),
  }
  // Each step replaces the one before. A `stop` or `capture` from an earlier event is therefore
  // not seen; a case must end with the event that causes it.
  for (const [seconds, event] of events) step = reduce(step.recording, event, seconds * 1000)
  return { ...step, at: events.at(-1)![0] * 1000 }
}

type Expected = [name: string, events: At[], expected: object]

/**
 * Times sit on the edges of the default patience. Paused at 10 and resumed at 900, a recording has
 * 890 seconds of pause, so at 901 it holds 11,000 ms. A capture that takes over at 40 with 29,000
 * ms before it holds 39,000 ms at 50. A capture that failed at 31 is tried again at 34, three
 * seconds on, and not at 33. A microphone last heard at 2 counts as under the lid at 7, after five
 * full seconds, but not at 6.
 */
const cases: Expected[] = [
  ['silence for 12 minutes ends it', [[720, tick]], { stop: 'inactivity' }],
  ['not a moment earlier', [[719, tick]], { stop: undefined }],
  [
    'words begin the time anew',
    [
      [700, { type: 'words' }],
      [800, tick],
    ],
    { stop: undefined },
  ],
  [
    'so does everything that waits to be heard',
    [
      [700, { type: 'tick', behind: true }],
      [800, tick],
    ],
    { stop: undefined },
  ],
  [
    'nobody is missed in a pause',
    [
      [10, { type: 'paused' }],
      [900, tick],
    ],
    { stop: undefined },
  ],
  [
    'nor right after it',
    [
      [10, { type: 'paused' }],
      [900, { type: 'resumed' }],
      [901, tick],
    ],
    { stop: undefined, ms: 11_000 },
  ],

  [
    'a call that ended is waited for',
    [
      [100, callOver],
      [119, tick],
    ],
    { countdown: undefined },
  ],
  [
    'then the countdown begins',
    [
      [100, callOver],
      [120, tick],
    ],
    { countdown: 10 },
  ],
  [
    'and ends it',
    [
      [100, callOver],
      [120, tick],
      [130, tick],
    ],
    { stop: 'mic-app-ended' },
  ],
  [
    'a goodbye begins it at once',
    [
      [100, goodbye],
      [101, tick],
    ],
    { countdown: 9 },
  ],
  [
    'the person goes on',
    [
      [100, goodbye],
      [101, { type: 'keepGoing' }],
      [200, tick],
    ],
    { stop: undefined },
  ],
  [
    'or calls again',
    [
      [100, callOver],
      [110, { type: 'callSeen' }],
      [200, tick],
    ],
    { countdown: undefined },
  ],
  [
    'or pauses until nobody waits for the call any more',
    [
      [100, callOver],
      [110, { type: 'paused' }],
      [120, tick],
      [300, { type: 'resumed' }],
      [301, tick],
    ],
    { countdown: undefined, grace: null },
  ],

  ['a lost helper records anew', [[30, { type: 'helperReady' }]], { capture: true, helper: 'restarting' }],
  [
    'as soon as it is back, and until then the time stands',
    [
      [30, { type: 'helperGone' }],
      [32, tick],
    ],
    { ms: 30_000, lane: null, capture: undefined },
  ],
  [
    'one that stays away is asked, which tells that nothing is recorded',
    [
      [30, { type: 'helperGone' }],
      [33, tick],
    ],
    { capture: true, helper: 'restarting' },
  ],
  [
    'once',
    [
      [30, { type: 'helperReady' }],
      [31, { type: 'helperReady' }],
    ],
    { capture: undefined },
  ],
  [
    'in a pause it waits',
    [
      [30, { type: 'paused' }],
      [31, { type: 'helperReady' }],
    ],
    { helper: 'lost' },
  ],
  [
    'the new capture goes on behind the old one',
    [
      [30, { type: 'helperReady' }],
      [40, { type: 'captured', beforeMs: 29_000, firstIndex: 3 }],
      [50, tick],
    ],
    { ms: 39_000, helper: 'records' },
  ],
  [
    'one that can’t go on says so',
    [
      [30, { type: 'helperReady' }],
      [31, { type: 'captureFailed' }],
    ],
    { lane: 'notes.meeting.lane.interrupted', ms: 31_000 },
  ],
  [
    'and tries again every few seconds',
    [
      [30, { type: 'helperReady' }],
      [31, { type: 'captureFailed' }],
      [33, tick],
      [34, tick],
    ],
    { capture: true, helper: 'restarting' },
  ],

  [
    'the other side is silent from the first chunk on',
    [[12, silentChunk]],
    { lane: 'notes.meeting.lane.systemAudioSilent.linux' },
  ],
  [
    'until it is heard',
    [
      [12, silentChunk],
      [30, { ...loud, system: 0.001 }],
    ],
    { lane: null },
  ],
  [
    'but not only until another microphone is tried',
    [
      [12, silentChunk],
      [30, { type: 'lane', lane: 'mic', state: 'restarted', platform }],
    ],
    { lane: 'notes.meeting.lane.systemAudioSilent.linux' },
  ],
  [
    'the microphone is missed first, as the others’ sentence says that it still records',
    [
      [12, { type: 'lane', lane: 'mic', state: 'failed', platform }],
      [12, { type: 'lane', lane: 'system', state: 'failed', platform }],
    ],
    { lane: 'notes.meeting.lane.micStopped' },
  ],
  [
    'or from the first one after a lost helper',
    [
      [40, { type: 'captured', beforeMs: 29_000, firstIndex: 3 }],
      [52, { type: 'chunk', index: 3, isSystemSilent: true, platform }],
    ],
    { lane: 'notes.meeting.lane.systemAudioSilent.linux' },
  ],
  [
    'the last chunk but one ends it',
    [[12_000, { type: 'chunk', index: 998, isSystemSilent: false, platform }]],
    { stop: 'longest' },
  ],
  [
    'a closed lid hears nothing',
    [
      [1, lidClosed],
      [2, loud],
      [7, tick],
    ],
    { underLid: true },
  ],
  [
    'an open one does',
    [
      [1, lidClosed],
      [2, loud],
      [6, tick],
    ],
    { underLid: false },
  ],
]

describe('a recording', () => {
  it.each(cases)('%s', (_name, events, expected) => {
    const { recording, capture, stop, at } = play(...events)
    // One flat view of state, effects and derived values, so a case can name any of them. The
    // microphone's problem hides the system's, which is why a case expects a single lane.
    const seen: Partial<Recording> & Record<string, unknown> = {
      ...recording,
      lane: recording.lanes.mic ?? recording.lanes.system,
      capture,
      stop,
      countdown: countdownSecs(recording, at) as never,
      underLid: isUnderLid(recording, at),
      ms: recordedMs(recording, at),
    }
    // Compares only what the case names; an expected `undefined` means that the effect must not
    // occur. The name is passed along to label a failure.
    for (const [name, value] of Object.entries(expected)) expect(seen[name], name).toEqual(value)
  })

  it('keeps the last levels, and shows a loud word in full', () => {
    // 0.5 times 2.2 is 1.1, which is capped at 1. Of the 30 levels the last 24 stay.
    const { levels } = play(...Array.from({ length: 30 }, (): At => [1, loud])).recording
    expect(levels).toEqual(Array(24).fill(1))
  })
})

describe('a chunk', () => {
  // A resumed or restarted capture counts from the index in its prefix: `r5-3` is 5 + 3, and
  // `h20g2-0` is 20 + 0, where the 2 is the capture and adds nothing. Folders are cut off first,
  // with either kind of slash.
  it.each([
    ['/meetings/n1/m12.wav', 12],
    ['C:\\meetings\\n1\\r5-3.wav', 8],
    ['/meetings/n1/h20g2-0.wav', 20],
    ['/meetings/n1/notes.txt', null],
  ])('%s is number %s of its note', (path, index) => {
    expect(chunkIndex(path)).toBe(index)
  })

  it('begins where the one before ends, whenever it is told', () => {
    const chunk = (index: number) => ({ index, path: `m${index}.wav`, seconds: 12 })
    const first = withChunk([], chunk(0), 0)!
    // Chunk 2 comes before chunk 1 is known and so takes the given 24,000. Chunk 1 then finds
    // chunk 0, which ends at 12,000, and the 99,000 is ignored.
    const late = withChunk(withChunk(first, chunk(2), 24_000)!, chunk(1), 99_000)!
    expect(late.map(({ index, startMs }) => [index, startMs])).toEqual([
      [0, 0],
      [1, 12_000],
      [2, 24_000],
    ])
    // The same index with the same path is known already, so nothing is to be changed.
    expect(withChunk(late, chunk(1), 0)).toBeNull()
  })
})
