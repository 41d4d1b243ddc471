/*
 * Records made-up meetings and checks that voices are told apart, labelled and forgotten again.
 * Sentences spoken by `flite` are joined into one sound file for each side of the call; a
 * recording then runs until its transcript is complete and its note done. One `MeetingRun` serves
 * both tests, and `hear` has to write both sides before `recorded` starts, or the sound of the
 * test before would be heard again.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { SAMPLE_RATE } from '@ravvel/contract/speech'
import { Database } from '@ravvel/database/sqlite'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { readSpeech, writeWav } from '../companions/helper/audio/wav'
import type { LocalNote } from '../src/shared/records/notes'
import { MeetingRun, missing, PATIENCE } from './meeting-run'

/** Each voice of `flite` speaks twice, for more than ten seconds in all. */
const SAID: Record<string, string[]> = {
  rms: [
    'Good morning from Madrid, where the new office was a lot cheaper than we thought before the summer.',
    'The people in Madrid are still waiting for an answer, since the manager went on holiday on Monday.',
  ],
  slt: [
    'Hello from Norway, where the second printer has to be checked again because the plans have changed.',
    'Here in Norway the museum needs another week, and that is good news for all of us, as far as I know.',
  ],
  kal16: [
    'I am calling from London, where a small company has asked us twice for the plans of the first floor.',
    'Nobody in London knows when the delivery of the chairs will arrive, but the price stays the same.',
  ],
}

describe.skipIf(missing.length > 0)('with a model that knows voices', () => {
  let run: MeetingRun
  beforeAll(async () => {
    // The service learns to tell voices apart before the first recording; the labels in both tests
    // rest on that.
    run = await MeetingRun.begin()
    run.service.learnVoices()
  })
  afterAll(() => run?.end())

  /** What is heard on one side of the next recording: these people in turn. */
  function hear(file: 'mine.wav' | 'theirs.wav', voices: string[]): void {
    // One file for the words of every turn: it is read into memory before the next voice
    // overwrites it.
    const words = join(run.desktop.folder, 'words.wav')
    // First everybody says their first sentence, then everybody their second. With `rms` and `slt`
    // that makes four turns: rms, slt, rms, slt. Without voices the list is empty, and so is the
    // sound of that side.
    const turns = [0, 1].flatMap((at) =>
      voices.map((voice) => {
        execFileSync('flite', ['-voice', voice, '-t', SAID[voice]![at]!, words])
        // A second of silence, all samples zero, follows each turn and keeps it apart from the
        // next.
        return [...readSpeech(words), ...new Int16Array(SAMPLE_RATE)]
      }),
    )
    writeWav(join(run.desktop.folder, file), Int16Array.from(turns.flat()))
  }

  async function recorded(lines: number): Promise<LocalNote> {
    const id = await run.start('Plans')
    // Waits for exactly this many lines, one for each turn, before it stops the recording. If two
    // turns ran together, the number would never be reached and the poll would time out.
    await expect.poll(async () => (await run.note(id))?.transcript.length, PATIENCE).toBe(lines)
    await run.ask('notes.stop')
    await expect.poll(async () => (await run.note(id))?.status, PATIENCE).toBe('done')
    return (await run.note(id))!
  }
  const labels = ({ transcript }: LocalNote) => transcript.map(({ label }) => label)

  it('three people in a call are three speakers, who are known only as long as their note', async () => {
    hear('mine.wav', [])
    hear('theirs.wav', ['rms', 'slt', 'kal16'])
    const call = await recorded(6)
    const three = ['Speaker 2', 'Speaker 3', 'Speaker 4']
    // The second round carries the same labels as the first, so a voice is known again and not
    // counted anew.
    expect(labels(call)).toEqual([...three, ...three])

    // Opens the database of the service for each look and closes it again, so a poll sees what has
    // been written in the meantime.
    const prints = () => {
      const service = new Database(run.service.dataFile)
      const rows = service.all('SELECT * FROM voice_print')
      service.close()
      return rows
    }
    // One print for each of the six turns, not one for each person. Removing the note has to take
    // all of them away.
    expect(prints()).toHaveLength(6)
    await run.ask('notes.remove', call.id)
    await expect.poll(prints, PATIENCE).toEqual([])
  })

  it('in one room, the person says which voice is theirs, and can take it back', async () => {
    hear('mine.wav', ['slt', 'rms'])
    hear('theirs.wav', [])
    const { id } = await recorded(4)
    const { app } = run
    const names = () =>
      app.eval<string[]>(
        'app',
        `[...document.querySelectorAll('button.speaker-name span')].map((it) => it.textContent)`,
      )
    // Clicks as soon as the element exists. The expression is false until then, so `waitFor` tries
    // again, and true right after the click, so there is only one. The selector stands between
    // single quotes and must not contain any.
    const press = (selector: string) =>
      app.waitFor('app', `(it => (it?.click(), Boolean(it)))(document.querySelector('${selector}'))`)
    await app.openApp('notes', { id })
    await press('[data-test="post-transcript-toggle"]')
    await expect.poll(names).toEqual(['Speaker 2', 'Speaker 3', 'Speaker 2', 'Speaker 3'])
    await press('button.speaker-name')
    await app.waitFor('app', `document.activeElement.dataset.test === 'speaker-input'`)
    await app.type('Ada')
    await press('[data-test="speaker-save"]')
    // Naming one turn changes both turns of that voice. The other speaker keeps the number 3 and
    // doesn't move up.
    await expect.poll(names).toEqual(['You', 'Speaker 3', 'You', 'Speaker 3'])
    await press('button.speaker-name')
    await press('[data-test="speaker-clear"]')
    await expect.poll(names).toEqual(['Speaker 2', 'Speaker 3', 'Speaker 2', 'Speaker 3'])
  })
})
