/*
 * Fills a temporary data folder with a long history and measures what Home needs to read it, first
 * in this process and then in a started application. Both measurements use the same folder, one
 * after the other: the store is closed before the application opens it. The folder goes at the end
 * even when a measurement throws. Each figure is a median with an upper limit.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import * as core from '../../companions/core'
import { accountView } from '../../src/main/account/view'
import { Home } from '../../src/main/home/home'
import { SettingsFile } from '../../src/main/settings'
import { StoreHub } from '../../src/main/store/hub'
import { ROOT, startApp } from '../control'
import { atMost, type Figure, median } from './figure'

const DICTATIONS = 100_000
const WORDS = 2000
const TEXTS = 1000
const MEETINGS = 300
const DAY_MS = 86_400_000

/** Home for somebody who has talked for three years. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-bench-'))
  try {
    fill(folder)
    return [...(await computing(folder)), await picture(folder)]
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

function fill(folder: string): void {
  const handle = core.Store.open(join(folder, 'ravvel.db'))
  const scope = handle.localScope()
  const now = Date.now()
  const said = 'We should look at the plan again before the week is over. '
  for (let n = 0; n < DICTATIONS; n++) {
    // Spreads the dictations evenly over the last 1000 days, newest first: n = 0 is now and n =
    // 50,000 is 500 days ago, which makes 100 a day.
    const createdAt = now - (n / DICTATIONS) * 1000 * DAY_MS
    const appName = `App ${n % 40}`
    handle.addDictation(scope, { rawText: said, formattedText: said, durationMs: 5000, appName, createdAt })
  }
  for (let n = 0; n < WORDS; n++) handle.addWord(scope, `Word ${n}`, 'private')
  // 58 characters 300 times over, so 17,400 for each article, and for the body and the transcript
  // of each meeting.
  const long = said.repeat(300)
  for (let n = 0; n < TEXTS; n++) {
    const { id } = handle.addListenItem(scope, `Article ${n}`, long, null)
    handle.setListenPosition(id, 100 + n, false)
  }
  for (let n = 0; n < MEETINGS; n++) {
    handle.addNote(scope, { kind: 'meeting', title: `Meeting ${n}`, bodyText: long, transcript: long })
  }
  handle.close()
}

async function computing(dataDir: string): Promise<Figure[]> {
  const store = new StoreHub({ dataDir, mod: core, workspace: () => null })
  const nobody = accountView({
    status: 'none',
    person: null,
    me: null,
    activeWorkspaceId: null,
    ownWorkspaceId: null,
    offline: false,
    notice: null,
    deleted: false,
    providers: { google: 'unavailable', apple: 'unavailable' },
    syncFailing: false,
    syncFairUseNotice: null,
  })
  const home = new Home({
    store,
    settings: new SettingsFile(join(dataDir, 'settings.json')),
    // A request to the service fails at once, so no network time gets into the figures.
    account: () => nobody,
    service: { json: async () => Promise.reject(new Error('Nobody is signed in')) },
    hotkey: () => 'right Alt',
    notes: async () => [],
    begun: async () => [],
    pokeSync() {},
  })
  const figures = [
    atMost('home:get', await time(() => home.view()), 'ms of the main process', 20),
    atMost('insights:get', await time(() => home.insights()), 'ms of the main process', 20),
  ]
  store.close()
  return figures
}

/**
 * Awaits each run before the next, so that they don't overlap. Of 20 sorted runs the median is the
 * one at index 10, so a slow first run hardly moves it.
 */
async function time(work: () => Promise<unknown>): Promise<number> {
  const runs: number[] = []
  for (let run = 0; run < 20; run++) {
    const start = performance.now()
    await work()
    runs.push(performance.now() - start)
  }
  return median(runs)
}

/** From the press to the picture on the clipboard, in the built application. */
async function picture(dataDir: string): Promise<Figure> {
  const app = await startApp({
    dataDir,
    settings: {},
    env: { RAVVEL_CORE_NODE: join(ROOT, 'out/core/index.cjs') },
  })
  try {
    await app.openApp('home', { open: 'share' })
    await app.waitFor('app', `!!document.querySelector('[data-test="share-copy"]')`)
    // The clock runs inside the page, so the way there and back from the test isn't counted. The
    // observer is in place before the click, or a quick change of the button could be missed.
    const runs: number[] = []
    for (let run = 0; run < 5; run++) {
      runs.push(
        await app.eval<number>(
          'app',
          `new Promise((resolve) => {
            const start = performance.now()
            const button = document.querySelector('[data-test="share-copy"]')
            const done = () => button.dataset.done && resolve(performance.now() - start)
            new MutationObserver(done).observe(button, { attributes: true })
            button.click()
          })`,
        ),
      )
      await app.eval('app', `document.querySelector('[data-test="share-next"]').click()`)
    }
    return atMost('a picture on the clipboard', median(runs), 'ms after the press', 250)
  } finally {
    await app.quit()
  }
}
