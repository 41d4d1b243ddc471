/** What the system opens for us without a doubt: pages, mail and calls. */
const SCHEMES = new Set(['http:', 'https:', 'mailto:', 'zoommtg:', 'msteams:'])

/** Links of other programs that the application itself puts together. */
const OWN_LINKS = [
  /^x-apple\.systempreferences:com\.apple\.(preference\.security|LoginItems-Settings\.extension)(\?|$)/,
  /^ms-settings:privacy-microphone$/,
  /^cursor:\/\//,
  /^slack:\/\/open$/,
]

/** Whether an address may leave for the system; one that the service sent must lead to a safe page. */
export function mayOpen(address: string, { fromService = false, release = true } = {}): boolean {
  const scheme = schemeOf(address)
  if (fromService) return scheme === 'https:' || (scheme === 'http:' && !release)
  return SCHEMES.has(scheme) || OWN_LINKS.some((it) => it.test(address))
}

function schemeOf(address: string): string {
  try {
    return new URL(address).protocol
  } catch {
    return ''
  }
}

export interface OutsideDeps {
  release: boolean
  /** Test runs open nothing; they read what would have been opened. */
  testing: boolean
  openExternal(address: string): Promise<void>
  log(line: string): void
}

/** The one way in which links leave for the browser and other programs. */
export class Outside {
  /** Every address that was let through in this run, in order. */
  readonly opened: string[] = []

  constructor(private readonly deps: OutsideDeps) {}

  readonly open = (address: string): Promise<void> => this.leave(address, mayOpen(address))

  /** For an address that the service chose. */
  readonly openFromService = (address: string): Promise<void> =>
    this.leave(address, mayOpen(address, { fromService: true, release: this.deps.release }))

  private async leave(address: string, allowed: boolean): Promise<void> {
    const shown = address.replace(/[?#].*/s, '')
    if (!allowed) throw new Error(`This address can’t be opened: ${shown}`)
    this.opened.push(address)
    if (this.deps.testing) this.deps.log(`would open ${shown}`)
    else await this.deps.openExternal(address)
  }
}
