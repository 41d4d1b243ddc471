import type { HelperCall } from '@ravvel/contract/helper'
import type { Say } from '../lines'
import type { MicrophoneUser, System, Window } from '../system'

/** Applications that use the microphone for nothing but calls, by their executable. */
const CALL_APPS: Array<{ executable: RegExp; name: string; platform: string }> = [
  { executable: /^zoom/i, name: 'Zoom', platform: 'zoom' },
  { executable: /^(ms-)?teams/i, name: 'Microsoft Teams', platform: 'msteams' },
  { executable: /^slack$/i, name: 'Slack', platform: 'slack' },
  { executable: /^(webex|CiscoCollabHost)/i, name: 'Webex', platform: 'webex' },
  { executable: /^discord/i, name: 'Discord', platform: 'discord' },
  { executable: /^signal-desktop$/i, name: 'Signal', platform: 'signal' },
]

/** A browser may listen for many reasons; the title of its window tells a call. */
const CALL_PAGES: Array<{ title: RegExp; platform: string }> = [
  { title: /\bMeet\b.*?(?<id>[a-z]{3}-[a-z]{4}-[a-z]{3})|^Meet [-–] |Google Meet/, platform: 'google_meet' },
  { title: /Microsoft Teams/, platform: 'msteams' },
  { title: /Zoom (Meeting|Workplace)/i, platform: 'zoom' },
  { title: /Webex/, platform: 'webex' },
  { title: /Slack.*Huddle|Huddle.*Slack/i, platform: 'slack' },
]

const BROWSERS = /^(chrome|chromium|google-chrome|firefox|brave|msedge|vivaldi|opera|epiphany|zen|librewolf)/i

/** A browser's call and the lid change without a word from the system. */
const LOOK_AGAIN_MS = 3000

/** Tells which applications are in a call, whenever that changes. */
export class CallWatch {
  /** A browser's call goes on when the person looks at another tab, whose title says nothing of it. */
  private known = new Map<string, HelperCall>()
  private said = ''
  private next: NodeJS.Timeout | undefined
  private looks = 0

  constructor(
    private readonly system: System,
    private readonly say: Say,
  ) {}

  /** Looks now, and again for as long as any application uses the microphone. */
  async look(): Promise<void> {
    clearTimeout(this.next)
    const look = ++this.looks
    const { system } = this
    const users = await system.sound.users().catch(() => [])
    const openWindows = async () => (await system.desktop()).windows()
    const windows = users.length > 0 ? await openWindows().catch(() => []) : []
    // A call that has ended meanwhile would begin again.
    if (look !== this.looks) return
    const calls = users.flatMap((user) => {
      const call = callOf(user, windows) ?? this.known.get(user.id)
      return call ? [[user.id, call] as const] : []
    })
    this.known = new Map(calls)
    const apps = [...new Map(calls.map(([, call]) => [call.bundleId, call])).values()]
    const report = { clamshellClosed: system.isLidClosed(), apps }
    const words = JSON.stringify(report)
    if (words !== this.said) this.say('meetingApps', report)
    this.said = words
    if (users.length > 0) this.next = setTimeout(() => void this.look(), LOOK_AGAIN_MS)
  }
}

function callOf({ executable, pid, sandbox }: MicrophoneUser, windows: Window[]): HelperCall | null {
  const own = windows.filter(
    ({ app }) => app && (app.pid === pid || app.bundleId === executable || app.bundleId === sandbox),
  )
  const program = executable.replace(/\.exe$/i, '')
  const app = CALL_APPS.find((it) => it.executable.test(program))
  const base = { meetingId: null, meetingUrl: null, presence: 'in_call' } as const
  if (app) {
    const [window] = own
    return {
      ...base,
      bundleId: (window?.kind || executable).toLowerCase(),
      pid: window?.app?.pid ?? pid,
      name: app.name,
      platform: app.platform,
      title: window?.title ?? null,
    }
  }
  if (!BROWSERS.test(program)) return null
  for (const { title, kind, app: browser } of own) {
    if (!browser) continue
    for (const page of CALL_PAGES) {
      const found = page.title.exec(title)
      if (!found) continue
      return {
        ...base,
        // People know an application by its window: many browsers run as "chrome".
        bundleId: (kind || executable).toLowerCase(),
        // A browser listens in a process of its own, which has no window.
        pid: browser.pid,
        name: browser.name,
        platform: page.platform,
        title,
        meetingId: found.groups?.id ?? null,
      }
    }
  }
  return null
}
