/*
 * Starts the prompt page: error watching and theme first, then the page, then hitRects for the
 * card.
 */
import '../kit/base.css'
import { watchPageErrors } from '../kit/errors'
import { followTheme } from '../kit/follow'
import { hitRects } from '../kit/hit-rects'
import { startPage } from '../kit/start'
import { Prompt } from './prompt'

watchPageErrors('prompt')
followTheme()
await startPage(Prompt)
hitRects('.prompt-card')
