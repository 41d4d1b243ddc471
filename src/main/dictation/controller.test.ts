/*
 * Drives a DictationController from outside through a rig of fakes: gestures and bar actions go
 * in, and the checks read the field, History, the views, the reports and the files in the
 * recordings directory. Faults are laid into `rig.service.next`, `rig.helper.answers` or the
 * stream before the step that should meet them. The work is asynchronous, so a test waits with
 * `until` for one sign of progress before it takes the next step, and it moves time by hand with
 * `rig.clock.pass`. What has to outlast a crash is checked by building a second rig on the same
 * directory.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, describe, expect, it } from 'vitest'
import type { DictationInput } from '../service/dictation'
import { ServiceFailed } from '../service/failure'
import type { DictationDeps } from './deps'
import { createRig, FakeStream, failWith, type Rig, refuse, writeWav } from './testing/rig'
import { until } from './testing/until'

/**
 * The helpers below read this when they are called, so after a reassignment they act on the newest
 * rig. `afterEach` disposes of that one alone, so a test that builds several has to dispose of the
 * earlier ones itself.
 */
let rig: Rig
/**
 * Set by `streaming` alone. Tests change its fields after that and before they speak.
 */
let stream: FakeStream
afterEach(() => rig.dispose())

const kind = () => rig.controller.current.kind
/**
 * Undefined when the newest view has no toast, which is what some tests check for.
 */
const toast = () => rig.views.at(-1)?.toast?.text
/**
 * Sends the gestures one after another while the rig's clock stands still, so `key('pressStart',
 * 'cancel')` is a press of no length.
 */
const key = (...kinds: string[]) => {
  for (const gesture of kinds) rig.helper.emit('gesture', { kind: gesture })
}
/** The dictation key that people have, and a live stream. */
const streaming = (change: Partial<DictationDeps> = {}) => {
  stream = new FakeStream()
  // `change` is spread last, so a test can replace any of these deps, the stream too.
  rig = createRig(() => ({ stream: () => stream.factory, ...change }))
}

describe('a dictation', () => {
  it('goes from the key to the text in the field, and into History', async () => {
    rig = createRig()
    rig.speak()
    await until(() => rig.history.length === 1)
    expect(rig.helper.field).toBe('Hello there.')
    // The first 'ready' is the view that the constructor publishes, before any key is pressed.
    expect(rig.views.map(({ phase }) => phase)).toEqual([
      'ready',
      'preparing',
      'polishing',
      'inserting',
      'ready',
    ])
    expect(rig.history[0]).toMatchObject({ formatted: 'Hello there.', appName: 'Editor', durationMs: 2000 })
    expect(rig.reports).toMatchObject([
      { route: 'one-shot', outcome: 'pasted', app: 'org.editor', requests: 1 },
    ])
    // The finished dictation stays on screen until its timer runs out; only the timeout makes the
    // state idle.
    rig.clock.pass(300)
    expect(kind()).toBe('idle')
    // `join()` of a single name is that name, so this checks two things: the sound that History
    // refers to is kept, and the note beside it is gone.
    await until(() => readdirSync(rig.recordingsDir).join() === 'd1.wav')
  })

  it('takes the live stream’s text', async () => {
    streaming()
    rig.speak()
    await until(() => rig.history.length === 1)
    expect(rig.helper.field).toBe('Streamed.')
    expect(rig.service.inputs).toEqual([])
    // 2000 ms of sound at 32 bytes per millisecond make 64,000 bytes.
    expect(rig.reports).toMatchObject([{ route: 'stream', requests: 1, bytes: 64_000 }])
    expect(await stream.meta).toMatchObject({ app: { name: 'Editor' }, words: ['Ravvel'], locale: 'en-GB' })
  })
})

