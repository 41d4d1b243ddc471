import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { Store } from '../../../companions/core'
import { until } from '../dictation/testing/until'
import { HelperError } from '../helper/manager'
import { NotesRig, refused } from './testing/rig'

const MINUTE = 60_000
let rig: NotesRig

beforeEach(() => {
  rig = new NotesRig(Store)
})
afterEach(() => rig.close())

type Held = 'startMeeting' | 'stopMeeting'

/** The helper takes its time for a command, until the test lets it go on. */
function holdUp(command: Held): () => void {
  const { [command]: answer } = rig.helper.answers
  let goOn = () => {}
  const held = new Promise<void>((resolve) => {
    goOn = resolve
  })
  rig.helper.answers[command] = async (fields) => {
    await held
    return answer!(fields)
  }
  return goOn
}

/** What may come between a recording's first word and its note, which then holds every word all the same. */
const drills: Record<string, (id: string) => Promise<unknown>> = {
  nothing: () => rig.meeting.stop(),
  'an hour without a network': async () => {
    rig.service.down = true
    await rig.speak()
    await rig.speak()
    rig.clock.pass(60 * MINUTE)
    await rig.speak()
    expect(rig.meeting.current).not.toBeNull()
    await rig.meeting.stop()
    rig.clock.pass(10 * MINUTE)
    rig.service.down = false
  },
  'a service in trouble': async (id) => {
    rig.service.refuse = { upload: refused(500), enhance: refused(503) }
    await rig.speak()
    await rig.meeting.stop()
    await rig.until(id, 'writing')
    rig.clock.pass(MINUTE)
    rig.service.refuse = {}
  },
  'a service that refuses until the person tries again': async (id) => {
    rig.service.refuse = { upload: refused(402, 'meeting_limit') }
    await rig.speak()
    await rig.meeting.stop()
    expect((await rig.until(id, 'failed')).problem).toContain('meeting time is used up')
    rig.service.refuse = {}
    expect(rig.uploads.retry(id)).toEqual({ ok: true })
  },
  'a helper that was killed': async () => {
    await rig.speak({ isReported: false, seconds: 5 })
    rig.helper.emit('ready')
    await until(() => rig.helper.asked('startMeeting').length === 2)
    await until(() => rig.log.some((line) => line.includes('recorded again')))
    await rig.speak()
    await rig.meeting.stop()
  },
  'a microphone that was unplugged while the helper started again': async () => {
    const { startMeeting } = rig.helper.answers
    rig.helper.answers.startMeeting = () => {
      throw new HelperError('noDevice', 'there is no microphone')
    }
    rig.helper.emit('ready')
    await until(() => rig.log.some((line) => line.includes('did not go on')))
    expect(rig.live.at(-1)?.lane).toContain('interrupted')
    rig.helper.answers.startMeeting = startMeeting
    rig.clock.pass(4000)
    await until(() => rig.log.some((line) => line.includes('recorded again')))
    await rig.speak()
    await rig.meeting.stop()
  },
  'a clock that was set back by an hour': async () => {
    await rig.speak({ isReported: false })
    await rig.meeting.stop()
    rig.clock.setForward = -60 * MINUTE
  },
  'a helper that was killed in a pause': async () => {
    await rig.speak({ isReported: false, seconds: 5 })
    await rig.meeting.pause()
    rig.helper.emit('ready')
    expect(rig.helper.asked('startMeeting')).toHaveLength(1)
    await Promise.all([rig.meeting.resumeRecording(), rig.meeting.resumeRecording()])
    expect(rig.helper.asked('startMeeting')).toHaveLength(2)
    await rig.speak()
    await rig.meeting.stop()
  },
  'a helper that never answers the stop': async () => {
    await rig.speak({ isReported: false })
    rig.helper.answers.stopMeeting = () => {
      throw new HelperError('timeout', 'no answer')
    }
    void rig.meeting.stop()
  },
  'an application that was killed': async () => {
    await rig.speak({ isReported: false, seconds: 5 })
    rig.start()
    rig.meeting.resume()
  },
  'the computer’s sleep': async (id) => {
    await rig.speak()
    rig.meeting.onSystemSleep()
    await rig.until(id, 'writing')
    expect(rig.service.calls).not.toContain('enhance')
    await rig.meeting.onSystemWake()
  },
  'a full disk': async () => {
    await rig.speak()
    rig.helper.emit('meetingStopped', { reason: 'writeFailed' })
    expect(rig.banners.at(-1)).toMatchObject({ reason: 'interrupted' })
  },
  'its deletion at another computer, and a full disk at the stop': async (id) => {
    const { core } = rig
    core.deleteNote(id)
    rig.store.takeIn()
    const refuse = () => {
      throw new Error('the disk is full')
    }
    rig.core = { ...core, addNote: refuse, updateNote: refuse }
    await rig.meeting.stop()
    rig.core = core
  },
  'a service that has lost what it had': async () => {
    rig.service.notes.clear()
    await rig.speak()
    await rig.meeting.stop()
  },
  'the longest recording that the service takes': async (id) => {
    rig.store.record(id, (note) => ({ ...note, expectedChunks: 998 }))
    rig.helper.emit('ready')
    await until(() => rig.log.some((line) => line.includes('recorded again from chunk 998')))
    await rig.speak()
    expect(rig.banners.at(-1)).toMatchObject({ reason: 'longest' })
    expect(await rig.meeting.resumeAfterAutoStop(id)).toMatchObject({ ok: false })
  },
  'a sign-out while somebody else signs in': async () => {
    const ada = rig.person
    const answer = holdUp('stopMeeting')
    await rig.speak({ isReported: false })
    const suspended = rig.meeting.suspend()
    rig.hasCore = false
    rig.person = { personId: 'ben', workspaceId: 'w-ben' }
    rig.store.open('ben')
    await until(() => rig.helper.asked('stopMeeting').length === 1)
    answer()
    await suspended
    expect(rig.store.all()).toEqual([])

    Object.assign(rig, { person: ada, hasCore: true })
    rig.store.open(ada!.personId)
    rig.meeting.resume()
  },
  'going on after a long silence': async (id) => {
    rig.clock.pass(11 * MINUTE)
    expect(rig.live.at(-1)).toMatchObject({ inactivityWarning: { remainingSecs: 60 } })
    rig.clock.pass(2 * MINUTE)
    expect(rig.meeting.currentAutoStopped).toMatchObject({ id, reason: 'inactivity' })
    await rig.until(id)
    expect(await rig.meeting.resumeAfterAutoStop(id)).toEqual({ ok: true, id })
    await rig.speak()
    await rig.meeting.stop()
  },
}

