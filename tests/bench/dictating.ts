import { setTimeout as pause } from 'node:timers/promises'
import { VirtualDesktop } from '../../companions/helper/testing'
import { type RunningApp, startApp } from '../control'
import type { SpeakingService } from '../service'

const RIGHT_ALT = '108'

interface Dictations {
  service: SpeakingService
  /** Keys held with the dictation key. */
  shortcut?: string[]
  /** The sound files of each dictation, one after the other. The first is no measure: so much is loaded for it. */
  said: string[][]
  prepare?(app: RunningApp): Promise<void>
}

/** From letting the keys go to the text in another program, in ms, with a real keyboard, microphone and voice. */
export async function timesToText({ service, shortcut = [], said, prepare }: Dictations): Promise<number[]> {
  const desktop = await VirtualDesktop.start()
  const app = await startApp({ desktop, fake: false, settings: { serviceUrl: service.address } })
  try {
    await app.logged(/hotkey tap active/)
    await app.openApp('home')
    const signIn = `ravvel.account.emailStart('ada@example.com')
      .then(({ devCode }) => ravvel.account.emailVerify('ada@example.com', devCode))`
    await app.eval('app', signIn)
    await prepare?.(app)
    desktop.spawn('zenity', ['--entry', '--title=Letter'])
    await desktop.windowInFront('Letter')
    const landed = () => app.log.filter((line) => line.includes('inserting → done')).length

    const waits: number[] = []
    const keys = [RIGHT_ALT, ...shortcut]
    for (const files of said) {
      const before = landed()
      await desktop.run('xdotool', ...keys.flatMap((key) => ['keydown', key]))
      while ((await app.state()).bar.phase !== 'listening') await pause(20)
      for (const file of files) await desktop.run('paplay', '--device=mouth', file)
      const released = performance.now()
      await desktop.run('xdotool', ...keys.toReversed().flatMap((key) => ['keyup', key]))
      while (landed() === before) await pause(1)
      waits.push(performance.now() - released)
      await pause(500)
    }
    return waits.slice(1)
  } finally {
    await app.quit()
    await desktop.close()
  }
}