describe('no word is lost', () => {
  it('when the service can’t be reached: Retry works', async () => {
    rig = createRig()
    // Each request takes one answer from this list, and the ordinary answer follows when it is
    // used up. So the first request fails and the one from Retry succeeds.
    rig.service.next = [failWith('offline')]
    rig.speak()
    await until(() => kind() === 'failed')
    expect(toast()).toBe('Couldn’t reach Ravvel')
    rig.controller.act('retry')
    await until(() => rig.history.length === 1)
    expect(rig.helper.field).toBe('Hello there.')
  })

  it('when nobody presses Retry: the next dictation that gets through brings it to History', async () => {
    rig = createRig()
    rig.service.next = [failWith('offline')]
    rig.speak()
    await until(() => kind() === 'failed')
    // The failure notice times out and the dictation leaves the screen. Its recording is still
    // noted on disk, so it isn't deleted and can be finished later.
    rig.clock.pass(10_000)
    expect(kind()).toBe('idle')
    rig.speak()
    await until(() => rig.history.length === 2)
    // The field adds up what is typed into it, so a single sentence shows that the earlier text
    // went to History without being typed.
    expect(rig.helper.field).toBe('Hello there.')
    expect(rig.history[1]).toMatchObject({ appName: 'Editor', audioPath: join(rig.recordingsDir, 'd1.wav') })
  })

  // Each fault is laid over the fake stream. An `audioSentMs` of -1 is less than any recording
  // lasts, so the stream can't have carried all of it, and a text of one space counts as no text.
  it.each([
    ['breaks', { answer: failWith('offline') }],
    ['missed some of it', { audioSentMs: -1 }],
    ['understood nothing', { answer: () => ({ formatted: ' ', raw: '' }) }],
  ])('when the stream %s: the recording is uploaded', async (_, fault) => {
    streaming()
    Object.assign(stream, fault)
    rig.speak()
    await until(() => rig.history.length === 1)
    expect(rig.helper.field).toBe('Hello there.')
    // `toMatchObject` compares the length of arrays too, so this also says that there was exactly
    // one upload.
    expect(rig.service.inputs).toMatchObject([{ locale: 'en-GB' }])
    expect(rig.reports).toMatchObject([{ route: 'fallback' }])
  })

  it('when the stream was refused at its start for the limit: nothing is uploaded', async () => {
    streaming()
    // Unlike the faults above, a refusal for the limit doesn't turn into an upload. `audioSentMs:
    // 0` puts it before any sound went out.
    Object.assign(stream, { failed: true, audioSentMs: 0, answer: failWith('anonymous_limit') })
    rig.speak()
    await until(() => kind() === 'failed')
    expect(rig.service.inputs).toEqual([])
  })

  it('when the stream of a long dictation breaks: it is uploaded in pieces, and finished as one text', async () => {
    // Takes off one full stop at the very end, which leaves a trace of where `finish` was applied.
    const finish = (text: string) => text.replace(/\.$/, '')
    streaming({ library: async () => ({ words: [], style: null, finish, endsSaved: () => false }) })
    stream.answer = failWith('timeout')
    // Answers with the start and length of the piece it was given, so that the joined text shows
    // how the recording was cut. The middle piece answers that it holds no speech.
    const answer = ({ wavPath, durationMs }: DictationInput) => {
      const from = wavPath.match(/from-(\d+)/)?.[1]
      return from === '270000' ? failWith('no_speech')() : { formatted: `${from}+${durationMs}.`, raw: '' }
    }
    // 600,000 ms in pieces of 270,000 ms are three: from 0, from 270,000, and the last 60,000 from
    // 540,000.
    rig.service.next = [answer, answer, answer]
    rig.speak(600_000)
    await until(() => rig.history.length === 1)
    // The silent piece is left out and doesn't fail the rest. The first piece still has its full
    // stop and the last has lost it, so `finish` ran once over the joined text and not on each
    // piece.
    expect(rig.helper.field).toBe('0+270000. 540000+60000')
    // The files of the pieces are deleted afterwards, and the whole recording stays.
    await until(() => readdirSync(rig.recordingsDir).length === 1)
  })

  it('when the pieces fail as well: what the stream understood is typed', async () => {
    streaming()
    stream.answer = failWith('timeout')
    // The spaces at both ends are there to show that the partial text is trimmed before it is
    // typed.
    stream.lastPartial = ' as far as I '
    rig.service.next = [failWith('offline'), failWith('offline'), failWith('offline')]
    rig.speak(301_000)
    await until(() => rig.history.length === 1)
    expect(rig.helper.field).toBe('as far as I')
  })

  it('when the helper dies while it records: what is on disk is sent', async () => {
    rig = createRig()
    key('pressStart', 'holdStart')
    // The note names the application only once the focus is known. Without this wait the helper
    // could die before the dictation knows where its text belongs.
    await until(() => readFileSync(join(rig.recordingsDir, 'd1.recording.json'), 'utf8').includes('Editor'))
    // Stands for what the helper had written by the time it died: four seconds.
    writeWav(join(rig.recordingsDir, 'd1.wav'), 4000)
    // On this event the controller forgets the field numbers of its dictations, so the text can
    // still be typed although the number below is different.
    rig.helper.emit('exit')
    // The next helper has another number for the same field.
    rig.helper.front = { ...rig.helper.front, element: 1 }
    await until(() => rig.history.length === 1)
    expect(rig.helper.field).toBe('Hello there.')
    expect(rig.history[0]).toMatchObject({ durationMs: 4000 })
    expect(toast()).toBe('Stopped at 0:04')
    const header = readFileSync(join(rig.recordingsDir, 'd1.wav')).subarray(0, 44)
    // In a WAV header the four bytes from offset 40 hold the length of the sound: 4000 ms × 32
    // bytes = 128,000.
    expect(header.readUInt32LE(40)).toBe(4000 * 32)
  })

  it('when the helper dies before it heard anything: the person is told', async () => {
    rig = createRig()
    key('pressStart', 'holdStart')
    // Nothing is written into the file here, so it exists but holds no sound when the helper
    // exits.
    await until(() => existsSync(join(rig.recordingsDir, 'd1.wav')))
    rig.helper.emit('exit')
    await until(() => kind() === 'failed')
    expect(toast()).toBe('No microphone found')
  })

  it('when the helper hung before the person stopped: they are told how far it heard them', async () => {
    rig = createRig()
    rig.helper.answers.stopRecording = () => {
      writeWav(join(rig.recordingsDir, 'd1.wav'), 4000)
      return refuse('helperExited')()
    }
    key('pressStart', 'holdStart')
    await until(() => existsSync(join(rig.recordingsDir, 'd1.recording.json')))
    // The clock says nine seconds and the file holds four. The toast must go by the file, as 0:04
    // and not 0:09.
    rig.clock.pass(9000)
    key('holdEnd')
    await until(() => rig.history.length === 1)
    expect(toast()).toBe('Stopped at 0:04')
  })

  // In both cases the helper refuses the stop because it has stopped already. What differs is
  // whether its own `recordingStopped` comes before the refusal or not at all.
  it.each([
    ['the helper says so itself', true],
    ['nothing but the file tells', false],
  ])('when the limit is reached just as the person stops, and %s', async (_, isTold) => {
    rig = createRig()
    rig.helper.answers.stopRecording = () => {
      const record = rig.helper.stopped('maxSeconds')
      if (isTold) rig.helper.emit('recordingStopped', record)
      return refuse('notRecording')()
    }
    rig.speak()
    await until(() => rig.history.length === 1)
    expect(rig.helper.field).toBe('Hello there.')
  })

  it('when a start fails after the next dictation has begun', async () => {
    rig = createRig()
    const { startRecording } = rig.helper.answers
    // Does nothing until the helper has been asked to start, when the promise below puts the real
    // rejection in its place. The `answer`, `refuseIt` and `tell` of later tests work the same
    // way.
    let failLate = () => {}
    rig.helper.answers.startRecording = () =>
      new Promise((_, reject) => {
        failLate = () => reject(new Error('too late'))
      })
    key('pressStart', 'cancel')
    rig.helper.answers.startRecording = startRecording!
    key('pressStart', 'holdStart')
    failLate()
    // Waits until the old failure has been handled while the second dictation is listening. If it
    // were taken for the second one's, no text would reach History.
    await until(() => rig.log.some((line) => line.startsWith('startRecording failed')))
    key('holdEnd')
    await until(() => rig.history.length === 1)
  })

  it('when the text can’t be typed: Retry types it where the cursor is, and History has it once', async () => {
    rig = createRig()
    const { insert } = rig.helper.answers
    rig.helper.answers.insert = refuse('error')
    rig.speak()
    await until(() => kind() === 'failed')
    rig.helper.answers.insert = insert!
    // Another application is in front by the time of Retry. The text is typed there, while History
    // goes on naming the one it was spoken into.
    rig.helper.front = { ...rig.helper.front, app: { name: 'Browser', pid: 99 } }
    rig.controller.act('retry')
    await until(() => kind() === 'done')
    expect(rig.helper.field).toBe('Hello there.')
    expect(rig.history).toMatchObject([{ appName: 'Editor' }])
  })

  it('when the application is killed: the next run finishes it, for the same person alone', async () => {
    rig = createRig()
    key('pressStart', 'holdStart')
    await until(() => readdirSync(rig.recordingsDir).some((name) => name.endsWith('.json')))
    writeWav(join(rig.recordingsDir, 'd1.wav'), 4000)
    // Not disposed of until the end, because a killed application doesn't tidy up either. The
    // later rigs find its files as they were.
    const crashed = rig
    const { recordingsDir } = crashed

    rig = createRig(() => ({ recordingsDir, person: () => 'person-2' }))
    expect(await rig.controller.resumePending()).toBe(0)
    rig.dispose()

    // They sign out before the text has come.
    const persons = ['person-1', 'person-1', 'person-2']
    // Each call of `person` takes the next name: the first two match the recording's owner and the
    // third doesn't. The person thus changes in the middle of the work, and the recording must
    // stay on disk unsaved.
    rig = createRig(() => ({ recordingsDir, person: () => persons.shift() ?? 'person-2' }))
    expect(await rig.controller.resumePending()).toBe(0)
    rig.dispose()

    rig = createRig(() => ({ recordingsDir }))
    expect(await rig.controller.resumePending()).toBe(1)
    expect(rig.history).toMatchObject([{ appName: 'Editor', durationMs: 4000 }])
    // A second pass finds nothing, so the dictation isn't saved twice.
    expect(await rig.controller.resumePending()).toBe(0)
    crashed.dispose()
  })
})

