/*
 * Plays 300 random days of dictation against the real controller, with a simulated helper, service
 * and clock, and checks that no text gets lost, doubled or mixed up. `createDay` draws the
 * settings and replaces the rig's answers; `live` takes twenty random acts, `end` lets everything
 * work again, and `check` compares what was spoken with History, the field and the disk. The sets
 * in between are filled by `look`, which knows only the state of the moment, so it has to run
 * after whatever may change that state.
 */
import { readdirSync, rmSync } from 'node:fs'
import { basename } from 'node:path'
import { setImmediate as turn } from 'node:timers/promises'
import { expect, it } from 'vitest'
import {
  HOTKEYS,
  type Key,
  type KeyInput,
  NOTHING_PRESSED,
  nextKeys,
} from '../../../companions/helper/keys/keys'
import { type Chance, randomRuns } from '../../../scripts/random-runs'
import { ServiceFailed } from '../service/failure'
import type { DictationStreamFactory } from '../service/stream'
import { type BarAction, type Feature, idOf } from './machine'
import { createRig, FakeStream, refuse, writeWav } from './testing/rig'

const [E, L, Q, T, ESCAPE] = [69, 76, 81, 84, 27]
const SHORTCUTS = Object.entries({ edit: E, translate: T, listen: L })

/** Somebody dictates on a bad day: they press whatever they like, and now and then something fails. */
function createDay(chance: Chance) {
  const isStreaming = chance.pick([true, false])
  /** The shortcuts begin with the dictation key, or have keys of their own. */
  const isChord = chance.pick([true, false])
  const modifiers = isChord ? ['rightAlt'] : ['control', 'super']
  const chord: Key[] = isChord ? ['rightAlt'] : ['leftCtrl', 'leftSuper']
  // A draw above these numbers fails, so a lower number means more failures. The acts change this
  // object in place, and work already on its way feels it.
  const luck = { service: 1, insertion: chance.pick([1, 0.7]) }

  /** Of every dictation that was spoken, what was to become of it. */
  const spoken = new Set<string>()
  // The feature last seen while each dictation listened, undefined for a plain one. Its keys also
  // serve as the list of all dictations seen.
  const wishes = new Map<string, Feature | undefined>()
  const cancelled = new Set<string>()
  /** Those that were on their way when their person signed out. */
  const cutOff = new Set<string>()
  /** Those of which the bar has said that they didn't land. */
  const told = new Set<string>()
  /** Those that were to land once more, after whatever was said since. */
  const retried = new Set<string>()
  /** Whose sound went into which dictation's live stream. */
  const heard: Array<{ by: string; of: string }> = []

  // The raw text is the id itself, which lets `check` find the History entry of each dictation.
  // Luck is drawn after the wait, so a change of luck meanwhile counts.
  const answer = async (id: string, translateTo?: string) => {
    await after(chance.pick([100, 1000, 6000]))
    if (chance.next() > luck.service) throw new ServiceFailed('offline', 'offline')
    return { formatted: textOf(id, translateTo), raw: id, translatedTo: translateTo }
  }
  const openStream: DictationStreamFactory = (options) => {
    const stream = new FakeStream()
    // Taken when the stream opens. Later frames are noted under this id even when another
    // dictation is on screen by then, which is how sound in the wrong stream gets caught.
    const id = idOf(rig.controller.current)!
    stream.pushFrame = (sound) => void heard.push({ by: id, of: basename(String(sound), '.wav') })
    stream.answer = async () => answer(id, (await stream.meta)?.translateTo)
    return stream.factory(options)
  }
  const rig = createRig(({ settings }) => ({
    settings: () => ({ ...settings(), hotkey: 'rightAlt' }),
    altGrTypes: () => !isChord,
    stream: () => (isStreaming ? openStream : null),
    service: () => ({ dictate: ({ requestId, translateTo }) => answer(requestId, translateTo) }),
    edit: () => ({ edit: ({ requestId }) => answer(requestId) }),
  }))
  const { controller, clock, helper, log } = rig
  const after = (ms: number) => new Promise<void>((resolve) => void clock.after(ms, resolve))

  let recording: { path: string; since: number } | null = null
  const endRecording = (reason: string) => {
    const { path, since } = recording ?? refuse('notRecording')()
    recording = null
    const ms = clock.elapsed() - since
    writeWav(path, ms)
    // From 300 ms on a recording counts as speech and must be accounted for: one of 500 ms is
    // added, one of 90 ms is not.
    if (ms >= 300) spoken.add(basename(path, '.wav'))
    return { path, seconds: ms / 1000, speechMs: ms, reason }
  }
  const { insert } = helper.answers
  /** The helper inserts one text after the other. */
  let inserted: Promise<unknown> = Promise.resolve()
  Object.assign(helper.answers, {
    startRecording: async ({ path }: { path: string }) => {
      if (recording) refuse('alreadyRecording')()
      // Set before the wait below, so a second start within those 100 ms is refused.
      recording = { path, since: clock.elapsed() }
      writeWav(path, 0)
      await after(100)
      return { streamEncoding: 'pcm16' }
    },
    stopRecording: async ({ tailMs = 0 }) => {
      // The recording ends now and only the answer waits for the tail. A new recording may begin
      // meanwhile, so the frame below uses the path kept in `ended`.
      const ended = endRecording('stopped')
      if (tailMs === 0) return ended
      await after(tailMs)
      // The sound of the tail, which doesn't say whose it is.
      helper.emit('audioFrame', { data: Buffer.from(ended.path).toString('base64') })
      return ended
    },
    cancelRecording: async () => {
      if (recording) rmSync(recording.path)
      recording = null
    },
    selection: () => ({ text: 'Bad.', editable: true }),
    insert: (fields: { route?: string }) => {
      // A copy skips the queue and the bad luck, so the clipboard remains as the way out when
      // inserting fails.
      if (fields.route === 'copy') return insert!(fields)
      const outcome = inserted.then(async () => {
        await after(chance.pick([10, 1500]))
        // Fails before anything is typed: a refused insertion leaves no text in the field.
        if (chance.next() > luck.insertion) refuse('error')()
        return insert!(fields)
      })
      // The queue goes on after a failure, while the caller still gets the rejected `outcome`.
      inserted = outcome.catch(() => {})
      return outcome
    },
  })

  const look = () => {
    const state = controller.current
    if (state.kind === 'listening') wishes.set(state.id, state.feature)
    if (state.kind === 'cancelled') cancelled.add(state.id)
    // Undo sends a cancelled dictation after all, so its text is expected again.
    if (state.kind === 'sending') cancelled.delete(state.id)
    const isCopied = state.kind === 'done' && state.copied
    // Looked at only the first time, because a later copy may replace what is on the clipboard.
    if (isCopied && !told.has(state.id))
      expect(helper.clipboard, 'on the clipboard').toContain(`<${state.id} `)
    if (isCopied || state.kind === 'failed') told.add(state.id)
  }
  /** Lets everything happen that takes no time but the disk's. */
  const settle = async () => {
    do await turn()
    while (process.getActiveResourcesInfo().some((name) => /^(FS|Close)Req/.test(name)))
    look()
  }
  // Goes in small steps, so that timers set by work within the span also fire in it: 120 ms pass
  // as 50, 50 and 20.
  const pass = async (ms: number, step = 50) => {
    for (let left = ms; left > 0; left -= step) {
      clock.pass(Math.min(left, step))
      await settle()
    }
  }

  let keys = NOTHING_PRESSED
  let stopHold = () => {}
  const apply = (input: KeyInput) => {
    const shortcuts = SHORTCUTS.map(([name, keyCode]) => ({ name, keyCode, modifiers }))
    const { state, out } = nextKeys(keys, input, { hotkey: HOTKEYS.rightAlt!, shortcuts })
    // `keys` is still the state before this input, so the timer starts only with the input that
    // begins a press. After 300 ms it reports the hold, unless the press has ended by then.
    if (!state.press) stopHold()
    else if (!keys.press) stopHold = clock.after(300, () => apply({ type: 'holding' }))
    keys = state
    for (const said of out) {
      if ('gesture' in said) helper.emit('gesture', { kind: said.gesture })
      else if ('shortcut' in said) helper.emit('shortcut', { name: said.shortcut, down: said.down })
      else helper.emit('escape')
      look()
    }
  }
  // Presses the keys in order, runs `meanwhile` while they are all down, and lets them go in
  // reverse.
  const press = async (ms: number, pressed: Key[], meanwhile = () => {}) => {
    for (const key of pressed) apply({ type: 'key', key, down: true, at: clock.elapsed() })
    await pass(ms)
    meanwhile()
    for (const key of pressed.toReversed()) apply({ type: 'key', key, down: false, at: clock.elapsed() })
    await settle()
  }

  /** Whoever holds the keys and speaks is heard, whatever is still on its way. */
  const speak = (pressed: Key[]) => {
    // A chord pressed while something listens may end that instead of beginning anew, so nothing
    // is expected of it.
    const isEnd = controller.current.kind === 'listening' && pressed.length > 1
    return press(chance.pick([500, 2500]), pressed, () => {
      if (!isEnd) expect(controller.current.kind, 'while the keys are held').toBe('listening')
    })
  }
  let tapsToSend = 0
  /** Whoever taps while nothing listens may speak then, or has sent the text before. */
  const tap = async () => {
    const isNew = controller.current.kind !== 'listening'
    const tapped = press(chance.pick([20, 90, 250]), ['rightAlt'])
    // `press` has run up to its first wait, so this sees the state with the key down and not yet
    // released.
    const isSent = 'autoSubmit' in controller.current && controller.current.autoSubmit
    await tapped
    if (isSent) tapsToSend++
    else if (isNew) expect(controller.current, 'after a tap').toMatchObject({ mode: 'handsFree' })
  }
  /** Keys that mean something else neither end what goes on hands-free nor take Undo away. */
  const pressOther = async (key: Key, held: Key[]) => {
    const before = controller.current
    // Keys that are no press of the dictation key don't stop the time in which Undo shows.
    const ms = held.includes('rightAlt') ? chance.pick([0, 100, 400]) : 0
    await press(ms, held, () => {
      const { current } = controller
      // Noted by hand, since `look` learns only of those that show as cancelled.
      if (current.kind === 'listening' && current.mode !== 'handsFree') cancelled.add(current.id)
      for (const down of [true, false]) apply({ type: 'key', key, down, at: clock.elapsed() })
    })
    // A dictation key held for 300 ms or more starts something new, which replaces Undo. After 0
    // or 100 ms the cancelled state must still be there, after 400 ms it need not.
    if ((before.kind === 'cancelled' && ms < 300) || before.kind === 'listening') {
      expect(controller.current, 'after other keys').toMatchObject({ kind: before.kind, id: before.id })
    }
  }

  const offered = () => rig.views.at(-1)?.toast?.action?.does as BarAction | undefined
  const useBar = (action: BarAction) => {
    const { current } = controller
    // Noted before `act`, which moves the state on. A retried text may land behind later ones, so
    // the check of the order leaves it out.
    if (action === 'retry' && current.kind === 'failed') retried.add(current.id)
    controller.act(action)
    look()
  }

  const acts = {
    speak: () => speak(['rightAlt']),
    'speak an edit': () => speak([...chord, E]),
    'speak a translation': () => speak([...chord, T]),
    tap,
    'tap twice': () =>
      tap()
        .then(() => pass(chance.pick([20, 100, 200])))
        .then(tap),
    'tap edit': () => press(100, [...chord, E]),
    'tap translate': () => press(100, [...chord, T]),
    'type a letter': () => pressOther(Q, ['rightAlt']),
    'have something read aloud': () => pressOther(L, chord),
    escape: () => press(50, [ESCAPE]),
    'use the bar': () => useBar(offered() ?? chance.pick<BarAction>(['dictate', 'finish', 'cancel'])),
    'go to another field': () => {
      helper.front = { ...helper.front, element: chance.between(1, 3) }
    },
    'have other luck': () => {
      Object.assign(luck, { service: chance.pick([1, 0.5]), insertion: chance.pick([1, 0.5]) })
    },
    'lose the microphone': () => {
      if (recording) helper.emit('recordingStopped', endRecording('deviceLost'))
    },
    'lose the helper': () => {
      // The recording ends without a `recordingStopped` event, yet what was said in it still
      // counts as spoken.
      if (recording) endRecording('exit')
      for (const event of ['exit', 'ready'] as const) helper.emit(event)
      return settle()
    },
    'sign out and in': () => {
      const isKept = (id: string) => rig.history.some(({ raw }) => raw === id)
      // What History doesn't have yet may be dropped with the session. All are marked as told, as
      // nobody is there to read the bar.
      for (const id of wishes.keys()) {
        if (!isKept(id)) cutOff.add(id)
        told.add(id)
      }
      controller.endSession()
      void controller.resumePending()
    },
    'be signed out by the service, and be back': () => {
      // Unlike signing out oneself, this puts nothing into `cutOff`: History must still get every
      // text once they are back.
      for (const id of wishes.keys()) told.add(id)
      controller.endSession(true)
      void controller.resumePending()
    },
    wait: () => pass(chance.pick([200, 1000, 4000])),
    'wait for long': () => pass(11_000, 500),
  }

  return {
    rig,
    async live() {
      for (let step = 0; step < 20; step++) {
        const act = chance.pick(Object.keys(acts) as (keyof typeof acts)[])
        log.push(`They ${act}.`)
        await acts[act]()
        await pass(chance.pick([20, 50, 100, 200, 400]))
        while (offered() === 'retry' && chance.pick([true, false])) {
          log.push('They try again.')
          useBar('retry')
          await pass(chance.pick([200, 2000]))
        }
      }
    },
    /** Everything works again, and what is left gets done. */
    async end() {
      Object.assign(luck, { service: 1, insertion: 1 })
      // Ends a hands-free dictation that may still be listening. The four rounds below then take
      // up what is pending and give it time to land.
      controller.act('finish')
      for (let minute = 0; minute < 4; minute++) {
        void controller.resumePending()
        await pass(60_000, 1000)
      }
    },
    check() {
      const { history, recordingsDir } = rig
      for (const id of spoken) {
        const wish = wishes.get(id)
        const text = textOf(id, wish === 'translate' ? 'es' : undefined)
        // Edits are not kept in History, nor is what was cancelled and not undone.
        const isKept = wish !== 'edit' && !cancelled.has(id)
        const kept = history.filter(({ raw }) => raw === id).map(({ formatted }) => formatted)
        // Work cut off by signing out may be missing, but if it was kept, it has to be right.
        if (cutOff.has(id) && kept.length === 0) continue
        expect(kept, `${id} in History`).toEqual(isKept ? [text] : [])
        // Splitting at a text that occurs once gives two parts, so one less than the parts is the
        // count.
        const landed = helper.field.split(text).length - 1
        expect(landed, `${id} in the field`).toBeLessThanOrEqual(1)
        if (landed === 0 && !cancelled.has(id)) expect([...told], 'told').toContain(id)
      }
      // A Set keeps the order of adding, so this list is in the order of speaking. The space after
      // the id keeps d1 from matching d10.
      const landed = [...spoken].filter((id) => helper.field.includes(`<${id} `) && !retried.has(id))
      const inOrder = landed.toSorted(
        (a, b) => helper.field.indexOf(`<${a} `) - helper.field.indexOf(`<${b} `),
      )
      expect(inOrder, 'in the order in which they were spoken').toEqual(landed)
      for (const { by, of } of heard) expect(of, `heard by ${by}`).toBe(by)
      expect([controller.current.kind, recording]).toEqual(['idle', null])
      const returns = [
        ...helper.asked('pressReturn'),
        ...helper.asked('insert').filter(({ submit }) => submit),
      ]
      // Return may be pressed at most once for each tap that asked for it; fewer are fine, as an
      // insertion can fail.
      expect(returns.length, 'Return').toBeLessThanOrEqual(tapsToSend)
      const files = history.map(({ audioPath }) => basename(audioPath!))
      // The folder holds exactly the recordings that History points to: none missing and none left
      // over.
      expect(readdirSync(recordingsDir).sort()).toEqual(files.sort())
    },
  }
}

/**
 * An undefined language falls back to the default too, so plain dictations and edits read "in
 * English".
 */
const textOf = (id: string, language = 'English') => `<${id} in ${language}>`

it('whatever people press and whatever fails, no word is lost', () =>
  randomRuns(300, async (chance) => {
    const day = createDay(chance)
    try {
      await day.live()
      await day.end()
      day.check()
    } catch (error) {
      // Puts the log of the day before the error, so that a failed run shows which acts led to it.
      throw new Error([...day.rig.log, error].join('\n'), { cause: error })
    } finally {
      day.rig.dispose()
    }
  }))
