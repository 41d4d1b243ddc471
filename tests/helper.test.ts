/*
 * Disturbs dictations at the level of the helper process: a window closes, the microphone goes,
 * the helper hangs, the keyboard's layout changes. The first suite shares one desktop, service and
 * app, and its tests run in order. The second starts its own app with a script that just sleeps in
 * the helper's place, to show that windows, permissions and quitting don't depend on the helper's
 * answers.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, VirtualDesktop } from '../companions/helper/testing'
import type { Permissions } from '../src/shared/records/permissions'
import type { PublicSettings } from '../src/shared/records/settings'
import { isAlive, type RunningApp, startApp } from './control'
import { SpeakingService } from './service'

const RIGHT_ALT = '108'
const THANKS = 'Thank you for your help.'
/** Speech recognition is slow while the machine is busy with other tests. */
const PATIENCE = { timeout: 60_000 }

const missing = missingPrograms(['zenity', 'xclip', 'setxkbmap', 'ffmpeg'])
if (missing.length > 0) console.warn(`The helper at work is not tested: ${missing.join(', ')} not installed`)

describe.skipIf(missing.length > 0)('with a keyboard, a microphone and windows', () => {
  let desktop: VirtualDesktop
  let service: SpeakingService
  let app: RunningApp

  const ask = <T>(call: string, ...args: unknown[]) =>
    app.eval<T>('app', `ravvel.${call}(...${JSON.stringify(args)})`)

  // Hands back the process itself, so that a test can kill the window or read what it prints.
  async function openField(title: string) {
    const field = desktop.spawn('zenity', ['--entry', `--title=${title}`])
    await desktop.windowInFront(title)
    await expect.poll(() => app.helper('focus'), PATIENCE).toMatchObject({ textField: true })
    return field
  }

  /** Holds the key and speaks; the key stays down. */
  async function say(words: string): Promise<void> {
    // The helper forgets the press before, which would make this one a double tap on a fast machine.
    for (const on of [true, false]) await app.helper('setShortcutRecording', { on })
    await desktop.run('xdotool', 'keydown', RIGHT_ALT)
    // The words must wait for this, or their beginning would be missing from the recording.
    await expect.poll(async () => (await app.state()).bar.phase, PATIENCE).toBe('listening')
    await desktop.speak(words)
  }

  const letGo = () => desktop.run('xdotool', 'keyup', RIGHT_ALT)

  beforeAll(async () => {
    ;[desktop, service] = await Promise.all([VirtualDesktop.start(), SpeakingService.start()])
    app = await startApp({ desktop, fake: false, settings: { serviceUrl: service.address } })
    await app.logged(/hotkey tap active/)
    await app.openApp('home')
    const { devCode } = await ask<{ devCode: string }>('account.emailStart', 'ada@example.com')
    await ask('account.emailVerify', 'ada@example.com', devCode)
  })

  afterAll(async () => {
    await app?.quit()
    await service?.close()
    await desktop?.close()
  })

  it('keeps the words when the window is closed before they come', async () => {
    const field = await openField('Closed')
    await say(THANKS)
    // The window goes while the key is still down, so at release there is no field left to type
    // into and the clipboard has to take the words.
    field.kill()
    await letGo()
    // xclip fails while the clipboard holds no text. Turning that into '' lets the poll go on.
    const clipboard = () => desktop.run('xclip', '-o', '-selection', 'clipboard').catch(() => '')
    await expect.poll(clipboard, PATIENCE).toBe(THANKS)
  })

  it('writes what was said until the microphone was unplugged, and says when there is none', async () => {
    const field = await openField('Unplugged')
    // Reads the field through the helper and leaves the window open, since it is needed again
    // after the text has landed.
    const text = () => app.helper('selection', { maxChars: 99, fallbackToField: true })
    await say(THANKS)
    await desktop.unplugMicrophone()
    // The key is still down here: losing the microphone is what ends the dictation.
    await expect.poll(text, PATIENCE).toMatchObject({ text: THANKS })
    await expect.poll(async () => (await app.state()).bar.toast?.text).toMatch(/^Stopped at 0:0/)
    await letGo()
    // With no microphone left, even starting must fail, and the log has to give the reason.
    await desktop.run('xdotool', 'key', RIGHT_ALT)
    await app.logged(/startRecording failed: noDevice/)
    await desktop.plugInMicrophone()
    field.kill()
  })

  it('ends a helper that hangs: what was said is written, and the keys are free again', async () => {
    // A stopped process still exists but answers nothing, so the app gets no exit to react to, as
    // it would after a kill.
    const hang = () => process.kill(app.helperPid(), 'SIGSTOP')
    const field = await openField('Hanging')
    let written = ''
    field.stdout!.on('data', (part) => {
      written += part
    })
    await say(THANKS)
    // The log already has a 'hotkey tap active' line from the start. Emptying it makes the waits
    // below match new lines only.
    app.log.length = 0
    hang()
    await app.logged(/inserting → done/)
    await letGo()
    await app.logged(/hotkey tap active/)
    app.log.length = 0
    hang()
    // The display holds back all keys until the helper says whose this shortcut is.
    await desktop.run('xdotool', 'key', 'Alt_R+e', 'x', 'Return')
    // The E belongs to the app's shortcut and must not be typed, while the x and Return pressed
    // after it get through. Return makes the window print its text, which is how it arrives in
    // `written`.
    await expect.poll(() => written.trim(), PATIENCE).toBe(`${THANKS}x`)
    await app.logged(/hotkey tap active/)
  })

  it('leaves the letters to AltGr that another layout types with it, and tells the pages', async () => {
    // Both pages subscribe before the layout changes; later they would miss the message that is
    // checked below.
    await app.eval('app', 'ravvel.settings.onChanged((now) => { window.told = now.shortcuts }); true')
    await app.eval('bar', 'ravvel.bar.onView((view) => { window.told = view.listenKeys }); true')
    const keys = async () => (await ask<PublicSettings>('settings.get')).shortcuts.edit
    expect(await keys()).toEqual(['right Alt', 'E'])
    // The layout isn't put back, so a test added after this one would run with the German
    // keyboard.
    await desktop.run('setxkbmap', 'de')
    // On this layout, AltGr types something with every letter.
    await expect.poll(keys, PATIENCE).toEqual(['Ctrl', 'Super', 'Alt'])
    expect(await app.eval('app', 'told.edit')).toEqual(['Ctrl', 'Super', 'Alt'])
    const { shortcuts } = await ask<PublicSettings>('settings.get')
    expect(await app.eval('bar', 'told')).toEqual(shortcuts.listen)
  })
})