describe('a note has every word after', () => {
  it.each(Object.entries(drills))('%s', async (_name, drill) => {
    const id = await rig.record(2)
    await until(() => rig.store.get(id)!.transcript.length === 2)
    await drill(id)
    const said = await rig.saidIn(id)
    const spoken = [...said.matchAll(/word (\d+)/g)].map(([, word]) => Number(word))
    expect(spoken).toEqual(spoken.map((_, index) => index))
    expect(spoken.length).toBeGreaterThanOrEqual(rig.said)
    await until(() => !rig.hasRecording(id))
  })
})

it.each(['tells', 'leaves behind'])(
  'begins with the one piece that the helper %s at the stop',
  async (how) => {
    const id = await rig.record(0, 'voice')
    await rig.speak({ isReported: false, seconds: 9 })
    rig.helper.answers.stopMeeting = () => {
      if (how === 'leaves behind') throw new HelperError('timeout', 'no answer')
      const path = join(rig.dataDir, 'meetings', id, 'm0.wav')
      rig.helper.emit('meetingSegment', { path, index: 0, startMs: 0, seconds: 9 })
      return { chunks: 1, recordedSeconds: 9 }
    }
    void rig.meeting.stop()
    expect(await rig.until(id)).toMatchObject({ transcript: [{ startMs: 0 }], recordedMs: 9000 })
  },
)

it('is paused as the page shows it, though the helper answers too late', async () => {
  await rig.record(0)
  const late = () => {
    throw new HelperError('timeout', 'no answer')
  }
  Object.assign(rig.helper.answers, { pauseMeeting: late, resumeMeeting: late })
  expect(await rig.meeting.pause()).toEqual({ ok: true })
  expect(rig.live.at(-1)?.paused).toBe(true)
  expect(await rig.meeting.resumeRecording()).toMatchObject({ ok: false })
  expect(rig.live.at(-1)?.paused).toBe(true)
  expect(rig.helper.calls.at(-1)?.cmd).toBe('pauseMeeting')
})

it.each<[string, Held, (id: string) => Promise<object>]>([
  ['“Go on”', 'startMeeting', (id) => rig.meeting.resumeAfterAutoStop(id)],
  [
    'a start while the last recording closes',
    'stopMeeting',
    async () => {
      await rig.record(0)
      void rig.meeting.stop()
      return rig.meeting.start('meeting')
    },
  ],
])('%s records nothing for whoever comes next', async (_what, command, press) => {
  const id = await rig.record(1)
  rig.clock.pass(13 * MINUTE)
  await rig.until(id)
  const asked = rig.helper.asked(command).length
  const goOn = holdUp(command)
  const pressed = press(id)
  await until(() => rig.helper.asked(command).length > asked)
  rig.person = { personId: 'ben', workspaceId: 'w-ben' }
  goOn()
  expect(await pressed).toMatchObject({ ok: false })
  expect(rig.meeting.current).toBeNull()
  expect(rig.helper.calls.at(-1)?.cmd).toBe('stopMeeting')
})

