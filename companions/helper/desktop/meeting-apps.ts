import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { HelperCall } from '@ravvel/contract/helper'
import { askSoundServer } from '../audio/sound-server'
import type { Say } from '../lines'
import type { Window } from './windows'

/** Applications that use the microphone for nothing but calls, by their executable. */
const CALL_APPS: Array<{ executable: RegExp; name: string; platform: string }> = [
  { executable: /^zoom/i, name: 'Zoom', platform: 'zoom' },
  { executable: /^teams/i, name: 'Microsoft Teams', platform: 'msteams' },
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

const LID_FOLDER = '/proc/acpi/button/lid'

interface Stream {
  index: number
  properties: Record<string, string>
}

/** A browser's call and the lid change without a word from the sound server. */
const LOOK_AGAIN_MS = 3000

/** Tells which applications are in a call, whenever that changes. */
export class CallWatch {
  /** A browser's call goes on when the person looks at another tab, whose title says nothing of it. */
  private known = new Map<number, HelperCall>()
  private said = ''
  private next: NodeJS.Timeout | undefined

  constructor(
    private readonly windows: () => Promise<Window[]>,
    private readonly say: Say,
  ) {}

  /** Looks now, and again for as long as any application uses the microphone. */
  async look(): Promise<void> {
    clearTimeout(this.next)
    const streams = await askSoundServer<Stream[]>('list', 'source-outputs').catch(() => [])
    const used = streams.filter(({ properties }) => properties['application.process.binary'])
    const windows = used.length > 0 ? await this.windows().catch(() => []) : []
    const calls = used.flatMap(({ index, properties }) => {
      const call = callOf(properties, windows) ?? this.known.get(index)
      return call ? [[index, call] as const] : []
    })
    this.known = new Map(calls)
    const apps = [...new Map(calls.map(([, call]) => [call.bundleId, call])).values()]
    const report = { clamshellClosed: isLidClosed(), apps }
    const words = JSON.stringify(report)
    if (words !== this.said) this.say('meetingApps', report)
    this.said = words
    clearTimeout(this.next)
    if (used.length > 0) this.next = setTimeout(() => void this.look(), LOOK_AGAIN_MS)
  }
}

function callOf(properties: Record<string, string>, windows: Window[]): HelperCall | null {
  const executable = properties['application.process.binary'] ?? ''
  const pid = Number(properties['application.process.id'])
  const own = windows.filter(({ app }) => app.pid === pid || app.bundleId === executable)
  const app = CALL_APPS.find((it) => it.executable.test(executable))
  const base = { meetingId: null, meetingUrl: null, presence: 'in_call' } as const
  if (app) {
    const [window] = own
    return {
      ...base,
      bundleId: window?.kind.toLowerCase() || executable,
      pid: window?.app.pid ?? pid,
      name: app.name,
      platform: app.platform,
      title: window?.title ?? null,
    }
  }
  if (!BROWSERS.test(executable)) return null
  for (const { title, kind, app: browser } of own) {
    for (const page of CALL_PAGES) {
      const found = page.title.exec(title)
      if (!found) continue
      return {
        ...base,
        // People know an application by its window: many browsers run as "chrome".
        bundleId: kind.toLowerCase() || executable,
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

/** Undefined on a computer without a lid. */
function isLidClosed(): boolean | undefined {
  try {
    const [lid] = readdirSync(LID_FOLDER)
    return lid ? readFileSync(join(LID_FOLDER, lid, 'state'), 'utf8').includes('closed') : undefined
  } catch {
    return undefined
  }
}
