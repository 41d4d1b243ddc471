/*
 * Picks one missing permission from the system's report and shows it as a banner, with a button to
 * request it where that is possible. `permissionNotice` works from its arguments alone: the
 * microphone comes before everything else, then the rules of macOS or the single one of Linux.
 * `usePermissionNotice` feeds it the live state, and `PermissionBanner` turns the notice's message
 * keys into words. The banner doesn't change the notice after a request; a new one has to come
 * from that live state.
 */
import './permission.css'
import { useState } from 'react'
import { type MessageKey, t } from '../../shared/i18n'
import type { PermissionName, Permissions } from '../../shared/records/permissions'
import { ravvel } from './bridge'
import { Button } from './controls'
import { Icon } from './icons'
import { useLive } from './live'

export interface PermissionNotice {
  permission: PermissionName
  message: MessageKey
  action?: MessageKey
}

type Os = 'mac' | 'win' | 'linux'
/**
 * Platforms that are not listed here, `darwin` among them, fall back to `mac` in
 * `permissionNotice`.
 */
const OS: Record<string, Os> = { win32: 'win', linux: 'linux' }

/** The one permission to ask for next, or null while nothing is missing. */
export function permissionNotice(
  state: Permissions | null,
  platform: string = ravvel.platform,
  appStore: boolean = ravvel.appStore,
): PermissionNotice | null {
  if (!state) return null
  const os = OS[platform] ?? 'mac'
  const microphone = microphoneNotice(state.microphone, os)
  if (microphone) return microphone
  if (os === 'mac') return typingNotice(state, appStore)
  // Only `notDetermined` brings up the Wayland notice; a `denied` on Linux gives null. Windows has
  // nothing to ask for beyond the microphone.
  return os === 'linux' && state.inputMonitoring === 'notDetermined' ? WAYLAND : null
}

/** On other Linux desktops, whoever may open the display may hear its keys. */
const WAYLAND: PermissionNotice = {
  permission: 'inputMonitoring',
  message: 'setup.permissions.wayland.message',
  action: 'bar.toast.action.allow',
}

function microphoneNotice(state: Permissions['microphone'], os: Os): PermissionNotice | null {
  const permission = 'microphone'
  if (state === 'notDetermined')
    return {
      permission,
      message: `setup.permissions.mic.notDetermined.${os === 'linux' ? 'linux' : 'default'}`,
      action: 'setup.permissions.mic.allowAction',
    }
  if (state === 'denied')
    return {
      permission,
      message: `setup.permissions.mic.denied.${os}`,
      action: `setup.permissions.mic.openSettings.${os}`,
    }
  // Without an action the banner has no button, only the message.
  if (state === 'restricted') return { permission, message: `setup.permissions.mic.restricted.${os}` }
  return null
}

/**
 * `unknown` doesn't count as missing, so it raises no notice, while `denied`, `notDetermined` and
 * `restricted` do.
 */
const missing = (state: string) => state !== 'granted' && state !== 'unknown'

function typingNotice(state: Permissions, appStore: boolean): PermissionNotice | null {
  // Accessibility that isn't missing settles both typing and the shortcut, whatever the two finer
  // states say.
  if (!missing(state.accessibility)) return null
  const typing = missing(state.postEvents)
  const shortcut = missing(state.inputMonitoring)
  const openInput = 'setup.permissions.openInputMonitoring'
  const openAccess = 'setup.permissions.openAccessibility'

  // The store's branches come first because the general ones below match the same states. Both
  // name `accessibility` as the permission to request and differ only in message and button. With
  // typing and the shortcut both missing, the shortcut's text wins.
  if (appStore && shortcut)
    return {
      permission: 'accessibility',
      message: 'setup.permissions.appStore.inputMonitoring.message',
      action: openInput,
    }
  if (appStore && typing)
    return {
      permission: 'accessibility',
      message: 'setup.permissions.appStore.accessibility.message',
      action: openAccess,
    }
  // This has to stand before the two single cases, since each of those is true as well when both
  // are missing.
  if (typing && shortcut)
    return {
      permission: 'accessibility',
      message: 'setup.permissions.accessibility.both.message',
      action: openAccess,
    }
  if (typing)
    return {
      permission: 'postEvents',
      message: 'setup.permissions.accessibility.typing.message',
      action: 'setup.permissions.accessibility.typing.action',
    }
  if (shortcut)
    return {
      permission: 'inputMonitoring',
      message: 'setup.permissions.accessibility.shortcut.message',
      action: openInput,
    }
  // Accessibility is missing here but neither finer permission is, so nothing is asked for.
  return null
}

export const usePermissionNotice = (): PermissionNotice | null =>
  permissionNotice(useLive(ravvel.permissions.get, { pushes: ravvel.permissions.onChanged }).value)

/** Key it by its permission, so that the notice of another one starts afresh. */
export function PermissionBanner({ notice }: { notice: PermissionNotice }) {
  const [busy, setBusy] = useState(false)
  const [failed, setFailed] = useState(false)
  const message = t(notice.message)

  async function request() {
    setBusy(true)
    setFailed(false)
    // The rejection is caught here, so the next line runs either way and the button can be pressed
    // again. The error text is wrapped around the notice's own message, which stays readable.
    await ravvel.permissions.request(notice.permission).catch(() => setFailed(true))
    setBusy(false)
  }

  return (
    <div className="permission-banner" data-test="perm-banner">
      <Icon name="warning" />
      <p aria-live="polite">{failed ? t('setup.permissions.banner.withError', { message }) : message}</p>
      {notice.action && (
        <Button small look="primary" disabled={busy} onClick={request}>
          {t(notice.action)}
        </Button>
      )}
    </div>
  )
}