describe('a dictation that waits', () => {
  const spokenAt = () => rig.clock.now()

  it('is sent by itself once the service answers, and has its own time', async () => {
    rig = createRig()
    const startedAt = spokenAt()
    // One failure is for the dictation itself, the other for the attempt that the controller makes
    // by itself when the failure notice leaves the screen.
    rig.service.next = [failWith('offline'), failWith('offline')]
    rig.speak()
    await until(() => kind() === 'failed')
    rig.clock.pass(10_000)
    await until(() => rig.service.inputs.length === 2)
    // Runs after the attempt that is already under way, so the 1 comes from a third request.
    expect(await rig.controller.resumePending()).toBe(1)
    // `createdAt` is when the person spoke, not when the text came, at least ten seconds later.
    expect(rig.history).toMatchObject([{ formatted: 'Hello there.', createdAt: startedAt }])
    expect(rig.helper.field).toBe('')
  })

  it('comes into the note that it was spoken into', async () => {
    const added: string[][] = []
    const practice = {
      kind: 'list',
      app: { name: 'Quick note' },
      capture: { name: 'Quick note', noteId: 'n1' },
      onText: () => {},
      onFailed: () => {},
    }
    rig = createRig(() => ({ addToNote: (...given) => added.push(given) }))
    // Has to come before 'dictate', because a dictation takes on the practice that is set when its
    // recording starts.
    rig.controller.setPractice(practice)
    rig.service.next = [failWith('offline'), failWith('offline')]
    rig.controller.act('dictate')
    await until(() => existsSync(join(rig.recordingsDir, 'd1.wav')))
    rig.controller.act('finish')
    await until(() => kind() === 'failed')
    // Gives the dictation up on screen, but its recording is noted on disk and so is kept,
    // together with the note that it belongs to.
    rig.controller.setPractice(null)
    await until(() => rig.service.inputs.length === 2)
    expect(await rig.controller.resumePending()).toBe(1)
    expect(added).toEqual([['n1', 'Hello there.']])
    expect(rig.history).toMatchObject([{ appName: 'Quick note' }])
  })

  it.each(['a setup practice', 'a cancelled dictation'])(
    'is deleted after a crash when nobody waits for it, as with %s',
    async (what) => {
      rig = createRig()
      const crashed = rig
      const { recordingsDir } = crashed
      if (what === 'a setup practice') {
        const practice = { kind: 'list', app: { name: 'Ravvel' }, onText: () => {}, onFailed: () => {} }
        rig.controller.setPractice(practice)
      }
      rig.controller.act('dictate')
      await until(() => existsSync(join(recordingsDir, 'd1.wav')))
      if (what === 'a cancelled dictation') rig.controller.act('cancel')
      // No dictation made this file, so the tidying must leave it alone.
      writeFileSync(join(recordingsDir, 'other.wav'), 'somebody else’s')

      // Signed out on purpose: recordings that nobody waits for are deleted even then.
      rig = createRig(() => ({ recordingsDir, signedIn: () => false }))
      await rig.controller.resumePending()
      expect(readdirSync(recordingsDir)).toEqual(['other.wav'])
      crashed.dispose()
    },
  )

  it('is there when its person returns, whoever has dictated meanwhile', async () => {
    let person = 'person-1'
    rig = createRig(() => ({ person: () => person }))
    rig.service.next = [failWith('offline'), failWith('offline')]
    rig.speak()
    await until(() => kind() === 'failed')
    rig.clock.pass(10_000)
    await until(() => rig.service.inputs.length === 2)
    // `person` is read anew at each call, so this changes who is signed in. The save that follows
    // looks for leftovers too, and must pass over the first person's recording.
    person = 'person-2'
    rig.speak()
    await until(() => rig.history.length === 1)
    person = 'person-1'
    await rig.controller.resumePending()
    expect(rig.history).toHaveLength(2)
  })

  it('is kept until History can be written, and isn’t sent again and again', async () => {
    let isFull = true
    rig = createRig(({ store }) => ({
      store: {
        ...store,
        add: (entry) => (isFull ? Promise.reject(new Error('the disk is full')) : store.add(entry)),
      },
    }))
    rig.speak()
    // The text is typed and the dictation is done although History refused the entry.
    await until(() => kind() === 'done')
    rig.clock.pass(4000)
    await until(() => rig.service.inputs.length === 2)
    isFull = false
    // Asked again straight after a failed save, it sends nothing. The total below shows it: the
    // dictation, the attempt after it left the screen, and the one a minute later make three.
    expect(await rig.controller.resumePending()).toBe(0)
    rig.clock.pass(60_000)
    expect(await rig.controller.resumePending()).toBe(1)
    expect(rig.service.inputs).toHaveLength(3)
  })
})

