/*
 * Registers the application to open at login and works out whether this start was such a one. Each
 * platform has a backend with the same `read` and `write`, so the rules for defaults know nothing
 * of the system beneath. `applyLoginItemDefault` compares the settings with what the backend reads
 * and answers a patch, or null when nothing has to be saved; saving it is left to the caller. The
 * last part judges a launch by the hidden flag or, on macOS, by the age of the desktop session.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { t } from '../../shared/i18n'
import type { PublicSettings, Settings } from '../../shared/records/settings'
import { HIDDEN_FLAG } from './launch-arguments'

export interface LoginItemState {
  enabled: boolean
  status: PublicSettings['openAtLoginStatus']
}

/** What the system starts when the person logs in. */
export interface LoginItemBackend {
  read(): LoginItemState
  write(on: boolean): void
  /** Brings an entry up to date that names an older place or language. */
  refresh?(): void
}

/** The platform's own registration of login items. */
export interface LoginItems {
  getLoginItemSettings(options: Electron.LoginItemSettingsOptions): Partial<Electron.LoginItemSettings>
  setLoginItemSettings(settings: Electron.Settings): void
}

const stateOf = (enabled: boolean): LoginItemState => ({
  enabled,
  status: enabled ? 'enabled' : 'not-registered',
})

export const unsupportedBackend: LoginItemBackend = {
  read: () => ({ enabled: false, status: 'unsupported' }),
  write() {},
}

const MAC_SERVICE = { type: 'mainAppService' } as const
const MAC_STATES = ['enabled', 'requires-approval', 'not-registered', 'not-found'] as const

export const macBackend = (system: LoginItems): LoginItemBackend => ({
  read() {
    const { status, openAtLogin } = system.getLoginItemSettings(MAC_SERVICE)
    // An unknown or absent status falls back to the plain `openAtLogin` flag. "requires-approval"
    // is kept as a status but counts as not enabled.
    const known = MAC_STATES.find((it) => it === status)
    return known ? { enabled: known === 'enabled', status: known } : stateOf(openAtLogin === true)
  },
  write: (openAtLogin) => system.setLoginItemSettings({ ...MAC_SERVICE, openAtLogin }),
})

export const windowsBackend = (system: LoginItems, path: string): LoginItemBackend => {
  // Reading and writing share this object, because Windows finds an entry by its path and
  // arguments; with others, `read` would miss what `write` registered.
  const entry = { path, args: [HIDDEN_FLAG] }
  return {
    read() {
      const { executableWillLaunchAtLogin, openAtLogin } = system.getLoginItemSettings(entry)
      // The person can switch an entry off in Windows while it stays registered. `openAtLogin` may
      // then be true and the first value false, and the first one wins.
      return stateOf((executableWillLaunchAtLogin ?? openAtLogin) === true)
    },
    write: (openAtLogin) => system.setLoginItemSettings({ ...entry, openAtLogin, enabled: openAtLogin }),
  }
}

/**
 * Either line turns an entry off, wherever it stands in the file.
 */
const TURNED_OFF = /^\s*(X-GNOME-Autostart-enabled\s*=\s*false|Hidden\s*=\s*true)\s*$/im
const MARKED_HIDDEN = /^Hidden\s*=\s*true/im

export interface AutostartEntry {
  program: string
  name: string
  fileName: string
  env?: NodeJS.ProcessEnv
}

export function linuxBackend({
  program,
  name,
  fileName,
  env = process.env,
}: AutostartEntry): LoginItemBackend {
  const config = env.XDG_CONFIG_HOME?.trim() || join(env.HOME || homedir(), '.config')
  const file = join(config, 'autostart', fileName)
  const saved = () => (existsSync(file) ? readFileSync(file, 'utf8') : null)
  const save = () => {
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, autostartEntry(name, program), { mode: 0o644 })
  }
  return {
    read() {
      const content = saved()
      return stateOf(content !== null && !TURNED_OFF.test(content))
    },
    write: (on) => (on ? save() : rmSync(file, { force: true })),
    refresh() {
      const content = saved()
      // A missing file stays missing, and a hidden entry stays hidden: refreshing must not turn on
      // what was turned off.
      if (content === null || MARKED_HIDDEN.test(content)) return
      if (content !== autostartEntry(name, program)) save()
    },
  }
}

/**
 * `refresh` compares this text with the whole file. A changed line, a moved program or another
 * language therefore rewrites an existing entry, and edits made by hand are lost with it.
 */
const autostartEntry = (name: string, program: string): string =>
  [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    `Comment=${t('settings.loginItem.linuxComment')}`,
    `Exec=${desktopArgument(program)} ${HIDDEN_FLAG}`,
    'Icon=ravvel',
    'Terminal=false',
    'X-GNOME-Autostart-enabled=true',
    'X-GNOME-Autostart-Delay=2',
    'X-KDE-autostart-after=panel',
    '',
  ].join('\n')

