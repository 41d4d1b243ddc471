import '../kit/base.css'
import { bootAnalytics } from '../kit/analytics'
import { followAccent, followTheme } from '../kit/follow'
import { startPage } from '../kit/start'
import { warmUpDates } from '../kit/times'
import { AppRoot } from './root'

const setup = new URLSearchParams(window.location.search).get('view') === 'setup'

followTheme()
followAccent()
bootAnalytics()
await startPage(setup ? (await import('./setup/setup')).SetupFlow : AppRoot)
warmUpDates()