describe('the next dictation', () => {
  const texts = (...all: string[]) => all.map((formatted) => ({ formatted, raw: '' }))

  it('begins while the last text is on its way, and waits for its turn', async () => {
    rig = createRig()
    const [first, second] = texts('First. ', 'Second.')
    let answer = () => {}
    const slow = new Promise<void>((resolve) => {
      answer = resolve
    })
    // The first answer is held back and the second comes at once, so the texts arrive in the wrong
    // order.
    rig.service.next = [() => slow.then(() => first!), () => second!]
    rig.speak()
    // Pressed within the tail, so that the microphone is still the last one's.
    key('pressStart', 'holdStart')
    await until(() => rig.helper.asked('startRecording').length === 2)
    expect(kind()).toBe('listening')
    key('holdEnd')
    // Both requests are out. The second text is held in the controller until the first dictation
    // is neither sending nor inserting.
    await until(() => rig.service.inputs.length === 2)
    answer()
    await until(() => rig.history.length === 2)
    expect(rig.helper.field).toBe('First. Second.')
    expect(rig.reports).toMatchObject([{ outcome: 'pasted' }, { outcome: 'pasted' }])
    // The second start is asked for only after the first stop, so the two recordings don't
    // overlap.
    expect(rig.helper.calls.map(({ cmd }) => cmd).filter((cmd) => cmd.endsWith('Recording'))).toEqual([
      'startRecording',
      'stopRecording',
      'startRecording',
      'stopRecording',
    ])
  })

  it('gives the bar back to the last one when it comes to nothing', async () => {
    rig = createRig()
    let refuseIt = () => {}
    rig.service.next = [
      () =>
        new Promise((_, reject) => {
          refuseIt = () => reject(new ServiceFailed('offline', 'offline'))
        }),
    ]
    rig.speak()
    await until(() => rig.service.inputs.length === 1)
    // A press that comes to nothing gives the screen back to the dictation that is still being
    // sent.
    key('pressStart', 'cancel')
    expect(kind()).toBe('sending')
    key('pressStart', 'holdStart')
    refuseIt()
    // The first dictation fails behind the second. The log is the place to see it, as the bar goes
    // on showing the one that listens.
    await until(() => rig.log.includes('dictation sending → failed (serviceFailed)'))
    expect(kind()).toBe('listening')
    key('cancel')
    // With the second gone, the first is on screen again and shows the failure that nobody has
    // seen yet.
    expect(toast()).toBe('Couldn’t reach Ravvel')
  })

  it('ends with the last one when the person signs out', async () => {
    rig = createRig()
    rig.service.next = [() => new Promise(() => {})]
    rig.speak()
    await until(() => rig.service.inputs.length === 1)
    key('pressStart', 'holdStart')
    // Without `isKept` both dictations are given up, and their files go too.
    rig.controller.endSession()
    expect(toast()).toBe('You’re signed out, so dictation is off')
    rig.clock.pass(10_000)
    // One notice stands for both: the dictation that isn't on screen is timed out at once, so no
    // second notice follows.
    expect(toast()).toBeUndefined()
    await until(() => readdirSync(rig.recordingsDir).length === 0)
  })
})

