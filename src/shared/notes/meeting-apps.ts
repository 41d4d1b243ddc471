/*
 * Holds the known meeting programs of each platform and decides when a note may begin by itself.
 * `meetingApps` picks the list for one platform, while `meetingAppName` searches the lists of all
 * three and then a table of further names. `shouldAutoStart` stands apart from these lists: it
 * judges a detected meeting by its source, event and presence, and keeps no state of its own.
 */
import { t } from '../i18n'
import type { DetectedMeeting } from '../records/meeting'

/** A program in which people meet. The id is what the helper reports: bundle id, executable or window class. */
export interface MeetingApp {
  /**
   * Compared exactly, including upper and lower case, so it has to be written just as it is
   * reported.
   */
  bundleId: string
  name: string
  category: 'conferencing' | 'browser'
}

/**
 * Entries come out in the order in which they are written, so the order in these tables is the
 * order of the list.
 */
const apps = (category: MeetingApp['category'], names: Record<string, string>): MeetingApp[] =>
  Object.entries(names).map(([bundleId, name]) => ({ bundleId, name, category }))

const MAC_MEETING_APP_OPTIONS: readonly MeetingApp[] = [
  ...apps('conferencing', {
    'us.zoom.xos': 'Zoom',
    'com.microsoft.teams2': 'Microsoft Teams',
    'com.tinyspeck.slackmacgap': 'Slack',
    'com.apple.FaceTime': 'FaceTime',
    'net.whatsapp.WhatsApp': 'WhatsApp',
    'com.hnc.Discord': 'Discord',
    'com.cisco.webexmeetingsapp': 'Webex',
    'com.gather.GatherV2': 'Gather',
    'com.loom.desktop': 'Loom',
    'app.tuple.app': 'Tuple',
    'ru.keepcoder.Telegram': 'Telegram',
    'org.whispersystems.signal-desktop': 'Signal',
    'com.ringcentral.glip': 'RingCentral',
    'com.dialpad.Dialpad': 'Dialpad',
    'com.larksuite.larkApp': 'Lark',
    'com.tencent.tencentmeeting': 'VooV Meeting',
  }),
  ...apps('browser', {
    'com.google.Chrome': 'Google Chrome',
    'com.apple.Safari': 'Safari',
    'company.thebrowser.Browser': 'Arc',
    'company.thebrowser.dia': 'Dia',
    'com.brave.Browser': 'Brave',
    'com.microsoft.edgemac': 'Microsoft Edge',
    'org.mozilla.firefox': 'Firefox',
    'com.operasoftware.Opera': 'Opera',
    'com.vivaldi.Vivaldi': 'Vivaldi',
    'com.kagi.kagimacOS': 'Orion',
    'app.zen-browser.zen': 'Zen Browser',
    'ai.perplexity.comet': 'Comet',
    'com.openai.atlas': 'Atlas',
  }),
]

/**
 * The name is a getter so that it is looked up at each read and follows the current language. A
 * plain property would keep the language that was set when this module loaded, and so would a
 * spread copy of the object.
 */
const translated = (bundleId: string, key: 'notes.app.zoomScreenSharing' | 'notes.app.teamsClassic') => ({
  bundleId,
  category: 'conferencing' as const,
  get name() {
    return t(key)
  },
})

/**
 * Split into several groups so that the translated entries keep their place beside the related
 * programs.
 */
const WINDOWS_MEETING_APP_OPTIONS: readonly MeetingApp[] = [
  ...apps('conferencing', { 'zoom.exe': 'Zoom', 'zoomworkplace.exe': 'Zoom Workplace' }),
  translated('cpthost.exe', 'notes.app.zoomScreenSharing'),
  ...apps('conferencing', { 'ms-teams.exe': 'Microsoft Teams' }),
  translated('teams.exe', 'notes.app.teamsClassic'),
  ...apps('conferencing', { 'slack.exe': 'Slack', 'discord.exe': 'Discord', 'ciscocollabhost.exe': 'Webex' }),
  ...apps('browser', {
    'chrome.exe': 'Google Chrome',
    'msedge.exe': 'Microsoft Edge',
    'brave.exe': 'Brave',
    'firefox.exe': 'Firefox',
    'arc.exe': 'Arc',
    'vivaldi.exe': 'Vivaldi',
    'opera.exe': 'Opera',
  }),
]

const LINUX_MEETING_APP_OPTIONS: readonly MeetingApp[] = [
  ...apps('conferencing', {
    zoom: 'Zoom',
    'teams-for-linux': 'Microsoft Teams',
    slack: 'Slack',
    discord: 'Discord',
    webex: 'Webex',
  }),
  ...apps('browser', {
    'google-chrome': 'Google Chrome',
    chromium: 'Chromium',
    'microsoft-edge': 'Microsoft Edge',
    'brave-browser': 'Brave',
    firefox: 'Firefox',
    'vivaldi-stable': 'Vivaldi',
    opera: 'Opera',
  }),
]

/**
 * Any platform other than win32 and linux gets the Mac list.
 */
export function meetingApps(platform: string): readonly MeetingApp[] {
  if (platform === 'win32') return WINDOWS_MEETING_APP_OPTIONS
  return platform === 'linux' ? LINUX_MEETING_APP_OPTIONS : MAC_MEETING_APP_OPTIONS
}

/** Offered to nobody, but calls in them are noticed, too. */
const MORE_NAMES: Record<string, string> = {
  'com.microsoft.teams': 'Microsoft Teams',
  'com.google.Chrome.beta': 'Google Chrome Beta',
  'com.google.Chrome.canary': 'Google Chrome Canary',
  'com.google.Chrome.dev': 'Google Chrome Dev',
  'com.google.Chrome.app.kjgfgldnnfoeklkmfkjfagphfepbbdan': 'Google Meet',
  'com.apple.SafariTechnologyPreview': 'Safari Technology Preview',
  'org.mozilla.firefoxdeveloperedition': 'Firefox Developer Edition',
  'org.mozilla.nightly': 'Firefox Nightly',
  'Cisco-Systems.Spark': 'Webex',
  'com.electron.dialpad': 'Dialpad',
}

/** The settings of a person may name applications of all their computers. */
export function meetingAppName(bundleId: string): string {
  const all = [MAC_MEETING_APP_OPTIONS, WINDOWS_MEETING_APP_OPTIONS, LINUX_MEETING_APP_OPTIONS].flat()
  const known = all.find((it) => it.bundleId === bundleId)?.name
  // An unknown id is named by what follows its last dot: "com.example.Foo" becomes "Foo", and an
  // id without a dot stays whole. This is why the further names are asked first:
  // "com.google.Chrome.beta" would otherwise be called "beta".
  return known ?? MORE_NAMES[bundleId] ?? bundleId.split('.').at(-1)!
}

export interface AutoStartOptions {
  enabled: boolean
  isRecording: boolean
  /** Events whose notes have begun by themselves before. */
  started: ReadonlySet<string>
}

/** Notes begin by themselves only for a call that the calendar announced, once for each event. */
export function shouldAutoStart(meeting: DetectedMeeting, options: AutoStartOptions): boolean {
  const { source, calendarEventId, presence } = meeting
  // A missing presence counts as being in the call; just the lobby and an ended call are ruled
  // out.
  const isInCall = presence !== 'lobby' && presence !== 'ended'
  if (!options.enabled || options.isRecording || source !== 'both' || !calendarEventId) return false
  // The set is read but not added to here. The caller has to record the event's id once its note
  // has begun, or the same event would qualify again after the recording stops.
  return isInCall && !options.started.has(calendarEventId)
}
