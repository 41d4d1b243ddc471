import '../kit/base.css'
import { watchPageErrors } from '../kit/errors'
import { hitRects } from '../kit/hit-rects'
import { startPage } from '../kit/start'
import { Bar } from './bar'

watchPageErrors('bar')
startPage(Bar)
hitRects('.pill, .bar-toast[data-shown]')