it.each([
  ['speaks', () => {}],
  ['waits for their text', () => key('holdEnd')],
])(
  'keeps what somebody says while the service ends their session, until they are back: who %s',
  async (_, next) => {
    let person: string | null = 'ada'
    rig = createRig(() => ({ person: () => person, signedIn: () => person !== null }))
    key('pressStart', 'holdStart')
    await until(() => rig.helper.asked('startRecording').length === 1)
    next()
    // Changed before `endSession`, so that the rig counts as signed out while the controller
    // handles it.
    person = null
    rig.controller.endSession(true)
    expect(toast()).toBe('You’re signed out, so dictation is off')
    await until(() => rig.helper.asked('stopRecording').length === 1)
    // The loop assigns the outer `person`, so each round signs somebody else in. History is
    // checked at the start of a round, which shows that the first person's visit saved nothing.
    for (person of ['ben', 'ada']) {
      expect(rig.history).toEqual([])
      await rig.controller.resumePending()
      expect(toast()).toBeUndefined()
    }
    expect(rig.history).toMatchObject([{ formatted: 'Hello there.', appName: 'Editor' }])
    expect(rig.helper.field).toBe('')
  },
)

it('finishes what a crash left while the person dictates, and saves each once', async () => {
  // A fixed id keeps the new dictation's files apart from the crashed one's.
  rig = createRig(() => ({ newId: () => 'now' }))
  const note = { id: 'crashed', startedAt: 1 }
  writeFileSync(join(rig.recordingsDir, 'crashed.recording.json'), JSON.stringify(note))
  writeWav(join(rig.recordingsDir, 'crashed.wav'), 4000)
  let answer = () => {}
  const slow = new Promise<void>((resolve) => {
    answer = resolve
  })
  rig.service.next = [() => slow.then(() => ({ formatted: 'Crashed.', raw: '' }))]
  key('pressStart', 'holdStart')
  await until(() => existsSync(join(rig.recordingsDir, 'now.recording.json')))
  // Not awaited yet, since its answer is held back until the person's own dictation is over. That
  // one's save asks for leftovers again, and this second request must not save the crashed one
  // twice.
  const resumed = rig.controller.resumePending()
  await until(() => rig.service.inputs.length === 1)
  key('holdEnd')
  await until(() => kind() === 'done')
  rig.clock.pass(300)
  answer()
  expect(await resumed).toBe(1)
  expect(rig.history.map(({ formatted }) => formatted)).toEqual(['Hello there.', 'Crashed.'])
})

