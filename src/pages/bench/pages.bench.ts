import type { CDPSession, Page } from 'playwright-core'
import { atMost, type Figure, median, percentile } from '../../../tests/bench/figure'
import { openGalleryBrowser } from '../gallery/browser'

/** Built pages in a real Chromium: what a long list, a scroll step and the bar cost. */
export async function run(): Promise<Figure[]> {
  const gallery = await openGalleryBrowser()
  try {
    const list = await gallery.open('only=long list')
    const first = await firstRows(list)
    const scrolling = await scrollSteps(list)
    const note = await openedNote(await gallery.open('only=long note'))
    const words = await dictionary(await gallery.open('show=app&page=home&words=5000'))
    const meeting = await followedMeeting(
      await gallery.open('show=app&page=notes&notes=recording&note=n-live&lines=4000'),
    )
    const marks = await wordMarks(await gallery.open('show=app&page=listen&fakeAudio=1&listen=long'))
    const bar = await gallery.open('show=bar', { width: 440, height: 168 })
    const levels = await levelFrames(bar, 'bar')
    const steps = await setupSteps(await gallery.open('show=app&view=setup&platform=linux&step=8'))
    const microphone = await gallery.open('show=app&page=settings')
    await startMicrophoneTest(microphone)
    const testLevels = await levelFrames(microphone, 'microphone')
    const resting = await restingWork(bar)
    return [
      atMost('first rows of a list of 100,000', first.work, 'ms', 50),
      { name: 'the same by the clock, which counts other programs, too', value: first.clock, unit: 'ms' },
      atMost('scroll step: script, style and layout (95th percentile)', percentile(scrolling, 95), 'ms', 8),
      {
        name: 'scroll step: script, style and layout (median)',
        value: median(scrolling),
        unit: 'ms',
      },
      atMost('a note of 50,000 characters stands there', note.shown, 'ms', 100),
      atMost('and can be typed into', note.ready, 'ms', 200),
      atMost(
        'a key typed into it: script, style and layout (95th percentile)',
        percentile(note.keys, 95),
        'ms',
        8,
      ),
      { name: 'a key typed into it (median)', value: median(note.keys), unit: 'ms' },
      atMost('a dictionary of 5,000 words stands there', words.shown, 'ms', 100),
      atMost('a key in its search: script, style and layout (95th percentile)', words.key, 'ms', 8),
      atMost('a transcript of 4,000 lines stands there', meeting.shown, 'ms', 100),
      atMost('the next step of the first run, from the press (slowest step)', steps, 'ms', 50),
      atMost('each state of a recording, ten times a second', meeting.state, 'ms', 2),
      atMost('the mark moves on in a text of 20,000 words (median)', median(marks), 'ms', 2),
      atMost('frames from a level to its drawing (95th percentile)', percentile(levels, 95), 'frames', 1),
      atMost('the same in the microphone test', percentile(testLevels, 95), 'frames', 1),
      atMost('timers and frames of the resting bar in 2 s', resting, 'calls', 0),
    ]
  } finally {
    await gallery.close()
  }
}

/** From the press of the button until the frame with the first rows is done, on the least disturbed of fresh pages. */
async function firstRows(page: Page): Promise<{ work: number; clock: number }> {
  const session = await threadTime(page)
  const rounds: Array<{ work: number; clock: number }> = []
  for (let round = 0; round < 7; round++) {
    await page.reload()
    await page.waitForSelector('[data-test="draw-list"]')
    await page.waitForTimeout(300)
    const before = await workOf(session, ['TaskDuration'])
    const clock = await page.evaluate(
      () =>
        new Promise<number>((resolve) => {
          const start = performance.now()
          document.querySelector<HTMLElement>('[data-test="draw-list"]')!.click()
          const look = () => {
            if (!document.querySelector('[data-testid="history-row"]')) return requestAnimationFrame(look)
            const drawn = new MessageChannel()
            drawn.port1.onmessage = () => resolve(performance.now() - start)
            drawn.port2.postMessage(null)
          }
          requestAnimationFrame(look)
        }),
    )
    rounds.push({ work: (await workOf(session, ['TaskDuration'])) - before, clock })
  }
  const least = (part: 'work' | 'clock') => Math.min(...rounds.map((it) => it[part]))
  return { work: least('work'), clock: least('clock') }
}