/** Writes a path the way desktop entries want it. */
export function desktopArgument(path: string): string {
  // A second line would be an entry of its own.
  if (/[\r\n]/.test(path)) throw new Error('a program’s path can’t hold a line break')
  // "%f" and its like stand for something else.
  const literal = path.replaceAll('%', '%%')
  // `/opt/ravvel` stays bare, while `/home/amy/My Apps/Ravvel 100%.AppImage` gets quotes for its
  // spaces and a doubled percent sign.
  if (!/[\s"'\\`$<>~|&;*?#()]/.test(literal)) return literal
  return `"${literal.replace(/["`$\\]/g, '\\$&')}"`
}

/**
 * Reads back instead of trusting the write: macOS may still want approval, and then turning it on
 * answers `enabled: false`.
 */
export function setLoginItem(on: boolean, backend: LoginItemBackend): LoginItemState {
  backend.write(on)
  return backend.read()
}

/** Done at every start: answers what the settings have to remember. */
export function applyLoginItemDefault(
  settings: Settings,
  backend: LoginItemBackend,
  defaultOn: boolean,
): Partial<Settings> | null {
  return defaultOn ? onUnlessRefused(settings, backend) : offUnlessWanted(settings, backend)
}

/** Turned on once; after that, the person's word and the system's own settings count. */
function onUnlessRefused(settings: Settings, backend: LoginItemBackend): Partial<Settings> | null {
  // Only an explicit false is a refusal; a setting that was not made yet still lets the default
  // turn it on.
  const refused = settings.openAtLogin === false
  if (!settings.openAtLoginDefaultApplied) {
    if (refused) return { openAtLoginDefaultApplied: true }
    return tryWrite(backend, true) ? { openAtLogin: true, openAtLoginDefaultApplied: true } : null
  }
  if (refused) return null
  const { enabled, status } = backend.read()
  if (status === 'unsupported') return null
  // Somebody switched it off in the system. The setting follows, and from the next start on it
  // counts as a refusal, so the entry isn't forced back.
  if (!enabled) return { openAtLogin: false }
  backend.refresh?.()
  return null
}

/** The App Store wants the person's consent first, so whatever is registered before it goes. */
function offUnlessWanted(settings: Settings, backend: LoginItemBackend): Partial<Settings> | null {
  const { enabled, status } = backend.read()
  if (status === 'unsupported') return null
  if (!settings.openAtLoginConsentChecked) {
    const registered = enabled || status === 'requires-approval'
    // Without a patch the consent stays unchecked, so the next start comes through here again.
    if (registered && !tryWrite(backend, false)) return null
    return { openAtLogin: false, openAtLoginDefaultApplied: true, openAtLoginConsentChecked: true }
  }
  return settings.openAtLogin === false || enabled ? null : { openAtLogin: false }
}

/** The next start tries again when this one can't. */
function tryWrite(backend: LoginItemBackend, on: boolean): boolean {
  try {
    backend.write(on)
    return true
  } catch {
    return false
  }
}

export const isLoginLaunch = (argv: string[], openedAtLogin: boolean | null): boolean =>
  argv.includes(HIDDEN_FLAG) || openedAtLogin === true

const FRESH_SESSION_S = 120

/** Whether macOS started the application at login; it doesn't always say so, but the session is young then. */
export function macOpenedAtLogin(system: LoginItems, listProcesses = readProcesses): boolean | null {
  try {
    if (system.getLoginItemSettings(MAC_SERVICE).wasOpenedAtLogin) return true
    // Without an enabled entry macOS can't have opened the application at login, which also spares
    // the call to `ps`.
    if (macBackend(system).read().status !== 'enabled') return false
    // Where there is no user id, -1 matches no line, and the age is null.
    const age = sessionAge(listProcesses(), process.getuid?.() ?? -1)
    return age !== null && age <= FRESH_SESSION_S
  } catch {
    // Neither yes nor no, for instance when `ps` takes longer than its 1.5 seconds.
    // `isLoginLaunch` treats it as an ordinary start unless the flag is there.
    return null
  }
}

/**
 * The equals signs leave out the column headings. `sessionAge` relies on this order: user, elapsed
 * time, command.
 */
const readProcesses = (): string =>
  execFileSync('/bin/ps', ['-axo', 'uid=,etime=,comm='], { timeout: 1500, encoding: 'utf8' })

/** For how many seconds the person's desktop session has run. */
export function sessionAge(processes: string, uid: number): number | null {
  for (const line of processes.split('\n')) {
    const [, owner, elapsed, command] = /^\s*(\d+)\s+(\S+)\s+(.*)$/.exec(line) ?? []
    if (Number(owner) === uid && command?.trim().endsWith('/loginwindow')) return secondsOf(elapsed!)
  }
  return null
}

/** Reads "2-03:04:05", "03:04:05" or "04:05". */
function secondsOf(elapsed: string): number | null {
  // Days and hours may be absent and count as 0; missing minutes mean that nothing matched.
  // "2-03:04:05" gives 172,800 + 10,800 + 240 + 5 = 183,845.
  const [, days = 0, hours = 0, minutes, seconds] = /^(?:(\d+)-)?(?:(\d+):)?(\d+):(\d+)$/.exec(elapsed) ?? []
  if (minutes === undefined) return null
  return Number(days) * 86_400 + Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)
}