describe('Cancel', () => {
  it('is what another key means once somebody has spoken for a while', async () => {
    rig = createRig()
    key('pressStart', 'holdStart')
    // Two seconds of speech make the difference: 'cancel' straight after the press drops the
    // dictation, while now it can be undone.
    rig.clock.pass(2000)
    key('cancel')
    rig.controller.act('undo')
    await until(() => rig.history.length === 1)
    expect(rig.helper.field).toBe('Hello there.')
  })

  it('can be undone', async () => {
    streaming()
    key('pressStart', 'holdStart')
    rig.helper.emit('escape')
    expect(toast()).toBe('Transcript cancelled')
    expect(stream.isCancelled).toBe(true)
    rig.controller.act('undo')
    await until(() => rig.history.length === 1)
    // The cancelled stream isn't taken up again, so the text is the upload's and not 'Streamed.'.
    expect(rig.helper.field).toBe('Hello there.')
  })

  it('leaves nothing behind, even when the next dictation begins before the recording has stopped', async () => {
    rig = createRig()
    const { stopRecording } = rig.helper.answers
    let answer = () => {}
    rig.helper.answers.stopRecording = () =>
      new Promise((resolve) => {
        const record = rig.helper.stopped()
        answer = () => resolve(record)
      })
    key('pressStart', 'holdStart')
    rig.helper.emit('escape')
    // The first recording's stop is still unanswered when the second dictation begins.
    key('pressStart', 'holdStart')
    answer()
    // Put back before `holdEnd`, so that the second stop is answered as usual.
    rig.helper.answers.stopRecording = stopRecording!
    key('holdEnd')
    await until(() => rig.history.length === 1)
    await until(() => readdirSync(rig.recordingsDir).join() === 'd2.wav')
  })
})

