import { setTimeout as pause } from 'node:timers/promises'
import { VirtualDesktop } from '../../companions/helper/testing'
import { PEOPLE } from '../../companions/service/speech/bench/people'
import { startApp } from '../control'
import { SpeakingService } from '../service'
import { atMost, type Figure, median } from './figure'

const RIGHT_ALT = '108'
const DICTATIONS = 20
const MEDIAN_MS = 500

/** From letting the key go to the text in another program, with a real keyboard, microphone and voice. */
export async function run(): Promise<Figure[]> {
  const [desktop, service] = await Promise.all([VirtualDesktop.start(), SpeakingService.start('')])
  const app = await startApp({ desktop, fake: false, settings: { serviceUrl: service.address } })
  try {
    await app.logged(/hotkey tap active/)
    await app.openApp('home')
    const signIn = `ravvel.account.emailStart('ada@example.com')
      .then(({ devCode }) => ravvel.account.emailVerify('ada@example.com', devCode))`
    await app.eval('app', signIn)
    desktop.spawn('zenity', ['--entry', '--title=Letter'])
    await desktop.windowInFront('Letter')
    const landed = () => app.log.filter((line) => line.includes('inserting → done')).length

    const waits: number[] = []
    // Its first sentence is no measure: so much is loaded for it.
    for (let count = 0; count <= DICTATIONS; count++) {
      const before = landed()
      await desktop.run('xdotool', 'keydown', RIGHT_ALT)
      while ((await app.state()).bar.phase !== 'listening') await pause(20)
      await desktop.run('paplay', '--device=mouth', PEOPLE[count % PEOPLE.length]!.file)
      const released = performance.now()
      await desktop.run('xdotool', 'keyup', RIGHT_ALT)
      while (landed() === before) await pause(1)
      if (count > 0) waits.push(performance.now() - released)
      await pause(500)
    }
    return [
      atMost('from the key to the text in another window, median', median(waits), 'ms', MEDIAN_MS),
      { name: 'from the key to the text in another window, longest', value: Math.max(...waits), unit: 'ms' },
    ]
  } finally {
    await app.quit()
    await service.close()
    await desktop.close()
  }
}