/** What a long note costs until it can be read, until the caret can stand in it, and with each key. */
async function openedNote(page: Page): Promise<{ shown: number; ready: number; keys: number[] }> {
  const session = await threadTime(page)
  const rounds: Array<{ shown: number; ready: number }> = []
  for (let round = 0; round < 12; round++) {
    if (round) await page.click('[data-test="open-note"]')
    await page.waitForTimeout(200)
    const times = await page.evaluate(async () => {
      const painted = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
      const start = performance.now()
      // Asked for before the press, so that it is told before the editor is built.
      const first = painted().then(() => performance.now() - start)
      document.querySelector<HTMLElement>('[data-test="open-note"]')!.click()
      const shown = await first
      while (!document.querySelector('.ProseMirror')) await painted()
      await painted()
      return { shown, ready: performance.now() - start }
    })
    rounds.push(times)
  }
  await page.locator('.ProseMirror p').nth(9).click()
  const keys: number[] = []
  for (let key = 0; key < 120; key++) {
    const before = await workOf(session)
    await page.keyboard.press(key % 6 ? 'a' : 'Space')
    await drawn(page)
    keys.push((await workOf(session)) - before)
  }
  const least = (part: 'shown' | 'ready') => Math.min(...rounds.map((it) => it[part]))
  return { shown: least('shown'), ready: least('ready'), keys: keys.slice(20) }
}

/** What the dictionary costs from the press in the sidebar until its words are drawn, and with each key searched for. */
async function dictionary(page: Page): Promise<{ shown: number; key: number }> {
  const session = await threadTime(page)
  const row = '[data-test="word-row"]'
  const rounds: number[] = []
  for (let round = 0; round < 7; round++) {
    await page.click('[data-test="nav-home"]')
    await page.waitForSelector(row, { state: 'detached' })
    await page.waitForTimeout(200)
    const before = await workOf(session, ['TaskDuration'])
    await page.click('[data-test="nav-dictionary"]')
    await page.waitForSelector(row)
    await drawn(page)
    rounds.push((await workOf(session, ['TaskDuration'])) - before)
  }
  await page.click('[data-test="lib-search-open"]')
  const keys: number[] = []
  for (const key of 'word 4321'.repeat(8)) {
    const before = await workOf(session)
    await page.keyboard.press(key)
    await drawn(page)
    keys.push((await workOf(session)) - before)
    if (key === '1') await page.fill('[data-test="lib-search"]', '')
  }
  return { shown: Math.min(...rounds), key: percentile(keys, 95) }
}

/** What it costs until another step of the first run stands there: of each step its best time, of those the worst. */
async function setupSteps(page: Page): Promise<number> {
  const session = await threadTime(page)
  await page.waitForSelector('[data-step="8"]')
  const best = new Map<number, number>()
  for (let round = 0; round < 5; round++) {
    for (const step of [0, 3, 4, 6, 7, 8]) {
      await page.waitForTimeout(100)
      const before = await workOf(session, ['TaskDuration'])
      await page.evaluate((dot) => {
        document.querySelector<HTMLElement>(`[data-test="dot-${dot}"]`)!.click()
        return new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
      }, step)
      const spent = (await workOf(session, ['TaskDuration'])) - before
      best.set(step, Math.min(spent, best.get(step) ?? spent))
    }
  }
  return Math.max(...best.values())
}

const drawn = (page: Page) =>
  page.evaluate(() => new Promise((done) => requestAnimationFrame(() => setTimeout(done))))

/** What a long meeting costs when its transcript opens, and then while nothing happens but its clock and levels. */
async function followedMeeting(page: Page): Promise<{ shown: number; state: number }> {
  const session = await threadTime(page)
  const toggle = () => page.click('[data-test="toggle-transcript"]')
  const rounds: number[] = []
  for (let round = 0; round < 7; round++) {
    if (round) await toggle()
    await page.waitForTimeout(200)
    const before = await workOf(session, ['TaskDuration'])
    await toggle()
    await page.waitForSelector('.turn')
    await drawn(page)
    rounds.push((await workOf(session, ['TaskDuration'])) - before)
  }
  await page.waitForTimeout(500)
  const states = () => page.evaluate(() => window.performance.now() / 100)
  const [began, before] = [await states(), await workOf(session)]
  await page.waitForTimeout(4000)
  const spent = (await workOf(session)) - before
  return { shown: Math.min(...rounds), state: spent / ((await states()) - began) }
}

