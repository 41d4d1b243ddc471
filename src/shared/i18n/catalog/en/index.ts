/*
 * Gathers the English texts as a list of groups, not merged, so that each stays separate. A new
 * group has to be imported and listed here by hand to be part of it.
 */
import appmenu from './appmenu'
import bar from './bar'
import common from './common'
import home from './home'
import importing from './import'
import library from './library'
import listen from './listen'
import listenask from './listenask'
import main from './main'
import notes from './notes'
import recent from './recent'
import settings from './settings'
import setup from './setup'
import shell from './shell'
import workspace from './workspace'

export default [
  appmenu,
  bar,
  common,
  home,
  importing,
  library,
  listen,
  listenask,
  main,
  notes,
  recent,
  settings,
  setup,
  shell,
  workspace,
] as const
