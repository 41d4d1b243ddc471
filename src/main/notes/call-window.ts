import type { HelperCall } from '@ravvel/contract/helper'
import type { HelperLink } from '../helper/manager'

const NAMES_MS = 3000
const MOST_NAMES = 30
/** Their windows show who is in the call. */
const NAMED_PLATFORMS = ['google_meet', 'zoom', 'msteams']

/** The call that goes on beside a recording, as its application's window shows it. */
export class CallWindow {
  private calls: HelperCall[] = []

  constructor(private readonly helper: Pick<HelperLink, 'call'>) {}

  get bundleId(): string | null {
    return this.calls[0]?.bundleId ?? null
  }

  get apps(): string[] {
    return this.calls.map(({ bundleId }) => bundleId)
  }

  /** Answers whether there are names to read that weren't there before. */
  follow(apps: HelperCall[]): boolean {
    const before = this.named
    this.calls = (Array.isArray(apps) ? apps : []).filter(
      ({ bundleId, presence }) => bundleId && presence !== 'lobby' && presence !== 'ended',
    )
    return !before && this.named !== undefined
  }

  /** Who is in the call; nobody when its window can't be read. */
  async names(): Promise<string[]> {
    if (!this.named) return []
    const { bundleId, platform } = this.named
    const wanted = { bundleId, platform }
    const answer = await this.helper.call('meetingParticipants', wanted, NAMES_MS).catch(() => null)
    return (answer?.names ?? []).flatMap((name) => (typeof name === 'string' && name.trim()) || [])
  }

  private get named(): HelperCall | undefined {
    return this.calls.find(({ platform }) => NAMED_PLATFORMS.includes(platform))
  }
}

/** Each name once, in its first spelling. */
export function mergeNames(known: readonly string[], more: readonly string[]): string[] {
  const names = new Map<string, string>()
  for (const name of [...known, ...more]) {
    const key = name.toLowerCase()
    if (!names.has(key)) names.set(key, name)
  }
  return [...names.values()].slice(0, MOST_NAMES)
}
