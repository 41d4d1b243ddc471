/*
 * Takes a quick note through its life in the real app: typed, continued by voice, then reopened
 * after a restart. A sentence synthesized by flite serves as the speech. Both starts share one
 * data folder, which is how the note, the sign-in and the settings can outlast the first process.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, VirtualDesktop } from '../companions/helper/testing'
import { type RunningApp, startApp } from './control'
import { SpeakingService } from './service'

const missing = missingPrograms(['flite', 'ffmpeg', 'pocketsphinx_continuous'])
if (missing.length > 0) console.warn(`Quick notes are not tested: ${missing.join(', ')} not installed`)

const PATIENCE = { timeout: 30_000, interval: 200 }
const SAID = 'I will be ten minutes late.'

describe.skipIf(missing.length > 0)('a quick note', { timeout: 120_000 }, () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'ravvel-quick-notes-'))
  let desktop: VirtualDesktop
  let service: SpeakingService
  let app: RunningApp

  const ask = <T>(call: string, ...args: unknown[]) =>
    app.eval<T>('app', `ravvel.${call}(...${JSON.stringify(args)})`)
  const element = (test: string) => `document.querySelector('[data-test="${test}"]')`
  const click = async (test: string) => {
    // A missing button gives null and keeps the wait going; clicking at once would throw, or do
    // nothing on a disabled button.
    await app.waitFor('app', `${element(test)} && !${element(test)}.disabled`, PATIENCE.timeout)
    await app.eval('app', `${element(test)}.click()`)
  }
  const editor = `document.querySelector('.ProseMirror')`
  // Answers an empty text while there is no editor, so that polling goes on instead of throwing.
  const shown = () => app.eval<string>('app', `${editor}?.innerText ?? ''`)

  async function open(): Promise<void> {
    // The service's address is passed on the first start alone. After the restart `app` is already
    // set, and the app has to find the address in its data folder.
    const settings = app ? undefined : { serviceUrl: service.address }
    app = await startApp({ desktop, dataDir, fake: false, settings })
    await app.openApp('notes')
    await app.logged(/helper .* ready/)
  }
  async function signIn(email: string): Promise<void> {
    const { devCode } = await ask<{ devCode: string }>('account.emailStart', email)
    expect(await ask('account.emailVerify', email, devCode)).toMatchObject({ ok: true })
  }

  beforeAll(async () => {
    ;[desktop, service] = await Promise.all([VirtualDesktop.start(), SpeakingService.start()])
    await desktop.run('flite', '-voice', 'slt', '-t', SAID, join(desktop.folder, 'said.wav'))
    await open()
    await signIn('ada@example.com')
  }, 60_000)

  afterAll(async () => {
    await app?.quit()
    await service?.close()
    await desktop?.close()
    rmSync(dataDir, { recursive: true, force: true })
  })

  it('is typed, spoken into, and still there after a restart', async () => {
    await click('notes-empty-quick')
    await app.waitFor('app', `${editor} === document.activeElement`, PATIENCE.timeout)
    await app.type('Call Ben')
    // The recording is handed over before the click that starts listening, so that it is in place
    // when the app begins to hear.
    await app.command('sourceFile', { path: join(desktop.folder, 'said.wav'), pace: 4 })
    await click('quick-speak')
    await app.waitFor('app', `${element('quick-speak')}.ariaPressed === 'true'`, PATIENCE.timeout)
    await expect.poll(async () => (await app.state()).bar.phase, PATIENCE).toBe('listening')
    // Gives the sentence time to be heard before the second click ends the dictation; stopping as
    // soon as the phase changes could cut it off.
    await new Promise((resolve) => setTimeout(resolve, 2000))
    await click('quick-speak')
    // The typed and the spoken part may be separated by a space or a line break, which `\s+`
    // allows for.
    await expect.poll(shown, PATIENCE).toMatch(/^Call Ben\s+I will be ten minutes late\.$/)

    // Whoever quits right after a word finds it there, too.
    await app.eval('app', `${editor}.focus()`)
    // Control and End put the caret behind the last word, so the addition is appended wherever
    // focusing had left it.
    await app.key('End', ['control'])
    await app.type(' Sorry!')
    await app.quit()
    await open()
    await click('note-row')
    await expect.poll(shown, PATIENCE).toMatch(/^Call Ben\s+I will be ten minutes late\. Sorry!$/)
  })
})