it('is written up no further while “Go on” takes the recording up again', async () => {
  const id = await rig.record(1)
  let answer = () => {}
  rig.service.beforeWriteUp = () =>
    new Promise((resolve) => {
      answer = resolve
    })
  rig.clock.pass(13 * MINUTE)
  await until(() => rig.service.calls.includes('enhance'))
  const goOn = holdUp('startMeeting')
  const pressed = rig.meeting.resumeAfterAutoStop(id)
  await until(() => rig.helper.asked('startMeeting').length === 2)
  rig.service.beforeWriteUp = async () => {}
  answer()
  for (let turns = 0; turns < 20; turns++) await pause(1)
  goOn()
  expect(await pressed).toMatchObject({ ok: true })
  expect(rig.hasRecording(id)).toBe(true)
  await rig.speak()
  await rig.meeting.stop()
  expect(await rig.saidIn(id)).toBe('word 0 word 1')
})

it('holds no call that only went on while it was paused', async () => {
  const id = await rig.record(1)
  const callIn = (bundleId: string) => rig.helper.emit('meetingApps', { apps: [{ bundleId }] })
  callIn('zoom')
  await rig.meeting.pause()
  callIn('slack')
  callIn('zoom')
  await rig.meeting.resumeRecording()
  expect(rig.store.get(id)!.callApps).toEqual(['zoom'])
  await rig.meeting.pause()
  callIn('slack')
  await rig.meeting.resumeRecording()
  expect(rig.store.get(id)!.callApps).toEqual(['zoom', 'slack'])
})

describe('a call that ends', () => {
  const bye = { ended: false, verdict: 'SAID_BYE' }
  const stay = { ended: false, verdict: 'DID_NOT_SAY_BYE' }

  it.each([
    ['in its first minute is nothing', 30, bye, 'too_short', undefined],
    ['with a goodbye counts down', 90, bye, 'did_end_bye', 10],
    ['without one is waited for', 90, stay, 'did_end_stay', undefined],
    ['while the service is silent, too', 90, null, 'none', undefined],
  ])('%s', async (_name, seconds, verdict, drop, countdown) => {
    await rig.record(0)
    rig.clock.pass(seconds * 1000)
    if (verdict) rig.service.verdict = verdict
    else rig.service.refuse = { didEnd: refused(500) }
    expect(await rig.meeting.handleActiveAppsDropped()).toBe(drop)
    expect(rig.live.at(-1)?.autoStopCountdownSecs).toBe(countdown)
    rig.clock.pass(31_000)
    expect(rig.meeting.current === null).toBe(drop !== 'too_short')
  })

  it('close to the end of its event counts down without a question', async () => {
    const endsAt = rig.clock.now() + 5 * MINUTE
    await rig.meeting.start('meeting', '', { title: 'Weekly', endsAt })
    rig.clock.pass(2 * MINUTE)
    expect(await rig.meeting.handleActiveAppsDropped()).toBe('near_end')
    rig.meeting.cancelAutoStop()
    rig.clock.pass(MINUTE)
    expect(rig.meeting.current).not.toBeNull()
  })

  it('and begins again goes on, whatever the service says then', async () => {
    await rig.record(0)
    rig.clock.pass(2 * MINUTE)
    rig.service.verdict = bye
    const dropped = rig.meeting.handleActiveAppsDropped()
    rig.meeting.handleActiveAppsActive()
    expect(await dropped).toBe('none')
    rig.clock.pass(MINUTE)
    expect(rig.meeting.current).not.toBeNull()
  })
})

describe('a start', () => {
  it('that is pressed twice records once', async () => {
    const [first, second] = await Promise.all([rig.meeting.start('meeting'), rig.meeting.start('voice')])
    expect(first).toEqual(second)
    expect(rig.helper.asked('startMeeting')).toHaveLength(1)
  })

  it('waits for a helper that starts anew', async () => {
    let isReady = false
    const { startMeeting } = rig.helper.answers
    rig.helper.answers.startMeeting = (fields) => {
      if (!isReady) throw new HelperError('helperNotReady', 'the helper is restarting')
      return startMeeting!(fields)
    }
    rig.helper.whenReady = async () => {
      isReady = true
    }
    expect(await rig.meeting.start('meeting')).toMatchObject({ ok: true })
  })

  it.each([
    ['systemAudioDenied', { needs: { permission: 'systemAudio', state: 'denied' } }],
    ['permissionDenied', { message: expect.stringContaining('microphone') }],
    ['noSoundServer', { message: 'Recording did not start. Try again.' }],
  ])('that the helper refuses with %s leaves nothing behind', async (code, answer) => {
    rig.helper.answers.startMeeting = () => {
      throw new HelperError(code, code)
    }
    expect(await rig.meeting.start('meeting')).toMatchObject({ ok: false, ...answer })
    expect(rig.store.all()).toEqual([])
  })

  it('whose note can’t be kept doesn’t record', async () => {
    rig.store.open(null)
    expect(await rig.meeting.start('meeting')).toMatchObject({ ok: false })
    expect(rig.helper.asked('stopMeeting')).toHaveLength(1)
  })
})
