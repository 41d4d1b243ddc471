import '../kit/base.css'
import { watchPageErrors } from '../kit/errors'
import { followTheme } from '../kit/follow'
import { startPage } from '../kit/start'

watchPageErrors('nub')
followTheme()
startPage(Nub)

/** Stays empty, and its window hidden, until there is a meeting to show. */
function Nub() {
  return null
}
