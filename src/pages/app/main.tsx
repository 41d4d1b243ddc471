/*
 * Starts the page with the setup flow when the address says `view=setup`, whose code is loaded
 * only then, and with AppRoot otherwise; dates wait until startPage is done.
 */
import '../kit/base.css'
import { bootAnalytics } from '../kit/analytics'
import { followAccent, followTheme } from '../kit/follow'
import { saveFieldsAtEnd } from '../kit/saved-field'
import { startPage } from '../kit/start'
import { warmUpDates } from '../kit/times'
import { AppRoot } from './root'

const setup = new URLSearchParams(window.location.search).get('view') === 'setup'

followTheme()
followAccent()
saveFieldsAtEnd()
bootAnalytics()
await startPage(setup ? (await import('./setup/setup')).SetupFlow : AppRoot)
warmUpDates()
