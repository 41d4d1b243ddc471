/*
 * Starts the nub page: error watching and theme following come first, then the page, then the
 * hitRects selectors.
 */
import '../kit/base.css'
import { watchPageErrors } from '../kit/errors'
import { followTheme } from '../kit/follow'
import { hitRects } from '../kit/hit-rects'
import { startPage } from '../kit/start'
import { NubPage } from './nub'

watchPageErrors('nub')
followTheme()
await startPage(NubPage)
hitRects('.nub-pill, .nub-bridge, .nub-popover')
