/*
 * Checks the order in which one speaker says the sentences of several speeches. The made-up `say`
 * queues each text as the real one does and notes it when its turn comes, so `said` holds the
 * order of speaking, not that of asking.
 */
import { expect, it } from 'vitest'
import { type Script, Speaker } from './speaker'
import { speakingTurns } from './turns'
import { Voices } from './voices'

const voice = new Voices({ understand: async () => [] }).list[0]!
/**
 * With this the speaker calls the `say` it was given and starts no speaking process.
 */
const natural = { language: 'en', speaker: 0, guide: null }

it('speaks first what somebody waits for, then what they hear next, then what they have left, then downloads', async () => {
  const turns = speakingTurns()
  const said: string[] = []
  const speaker = new Speaker({
    say: (text, _goesOn, _manner, turnOf) =>
      turns.take(turnOf, async () => {
        said.push(text)
        return { mp3: new Uint8Array(6), ms: 1, words: [], heard: new Int16Array(), tookMs: 1 }
      }),
  })
  const script = (name: string, after?: string): Script => ({
    id: name,
    after,
    text: `${name} begins. ${name} ends.`,
  })
  // “One” opens run 2 and “Two” follows it at place 1. “Eight” is unknown, so “Nine” opens run 3,
  // which goes before run 2, and “Ten” follows there. Both downloads stay in run 0.
  const whole = [
    speaker.keep(script('Download'), { ...voice, natural }),
    speaker.keep(script('Another'), { ...voice, natural }),
    speaker.listen(script('One'), { ...voice, natural }),
    speaker.listen(script('Two', 'One'), { ...voice, natural }),
    speaker.listen(script('Nine', 'Eight'), { ...voice, natural }),
    speaker.listen(script('Ten', 'Nine'), { ...voice, natural }),
  ]
  await Promise.all(whole.map((speech) => speech.whole()))
  expect(said).toEqual(
    // The first was being said already.
    ['Download begins', 'Nine begins', 'Nine ends', 'Ten begins', 'Ten ends', 'One begins', 'One ends']
      .concat(['Two begins', 'Two ends', 'Download ends', 'Another begins', 'Another ends'])
      .map((text) => `${text}.`),
  )
})
