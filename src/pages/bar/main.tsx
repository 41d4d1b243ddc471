import '../kit/base.css'
import { ravvel } from '../kit/bridge'
import { watchPageErrors } from '../kit/errors'
import { hitRects } from '../kit/hit-rects'
import { startPage } from '../kit/start'
import { Bar } from './bar'
import { BarReadPlayer } from './read-player'

watchPageErrors('bar')
const player = new BarReadPlayer({
  report: ravvel.bar.readReport,
  warm: ravvel.listen.warm,
  lastError: ravvel.listen.lastError,
})
ravvel.bar.onRead((command) => player.take(command))

await startPage(Bar)
// The tips, too, which take no clicks: what lies outside isn't drawn either.
hitRects('.pill, .pill-tip, .bar-toast[data-shown]')
