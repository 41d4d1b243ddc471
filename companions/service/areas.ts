/*
 * Gathers the areas of the service into one ordered list. Each area is a function that is handed
 * the service and, as the calendar does, may add its tables and routes to it. The order carries
 * meaning, because an area may rely on the tables of those before it. Two groups are kept as lists
 * of their own and spread into the whole, so a new area belongs behind whatever it reads.
 */
import { browser } from './accounts/browser'
import { codes } from './accounts/codes'
import { dataSharing } from './accounts/data-sharing'
import { deletions } from './accounts/deletions'
import { devices } from './accounts/devices'
import { invitations } from './accounts/invitations'
import { joining } from './accounts/joining'
import { me } from './accounts/me'
import { members } from './accounts/members'
import { passwords } from './accounts/passwords'
import { people } from './accounts/people'
import { photos } from './accounts/photos'
import { providers } from './accounts/providers'
import { sessions } from './accounts/sessions'
import { signIn } from './accounts/sign-in'
import { web } from './accounts/web'
import { workspaces } from './accounts/workspaces'
import { calendar } from './calendar/calendar'
import { aiTools } from './connections/ai-tools'
import { mcp } from './connections/mcp'
import { posts } from './connections/posts'
import { tickets } from './connections/tickets'
import { workApps } from './connections/work-apps'
import { dataExport } from './data-export'
import { liveStream } from './dictation/live'
import { segmentSessions } from './dictation/segments'
import { uploads } from './dictation/uploads'
import { dictionary } from './dictionary'
import { health } from './health'
import { home } from './home'
import { languages } from './languages'
import { LISTEN } from './listen/areas'
import { ask } from './notes/ask'
import { chunks } from './notes/chunks'
import { closing } from './notes/closing'
import { enhance } from './notes/enhance'
import { guests } from './notes/guests'
import { meetings } from './notes/meetings'
import { pages } from './notes/pages'
import { prints } from './notes/prints'
import { share } from './notes/share'
import { speakers } from './notes/speakers'
import { word } from './notes/word'
import { reports } from './reports'
import type { Area } from './service'
import { styles } from './styles'
import { changes } from './sync/changes'
import { live } from './sync/live'
import { pull } from './sync/pull'
import { push } from './sync/push'
import { rows } from './sync/rows'

/**
 * These come right after health and before the notes, whose calendar keeps its rows by person and
 * looks up a person's email. Moving the group further down would put such readers ahead of what
 * they read.
 */
const ACCOUNTS = [
  people,
  aiTools,
  sessions,
  codes,
  passwords,
  providers,
  signIn,
  devices,
  me,
  photos,
  workspaces,
  members,
  invitations,
  joining,
  deletions,
  dataSharing,
  web,
  browser,
]

/**
 * The group follows the accounts and the dictation areas, and stands before push. Within it,
 * tickets comes before calendar, which makes, checks and uses up the tickets of its links through
 * that module.
 */
const NOTES = [
  meetings,
  prints,
  chunks,
  enhance,
  ask,
  speakers,
  closing,
  share,
  guests,
  pages,
  word,
  tickets,
  workApps,
  posts,
  mcp,
  calendar,
]

/** Everything that the service answers, an area a file. An area may read the tables of those above it. */
export const AREAS: Area[] = [
  health,
  ...ACCOUNTS,
  rows,
  pull,
  changes,
  live,
  home,
  dictionary,
  styles,
  languages,
  uploads,
  segmentSessions,
  liveStream,
  reports,
  ...NOTES,
  // A note may be known from its recording alone.
  push,
  ...LISTEN,
  // It tells of everything above.
  dataExport,
]
