// Shows the application at work where nobody can look: it opens on a virtual display, hears a sentence through a
// virtual microphone, and types it into another program's window.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { until, VirtualDesktop } from '../companions/helper/testing'
import { ROOT, type RunningApp, startApp } from './control'
import { SpeakingService } from './service'

const SENTENCE = 'Thank you for your help with the presentation yesterday.'
const RIGHT_ALT = '108'
const RETURN = '36'
const pictures = join(ROOT, 'out/pictures')

const say = (line: string) => console.log(`» ${line}`)

/** The whole screen as PNG. */
const picture = (desktop: VirtualDesktop, name: string) => {
  // Grabs a single frame of the virtual display; `-y` below replaces the picture of an earlier
  // run.
  const screen = ['-f', 'x11grab', '-i', desktop.env.DISPLAY!, '-frames:v', '1']
  return desktop.run('ffmpeg', '-v', 'error', '-y', ...screen, join(pictures, name))
}

/**
 * The service answers with the code itself, so no mail has to be read. Both calls run inside the
 * app window, which must be open by then.
 */
async function signIn(app: RunningApp): Promise<void> {
  const email = 'ada@example.com'
  const { devCode } = await app.eval<{ devCode: string }>('app', `ravvel.account.emailStart('${email}')`)
  await app.eval('app', `ravvel.account.emailVerify('${email}', '${devCode}')`)
}

/**
 * Answers the text that the other program really received, and the time from releasing the key
 * until the dictation stands in the History. The History must be empty at the start, since its
 * first entry counts as the result.
 */
async function dictateInto(desktop: VirtualDesktop, app: RunningApp, title: string) {
  const box = desktop.spawn('zenity', ['--entry', `--title=${title}`, '--width=760'])
  let held = ''
  box.stdout?.on('data', (chunk) => {
    held += chunk
  })
  // The text is typed into whatever window is in front, so the key waits for this one.
  await desktop.windowInFront(title)

  say('Holding the dictation key and speaking')
  await desktop.run('xdotool', 'keydown', RIGHT_ALT)
  // Words spoken before the microphone listens would be missing from the dictation.
  await until('the microphone', async () => {
    const { bar } = await app.state()
    if (bar.phase !== 'listening') throw new Error(`the bar is ${bar.phase}`)
  })
  // Not awaited yet, so that the picture is taken 1.5 seconds in, while the key is held; the key
  // goes up only after the speech has ended.
  const spoken = desktop.speak(SENTENCE)
  await pause(1500)
  await picture(desktop, 'listening.png')
  await spoken
  await desktop.run('xdotool', 'keyup', RIGHT_ALT)

  const released = performance.now()
  await until('the text', async () => {
    if ((await app.history()).length === 0) throw new Error(JSON.stringify((await app.state()).bar))
  })
  const ms = Math.round(performance.now() - released)
  await picture(desktop, 'typed.png')
  // Return closes the entry, and only then does zenity print its text, which fills `held`. The
  // picture has to be taken before.
  await desktop.run('xdotool', 'key', RETURN)
  await until('the window to hand over its text', () => {
    if (!held) throw new Error('nothing yet')
  })
  return { text: held.trim(), ms }
}

/** What is running, the newest last. */
const running: Array<() => Promise<unknown>> = []
let isEnding = false

/**
 * Each thing is put on the list as soon as it has started, so `end` can stop it even if a later
 * step fails.
 */
async function show(): Promise<void> {
  mkdirSync(pictures, { recursive: true })
  const desktop = await VirtualDesktop.start()
  running.push(() => desktop.close())
  const service = await SpeakingService.start()
  running.push(() => service.close())
  const app = await startApp({ desktop, fake: false, settings: { serviceUrl: service.address } })
  running.push(() => app.quit())

  await app.openApp('home')
  await signIn(app)
  // Until this line is logged, the application might not hear the dictation key.
  await app.logged(/hotkey tap active/)
  const { text, ms } = await dictateInto(desktop, app, 'Letter')
  await app.openApp('history')
  await app.waitFor('app', `!!document.querySelector('[data-testid="history-row"]')`)
  await app.capture('app', join(pictures, 'history.png'))
  say(`Pictures of the windows: ${pictures}`)
  console.log(`Typed "${text}" into the window "Letter" in ${ms} ms`)
}

/**
 * A signal and the end of `show` can both lead here; the second call returns at once.
 */
async function end(code: number, reason?: string): Promise<void> {
  if (isEnding) return
  isEnding = true
  if (reason) console.error(reason)
  // Stops the application first, then the service, then the display they were started on. A stop
  // that fails doesn't keep the others from running.
  for (const stop of running.splice(0).reverse()) await stop().catch(() => {})
  process.exit(code)
}

// `once` gives a repeated signal its default effect, so a second Ctrl+C ends the process when
// stopping hangs.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, () => void end(1))
show().then(
  () => end(0),
  (error: Error) => end(1, error.message),
)
