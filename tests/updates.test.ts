/*
 * Offers a made-up release from a local server and follows the application through finding,
 * fetching and installing it. The "AppImages" are small scripts that start the same build under
 * different version numbers, so a change of version shows that the file has been replaced. After
 * an update the process that the test started is gone and another copy runs in its place. That is
 * why the tests first wait for the exit, then reconnect, and finally end that copy through
 * `endNext`.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { until } from '../companions/helper/testing'
import { TestService } from '../companions/service/accounts/testing'
import type { LocalNote } from '../src/shared/records/notes'
import { isAlive, type RunningApp, startApp } from './control'

let folder: string
let feed: Server
let feedUrl: string

/** A script that starts the built application as another version: what a feed offers as the new "AppImage". */
const imageOf = (version: string): string =>
  `#!/bin/sh\n[ "$APPIMAGE_EXIT_AFTER_INSTALL" ] && exit\nRAVVEL_HOST_VERSION=${version} exec "${process.execPath}" ` +
  `"${join(__dirname, '../out/host/launch.cjs')}" "${join(__dirname, '..')}" "$@"\n`

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'ravvel-updates-'))
  // These very bytes are served, hashed and measured. If one of the three differed, the download
  // wouldn't match what the release promises.
  const image = Buffer.from(imageOf('9.9.9'))
  const sha512 = createHash('sha512').update(image).digest('base64')
  const release = {
    version: '9.9.9',
    files: [{ url: 'Ravvel.AppImage', sha512, size: image.length }],
    path: 'Ravvel.AppImage',
    sha512,
    releaseNotes: '- Starts faster\n- Fix the tests (#12)',
  }
  feed = createServer((request, response) => {
    // JSON is valid YAML too, so the release can be sent as it is. Only the beginning of the
    // address is compared, as a query may follow it.
    if (request.url?.startsWith('/latest-linux.yml')) response.end(JSON.stringify(release))
    else if (request.url?.startsWith('/Ravvel.AppImage')) response.end(image)
    else response.writeHead(404).end()
  })
  feed.listen(0, '127.0.0.1')
  await once(feed, 'listening')
  feedUrl = `http://127.0.0.1:${(feed.address() as AddressInfo).port}`
})

afterEach(() => {
  feed.close()
  rmSync(folder, { recursive: true, force: true })
})

/** An installed AppImage of the first version, for which the feed has an update. */
function oldImage() {
  const APPIMAGE = join(folder, 'Ravvel.AppImage')
  writeFileSync(APPIMAGE, imageOf('0.1.0'), { mode: 0o755 })
  // A cache inside the folder of the test, so no download from an earlier test is found there.
  const XDG_CACHE_HOME = join(folder, 'cache')
  return { APPIMAGE, RAVVEL_UPDATE_FEED: feedUrl, RAVVEL_UPDATE_INSTALL: '1', XDG_CACHE_HOME }
}

/** Quits the copy that the application has started in its own place. */
async function endNext(app: RunningApp): Promise<void> {
  // The id has to be asked for before quitting, as nobody answers afterwards. It belongs to the
  // new copy, not to the process that the test once started.
  const next = await app.command<number>('pid')
  await app.command('quit')
  await until('the end', () => expect(isAlive(next)).toBe(false))
  app.forget()
}

