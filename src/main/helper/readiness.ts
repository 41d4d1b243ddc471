import { existsSync } from 'node:fs'
import type { HelperKeys } from './keys'
import type { HelperManager } from './manager'
import type { PermissionKeeper } from './permissions'

export interface ReadinessDeps {
  helper: Pick<HelperManager, 'on'>
  permissions: PermissionKeeper
  keys: HelperKeys
  /** The windows read the permissions and the state of the keys again. */
  pushPermissions(): void
  onReady(): void
  /** Finishes the dictations that an earlier run left over; asked for once. */
  resumePending(): unknown
  onEscape(): void
  /** A key went down or up while new shortcut keys are being recorded. */
  onRecordedKey(key: { name: string; down: boolean }): void
  /** The helper ended without being told to; `code` names its signal or exit code. */
  onCrash(code: string): void
  log(line: string): void
}

const RESUME_AFTER_MS = 2000

/** Follows the helper: each new one is given the person's keys and devices, and tells what it may do. */
export function keepHelperReady(deps: ReadinessDeps): void {
  const { helper, permissions, keys, log } = deps
  let hasResumed = false

  helper.on('ready', (record) => {
    permissions.restart(record.permissions ?? {})
    keys.dropTap()
    log(`helper ${record.version} ready (protocol ${record.protocol})`)
    deps.pushPermissions()
    void keys.configureHelper()
    deps.onReady()
    if (hasResumed) return
    hasResumed = true
    setTimeout(deps.resumePending, RESUME_AFTER_MS)
  })
  helper.on('permissions', (record) => permissions.updatePermissions(record))
  helper.on('escape', deps.onEscape)
  helper.on('key', ({ name, down }) => {
    if (keys.recordingKeys) deps.onRecordedKey({ name, down })
  })
  helper.on('layoutChanged', () => void keys.followLayout())
  helper.on('exit', ({ code, signal, restartInMs }) => {
    keys.dropTap()
    if (restartInMs !== null) deps.onCrash(signal ? `signal_${signal}` : `exit_${code}`)
  })
  helper.on('problem', ({ code, message }) => log(`helper problem ${code}: ${message}`))
}

/** How the helper is doing, for About and the developer controls. */
export function helperStatus({ state }: Pick<HelperManager, 'state'>, path: string): string {
  if (!existsSync(path)) return 'missing'
  return state === 'ready' || state === 'restarting' ? state : 'starting'
}
