/*
 * Plays random sequences of acts, such as playing an item, reading a selection and dictating,
 * against a `ReadAloud` and an `ItemVoice` that a dictation rig ties together. Each act is told
 * what was heard before it and answers what must be heard after it; the test compares that with
 * what the two voices say of themselves. Changes of the reader reach the item through `follow`,
 * and the rig's views reach both through `pauseReading`.
 */
import { setImmediate as settled } from 'node:timers/promises'
import { afterEach, expect, it } from 'vitest'
import { randomRuns } from '../../../scripts/random-runs'
import { pauseReading } from '../dictation/reading-pause'
import { createRig, type Rig } from '../dictation/testing/rig'
import { ReadAloud } from './aloud'
import { ItemVoice } from './item-voice'

const CHUNKS = [{ id: 'a', chars: 60, seconds: 4 }]

let rig: Rig
afterEach(() => rig.dispose())

/** The Listen screen with an open item, the reader of selections, and a person with a keyboard. */
function open() {
  const reader: ReadAloud = new ReadAloud({
    helper: { call: (async () => ({ text: 'Some words.' })) as never },
    along: null,
    speak: async () => ({ chunks: CHUNKS, voice: 'ada' }),
    voice: () => 'ada',
    speed: () => 1,
    // No player reports back, so a reading that has begun counts as heard until it is paused or
    // stopped.
    send() {},
    onChange: () => item.follow(),
    sentence: String,
    keepLongText: async () => () => {},
    log() {},
  })
  const item: ItemVoice = new ItemVoice({
    reader: () => reader,
    playback: () => ({ id: 'i', title: 'Rivers', status: plays ? 'playing' : 'paused' }),
    // It obeys a turn later, so that `follow` isn't entered again while it still runs.
    control: (what) => void setImmediate(() => play(what === 'resume')),
  })
  let plays = false
  function play(on: boolean): void {
    plays = on
    item.follow()
  }
  const follow = [reader, item].map(pauseReading)
  rig = createRig(() => ({
    onView: (...view) => {
      for (const each of follow) each(...view)
    },
    onShortcut: () => reader.toggle(),
  }))
  const gesture = (kind: string) => rig.helper.emit('gesture', { kind } as never)
  const heard = async () => {
    // `ItemVoice.resume` waits one turn and `control` another, so a resumed item sounds after two;
    // four leave room for what follows from that.
    for (let turn = 0; turn < 4; turn++) await settled()
    // Both at once give "item and reader", so an overlap fails the comparison.
    return [plays && 'item', reader.active && !reader.paused && 'reader'].filter(Boolean).join(' and ')
  }
  return { play, gesture, heard, reader }
}

it('one voice is heard at a time and none by the microphone, whatever is played, read aloud and dictated', async () => {
  await randomRuns(40, async (chance) => {
    const { play, gesture, heard, reader } = open()
    const done: string[] = []
    const acts: Record<string, (before: string) => Promise<string>> = {
      async play() {
        play(true)
        return 'item'
      },
      async pause(before) {
        play(false)
        return before === 'item' ? '' : before
      },
      async readSelection(before) {
        gesture('pressStart')
        expect(await heard()).toBe('')
        rig.helper.emit('shortcut', { name: 'listen', down: true })
        // From the item to the reader: `ItemVoice.resume` finds the reader heard by then and
        // leaves the item paused.
        return before === 'reader' ? '' : 'reader'
      },
      async typeWithTheKey(before) {
        gesture('pressStart')
        expect(await heard()).toBe('')
        gesture('cancel')
        return before
      },
      async dictate() {
        gesture('pressStart')
        gesture('holdStart')
        rig.helper.emit('level', { db: -30 } as never)
        expect(await heard()).toBe('')
        rig.helper.heardMs = 1000
        gesture('holdEnd')
        return ''
      },
      async translate() {
        gesture('pressStart')
        rig.helper.emit('shortcut', { name: 'translate', down: true })
        rig.helper.emit('level', { db: -30 })
        expect(await heard()).toBe('')
        rig.clock.pass(1000)
        rig.helper.heardMs = 1000
        rig.helper.emit('shortcut', { name: 'translate', down: false })
        return ''
      },
      async stopReading(before) {
        reader.stop()
        return before === 'reader' ? '' : before
      },
    }
    for (let step = 0; step < 20; step++) {
      const name = chance.pick(Object.keys(acts))
      done.push(name)
      const expected = await acts[name]!(await heard())
      expect(await heard(), done.join(' ')).toBe(expected)
    }
    // `afterEach` knows only the newest rig, so each run disposes its own. The last one is
    // disposed twice, and a run that fails midway is left to `afterEach`.
    rig.dispose()
  })
})