describe('a password field', () => {
  const secure = { ...{ app: { name: 'Editor', pid: 42 } }, element: 7, textField: true, secure: true }

  it('leaves no trace at the service, and its sound isn’t given away for training', async () => {
    const given: string[] = []
    rig = createRig(() => ({ uploadRawAudio: ({ dictationId }) => given.push(dictationId) }))
    rig.helper.front = secure
    rig.speak()
    await until(() => rig.history.length === 1)
    expect(rig.service.inputs).toMatchObject([{ noLog: true }])
    expect(given).toEqual([])

    rig.helper.front = { ...secure, secure: false }
    rig.speak()
    await until(() => rig.history.length === 2)
    // The same field without `secure` does give its sound away, which shows that the empty list
    // above is due to the password field.
    expect(given).toHaveLength(1)
  })

  it('that is noticed after the stream has begun turns it into an upload', async () => {
    streaming()
    let tell = () => {}
    rig.helper.answers.focus = () =>
      new Promise((resolve) => {
        tell = () => resolve(secure)
      })
    key('pressStart', 'holdStart')
    // The stream begins while the helper still owes an answer about the focus, so `noLog` isn't
    // set yet.
    rig.clock.pass(80)
    expect(await stream.meta).toMatchObject({ noLog: undefined })
    tell()
    await until(() => stream.isCancelled)
    rig.helper.answers.focus = () => secure
    key('holdEnd')
    await until(() => rig.history.length === 1)
    // The upload carries the mark that the stream couldn't have had.
    expect(rig.service.inputs).toMatchObject([{ noLog: true }])
  })
})