it('an update is found, downloaded, waits for a quiet moment, and comes back to the same page', async () => {
  const env = oldImage()
  const app: RunningApp = await startApp({ env })
  await app.openApp('notes')
  // Reports the page to come back to, and an input in use, which has to hold the update back.
  await app.eval('app', `ravvel.update.report({ page: 'notes', sub: null, input: true })`)
  await app.logged(/update state: ready 9.9.9/)
  const waits = await app.command('updateQuiet', { tick: true })
  expect(waits).toEqual({ verdict: { quiet: false, why: 'in-use' }, restarted: false })
  // Being ready isn't being installed: the file on the disk is still the old one while the person
  // is busy.
  expect(readFileSync(env.APPIMAGE, 'utf8')).toContain('0.1.0')

  const simulate = { appIdleSec: 601, locked: true }
  // The same question with a simulated idle time and a locked screen. Now the answer is a restart,
  // though the page hasn't taken its report back.
  expect(await app.command('updateQuiet', { simulate, tick: true })).toMatchObject({ restarted: true })
  expect(await app.exited({ keep: true })).toBe(0)

  await app.reconnect()
  expect((await app.state()).app.version).toBe('9.9.9')
  // Of the two lines in the release notes only "Starts faster" is left; the one about the tests
  // isn't shown to people.
  expect(await app.command('whatsNew')).toEqual({ version: '9.9.9', notes: ['Starts faster'] })
  await until('the page', async () => {
    expect(await app.eval('app', 'location.search')).toContain('page=notes')
  })
  await endNext(app)
})

it('the last words of a note are kept when somebody quits twice while macOS takes an update, and when one is installed', async () => {
  const service = await TestService.start()
  const dataDir = join(folder, 'data')
  const options = { dataDir, env: oldImage(), fake: false }
  const ask = <T>(app: RunningApp, call: string, ...args: unknown[]) =>
    app.eval<T>('app', `ravvel.${call}(...${JSON.stringify(args)})`)
  /** Types at the end of the only note. */
  async function type(app: RunningApp, text: string): Promise<void> {
    // Clicks the first note in each try until the editor is there. The value after the comma is
    // what `waitFor` looks at.
    await app.waitFor(
      'app',
      `(document.querySelector('[data-test="note-row"]')?.click(), !!document.querySelector('.ProseMirror'))`,
    )
    await app.eval('app', `document.querySelector('.ProseMirror').focus()`)
    // Goes to the end of the whole text, so that the new words follow the old ones: "Milk" and ",
    // oats" give "Milk, oats".
    await app.key('End', ['control'])
    await app.type(text)
  }
  async function texts(app: RunningApp): Promise<string[]> {
    await app.openApp('notes')
    const { notes } = await app.command<{ notes: LocalNote[] }>('notes')
    return notes.map(({ typed }) => typed)
  }

  const first = await startApp({ ...options, settings: { serviceUrl: service.address } })
  await first.openApp('notes')
  const { devCode } = await ask<{ devCode: string }>(first, 'account.emailStart', 'ada@example.com')
  await ask(first, 'account.emailVerify', 'ada@example.com', devCode)
  await ask(first, 'notes.createQuickNote', { typed: 'Milk' })
  // The update has to be ready before the replacement below, or there would be nothing to install
  // yet.
  await first.logged(/update state: ready/)
  // Stands in for the installing: it replaces no file and quits only when `update-downloaded`
  // comes. The application therefore stays in the state "installing" with its window open, and
  // there is time to type.
  await first.inMain(`require('electron-updater').autoUpdater.quitAndInstall = () =>
    electron.autoUpdater.on('update-downloaded', () => electron.app.quit())`)
  await first.command('updateRestart')
  await first.logged(/update state: installing/)
  await type(first, ', oats')
  // Two quits in one go, right after the typing. The timer lets this call return before the
  // process ends.
  await first.inMain('setTimeout(() => { electron.app.quit(); electron.app.quit() })')
  expect(await first.exited()).toBe(0)

  // The first run has left the image as it was, so this start is the old version again and finds
  // the same update. This time it is really installed.
  const second = await startApp(options)
  expect(await texts(second)).toEqual(['Milk, oats'])
  await second.logged(/update state: ready/)
  await type(second, ', tea')
  await second.command('updateRestart')
  expect(await second.exited({ keep: true })).toBe(0)
  await second.reconnect()
  expect(await texts(second)).toEqual(['Milk, oats, tea'])
  await endNext(second)
  await service.close()
})
