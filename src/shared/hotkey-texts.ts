import { DEFAULT_LOCALE } from '@ravvel/i18n'
import { getLocale, t } from './i18n'
import { hotkeyLabel, LINUX_HOTKEYS, MAC_HOTKEYS, WINDOWS_HOTKEYS } from './shortcuts'

const pick = <T>(platform: string, mac: T, win: T, linux: T): T =>
  platform === 'win32' ? win : platform === 'linux' ? linux : mac

const CHOICE_TEXTS: Record<string, () => string> = {
  rightOption: () => t('settings.hotkey.mac.rightOption'),
  fn: () => t('settings.hotkey.mac.fn'),
  rightCommand: () => t('settings.hotkey.mac.rightCommand'),
  rightControl: () => t('settings.hotkey.mac.rightControl'),
  leftOption: () => t('settings.hotkey.mac.leftOption'),
  rightAlt: () => t('settings.hotkey.rightAlt'),
  ctrlWin: () => 'Ctrl + Win',
  ctrlSuper: () => 'Ctrl + Super',
  rightCtrl: () => t('settings.hotkey.rightCtrl'),
  rightShift: () => t('settings.hotkey.rightShift'),
  leftAlt: () => t('settings.hotkey.leftAlt'),
  leftCtrl: () => t('settings.hotkey.leftCtrl'),
  leftShift: () => t('settings.hotkey.leftShift'),
  rightSuper: () => t('settings.hotkey.rightSuper'),
  leftSuper: () => t('settings.hotkey.leftSuper'),
}

/** The dictation keys that a settings or setup screen offers. */
export function hotkeyChoices(platform: string): Array<{ hotkey: string; label: string }> {
  const keys: readonly string[] = pick<readonly string[]>(
    platform,
    MAC_HOTKEYS,
    WINDOWS_HOTKEYS,
    LINUX_HOTKEYS,
  )
  return keys.map((hotkey) => ({ hotkey, label: CHOICE_TEXTS[hotkey]!() }))
}

export function hotkeyDisplayName(hotkey: string, platform: string): string {
  if (platform === 'win32' || platform === 'linux') {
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
