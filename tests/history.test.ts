/*
 * Follows one dictation through the interface, from the bar's states to its row in the history,
 * where it is searched for, played and deleted. The app runs with a prepared answer, so the text
 * is known beforehand, while the keys and the sound come from the virtual desktop. Each step needs
 * the one before it: the single item must exist to be found, and be open to be played.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, VirtualDesktop } from '../companions/helper/testing'
import { type RunningApp, startApp } from './control'

describe.skipIf(missingPrograms().length > 0)('what people see of a dictation', () => {
  let desktop: VirtualDesktop
  let app: RunningApp
  const bar = (state: string) =>
    app.waitFor('bar', `!!document.querySelector('.pill[data-state="${state}"]')`)
  const click = (test: string) => app.eval('app', `document.querySelector('[data-test="${test}"]').click()`)

  beforeAll(async () => {
    desktop = await VirtualDesktop.start()
    // The answer is held back for 600 ms so that the bar stays in its 'think' state long enough to
    // be seen.
    app = await startApp({ desktop, env: { RAVVEL_FAKE_DELAY_MS: '600' } })
    await app.logged(/hotkey tap active/)
  })
  afterAll(async () => {
    await app?.quit()
    await desktop?.close()
  })

  it('the bar follows it, History finds it by a word, plays it and deletes it', async () => {
    await app.command('fakeAnswer', { formatted: 'See you at the old harbour.' })
    // The text is four characters long, so a start of 4 puts the cursor at its end.
    await app.command('target', { app: { name: 'Mail' }, text: 'Hi! ', start: 4 })
    await desktop.run('xdotool', 'keydown', '108')
    await bar('listen')
    await desktop.speak('see you at the old harbour')
    await desktop.run('xdotool', 'keyup', '108')
    await bar('think')
    await app.dictated()
    await bar('idle')

    await app.openApp('history')
    // The search waits for the row, so that there is something to find when the word is typed.
    await app.waitFor('app', `!!document.querySelector('[data-testid="history-row"] [role="button"]')`)
    await app.key('f', ['control'])
    await app.type('harbour')
    expect(await app.waitFor('app', `document.querySelector('mark')?.textContent`)).toBe('harbour')

    await app.key('Enter')
    await app.waitFor('app', `document.querySelectorAll('.waveform span[style*="26px"]').length`)
    // Wraps `play` to get hold of the media element, which is then paused and looped through
    // `sound`. It must be in place before the first click, and the braces keep the constant out of
    // the page's globals.
    await app.eval(
      'app',
      `{
        const { play } = HTMLMediaElement.prototype
        HTMLMediaElement.prototype.play = function () {
          globalThis.sound = this
          return play.call(this)
        }
      }`,
    )
    await click('dictation-play')
    await app.waitFor('app', `document.querySelectorAll('.waveform span[data-on]').length > 5`)
    // So do the keyboard's media keys.
    await app.eval('app', 'sound.pause()')
    const rests = `document.querySelector('[data-test="dictation-play"]').title === 'Play'`
    await app.waitFor('app', rests)
    // Shows that the pause brought the button back to 'Play', and not the recording reaching its
    // end.
    expect(await app.eval('app', 'sound.ended')).toBe(false)

    // The microphone doesn't hear it.
    await app.eval('app', 'sound.loop = true')
    await click('dictation-play')
    await app.waitFor('app', `!(${rests})`)
    // The sound loops by now, so it can't stop by running out: the button's return to 'Play' is
    // owed to this key.
    await desktop.run('xdotool', 'keydown', '108')
    await app.waitFor('app', rests)
    // Escape is pressed while the key is still held, which cancels the new dictation. The history
    // is then empty once the one item is deleted.
    await desktop.run('xdotool', 'key', 'Escape')
    await desktop.run('xdotool', 'keyup', '108')
    await bar('idle')
    await click('dictation-delete')
    await app.waitFor('app', `!!document.querySelector('[data-test="history-none"]')`)
    expect(await app.history()).toEqual([])
  })
})