describe('with a helper that hangs', () => {
  it('opens its windows, hears what the person allows, and leaves nothing running when it quits', async () => {
    const folder = mkdtempSync(join(tmpdir(), 'ravvel-hanging-'))
    const RAVVEL_HELPER = join(folder, 'ravvel-helper')
    // `exec` replaces the shell with the sleep, so there is a single process to end and no child
    // that could be left over.
    writeFileSync(RAVVEL_HELPER, '#!/bin/sh\nexec sleep 600', { mode: 0o755 })
    const app = await startApp({ env: { RAVVEL_HELPER, RAVVEL_SIMULATE_PERMISSIONS: '1' } })
    await app.openApp('home')
    expect((await app.state()).app).toMatchObject({ helper: 'starting', hotkey: 'waiting' })
    await app.eval('app', 'ravvel.permissions.onChanged((now) => { window.told = now }); true')
    await app.eval<Permissions>('app', `ravvel.permissions.request('accessibility')`)
    // One permission is requested but both are awaited. The `?.` covers the time before the first
    // message; after that `told` exists.
    await app.waitFor('app', `window.told?.accessibility === 'granted' && told.inputMonitoring === 'granted'`)

    // Collected before quitting, because afterwards there is no app left to ask.
    const processes = app.processes()
    const started = performance.now()
    expect(await app.quit()).toBe(0)
    // The script sleeps for ten minutes, so finishing within six seconds shows that quitting
    // doesn't wait for the helper to end by itself.
    expect(performance.now() - started).toBeLessThan(6000)
    expect(processes.filter(isAlive)).toEqual([])
    rmSync(folder, { recursive: true })
  })
})
