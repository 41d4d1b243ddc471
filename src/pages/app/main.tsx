import '../kit/base.css'
import './app.css'
import { followAccent, followTheme } from '../kit/follow'
import { startPage } from '../kit/start'
import { AppRoot } from './root'

followTheme()
followAccent()
startPage(AppRoot)
