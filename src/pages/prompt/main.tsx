import '../kit/base.css'
import { watchPageErrors } from '../kit/errors'
import { followTheme } from '../kit/follow'
import { startPage } from '../kit/start'

watchPageErrors('prompt')
followTheme()
startPage(Prompt)

/** Stays empty, and its window hidden, until there is a meeting to show. */
function Prompt() {
  return null
}