/** What each word costs that is heard in a long text. */
async function wordMarks(page: Page): Promise<number[]> {
  const session = await threadTime(page)
  await page.click('[data-test="listen-row-l-0"]')
  await page.click('[data-test="listen-play"]')
  const measure = async (seconds: number) => {
    const steps: number[] = []
    for (let step = 0; step < 100; step++) {
      const before = await workOf(session)
      await page.evaluate((it) => window.__ravvelClock!(it), seconds)
      await drawn(page)
      steps.push((await workOf(session)) - before)
    }
    return steps
  }
  const asking = median(await measure(0))
  return (await measure(0.4)).map((step) => Math.max(0, step - asking))
}

/** Time of the page's thread itself: what else the machine does at that moment doesn't count. */
async function threadTime(page: Page): Promise<CDPSession> {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  return session
}

async function scrollSteps(page: Page): Promise<number[]> {
  const session = await threadTime(page)
  const measure = async (pixels: number, rounds: number) => {
    const steps: number[] = []
    let before = await workOf(session)
    for (let step = 0; step < rounds; step++) {
      await page.evaluate(
        (distance) =>
          new Promise<void>((resolve) => {
            document.querySelector('.gallery-list')!.scrollBy(0, distance)
            requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(resolve)))
          }),
        pixels,
      )
      const after = await workOf(session)
      steps.push(after - before)
      before = after
    }
    return steps
  }
  // Asking for a step costs something, too, even for one that goes nowhere.
  const asking = median(await measure(0, 40))
  return (await measure(120, 150)).map((step) => Math.max(0, step - asking))
}

const DRAWING = ['ScriptDuration', 'RecalcStyleDuration', 'LayoutDuration']

async function workOf(session: CDPSession, parts = DRAWING): Promise<number> {
  const { metrics } = await session.send('Performance.getMetrics')
  const seconds = parts.map((name) => metrics.find((it) => it.name === name)?.value ?? 0)
  return seconds.reduce((sum, it) => sum + it, 0) * 1000
}

async function startMicrophoneTest(page: Page): Promise<void> {
  await page.evaluate(() => {
    window.fake.answers.micTestStart = () => null
  })
  await page.click('[data-test="set-microphone"]')
  await page.click('[data-test="mic-test-action"]')
}

/** How many frames pass until a level that arrived between two frames can be seen. */
const levelFrames = (page: Page, where: 'bar' | 'microphone') =>
  page.evaluate(async (place) => {
    const frame = () => new Promise(requestAnimationFrame)
    const probeId = String(window.fake.calls.find(({ key }) => key === 'micTestStart')?.args[0])
    const { shown, tell } = {
      bar: {
        shown: () => document.querySelector<HTMLElement>('.wave i')?.style.height,
        tell(round: number) {
          const levels = Array.from({ length: 9 }, (_, wave) => 0.1 + ((round + wave) % 17) / 20)
          window.fake.push('barView', { ...window.readyView, phase: 'listening', secs: 1, levels })
        },
      },
      microphone: {
        shown: () => document.querySelector('[role="meter"]')?.ariaValueNow,
        tell(round: number) {
          const state = { phase: 'testing', level: 0.1 + (round % 17) / 20, quiet: false } as const
          window.fake.push('micTestState', { probeId, state })
        },
      },
    }[place]
    const counts: number[] = []
    for (let round = 0; round < 60; round++) {
      const before = shown()
      await new Promise((resolve) => setTimeout(resolve, 5))
      tell(round)
      let frames = 0
      do {
        await frame()
        frames++
      } while (shown() === before && frames < 20)
      if (round) counts.push(frames)
    }
    return counts
  }, where)

const restingWork = (page: Page) =>
  page.evaluate(async () => {
    window.fake.push('barView', window.readyView)
    await new Promise((resolve) => setTimeout(resolve, 1000))
    let calls = 0
    const { setTimeout: later, requestAnimationFrame: onFrame } = window
    const counted =
      <Args extends unknown[], Answer>(call: (...args: Args) => Answer) =>
      (...args: Args) => {
        calls++
        return call(...args)
      }
    window.setTimeout = counted(later) as typeof later
    window.requestAnimationFrame = counted(onFrame)
    await new Promise((resolve) => later(resolve, 2000))
    return calls
  })
