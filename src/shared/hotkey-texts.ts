/*
 * Chooses the names of hotkeys and of the device by platform. Windows and Linux are matched by
 * name, and any other platform string gets the Mac texts.
 */
import { DEFAULT_LOCALE } from '@ravvel/i18n'
import { getLocale, t } from './i18n'
import { hotkeyLabel } from './shortcuts'

/**
 * The callers below pass functions and call the one returned, so only the chosen text is looked
 * up, in the language of that moment.
 */
const pick = <T>(platform: string, mac: T, win: T, linux: T): T =>
  platform === 'win32' ? win : platform === 'linux' ? linux : mac

export function hotkeyDisplayName(hotkey: string, platform: string): string {
  if (platform === 'win32' || platform === 'linux') {
    // Both ids mean the same key on these platforms, so they share one name.
    return hotkey === 'rightAlt' || hotkey === 'rightOption'
      ? t('keys.rightAlt')
      : hotkeyLabel(hotkey, platform)
  }
  if (hotkey === 'rightOption') return t('keys.rightOption')
  return hotkey === 'rightCommand' ? t('keys.rightCommand') : hotkeyLabel(hotkey, platform)
}

/** For a sentence, where the short English label would stand out in any other language. */
export const hotkeyInSentence = (hotkey: string, platform: string): string =>
  (getLocale() === DEFAULT_LOCALE ? hotkeyLabel : hotkeyDisplayName)(hotkey, platform)

/** The key caps to draw for a dictation key. */
export function hotkeyKeycaps(hotkey: string, platform: string): string[] {
  // On Windows and Linux these three ids stand for the same pair of keys, "fn" included. Elsewhere
  // they fall through to a single cap with the usual label.
  const chord = ['ctrlWin', 'ctrlSuper', 'fn'].includes(hotkey)
  if (chord && platform === 'win32') return ['Ctrl', 'Win']
  if (chord && platform === 'linux') return ['Ctrl', 'Super']
  return [hotkeyLabel(hotkey, platform)]
}

export function thisDeviceName(platform: string): string {
  return pick(
    platform,
    () => t('settings.platform.device.mac'),
    () => t('settings.platform.device.win'),
    () => t('settings.platform.device.linux'),
  )()
}

export function notRegisteredSentence(platform: string): string {
  return pick(
    platform,
    () => t('settings.platform.notRegistered.mac'),
    () => t('settings.platform.notRegistered.win'),
    () => t('settings.platform.notRegistered.linux'),
  )()
}
