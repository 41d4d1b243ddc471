/*
 * Lists the rows of the shortcut screens with their texts, and decides whether a row may have the
 * keys that were picked. The check compares the keys with the dictation key, with a table of
 * combinations that the system uses, and with the other rows, and then asks whether the helper can
 * watch them. Both sides of a comparison of combinations go through normalKeys first, so the
 * spelling in the tables need not match that of the recorder.
 */
import { type MessageKey, t } from '../../shared/i18n'
import {
  helperSpec,
  normalKeys,
  SHORTCUT_NAMES,
  type ShortcutName,
  type Shortcuts,
} from '../../shared/shortcuts'
import { isOnlyModifiers } from './shortcut-keys'

/** The rows that the shortcut screens list; the first two are both about the dictation key. */
export type ShortcutRowId = 'dictate' | 'handsfree' | ShortcutName

export const SHORTCUT_ROW_IDS: readonly ShortcutRowId[] = [
  'dictate',
  'handsfree',
  'edit',
  'translate',
  'listen',
  'ask',
]

/**
 * Also narrows the type: an id that fails this test is a ShortcutName and can index the shortcuts.
 */
export const isDictationRow = (id: ShortcutRowId): id is 'dictate' | 'handsfree' =>
  id === 'dictate' || id === 'handsfree'

export const shortcutRowTexts = (id: ShortcutRowId) => ({
  name: t(`settings.shortcuts.row.${id}.name`),
  does: t(`settings.shortcuts.row.${id}.does`),
  verb: t(id === 'handsfree' ? 'settings.shortcuts.verb.doublePress' : 'settings.shortcuts.verb.press'),
})

/** For a Mac whose keyboard has no fn key. */
export const NO_FN_PRESET: Shortcuts = {
  edit: ['⌃', '⌥', 'E'],
  ask: ['⌘', 'J'],
  listen: ['⌃', '⌥', 'L'],
  translate: ['⌃', '⌥', 'T'],
}

type TakenKey = Extract<MessageKey, `settings.shortcuts.problem.taken.${string}`>
/**
 * Makes pairs of keys and message key: copy with "Ctrl C" under win becomes ["Ctrl", "C"] and
 * "settings.shortcuts.problem.taken.win.copy". The split is at spaces, so a key's name must not
 * contain one.
 */
const taken = <Os extends string, What extends string>(
  os: Os,
  rows: Record<What, string>,
): Array<[string[], string]> =>
  Object.entries<string>(rows).map(([what, keys]) => [
    keys.split(' '),
    `settings.shortcuts.problem.taken.${os}.${what}`,
  ])

const PC_TAKEN = {
  copy: 'Ctrl C',
  paste: 'Ctrl V',
  cut: 'Ctrl X',
  undo: 'Ctrl Z',
  selectAll: 'Ctrl A',
  save: 'Ctrl S',
  closeWindow: 'Ctrl W',
  closeApp: 'Alt F4',
  switchApps: 'Alt Tab',
}

/** What the system or every application does with these keys already. */
const SYSTEM_TAKEN_SHORTCUTS = {
  mac: taken('mac', {
    copy: '⌘ C',
    paste: '⌘ V',
    cut: '⌘ X',
    undo: '⌘ Z',
    selectAll: '⌘ A',
    save: '⌘ S',
    quit: '⌘ Q',
    closeWindow: '⌘ W',
    switchApps: '⌘ Tab',
    spotlight: '⌘ Space',
    inputLanguage: '⌃ Space',
  }),
  win: taken('win', { ...PC_TAKEN, lockPc: 'Win L', inputLanguage: 'Win Space' }),
  linux: taken('linux', { ...PC_TAKEN, lockScreen: 'Super L', inputLanguage: 'Super Space' }),
}

/**
 * Any platform other than win32 and linux counts as a Mac.
 */
export const osOf = (platform: string): 'mac' | 'win' | 'linux' =>
  platform === 'win32' ? 'win' : platform === 'linux' ? 'linux' : 'mac'

/** The keys in one line, "⌘ J". */
const comboLabel = (keys: string[], platform: string): string => normalKeys(keys, platform).join(' ')

const sameCombo = (one: string[], other: string[], platform: string): boolean =>
  comboLabel(one, platform) === comboLabel(other, platform)

/** Why a row can't have these keys, as a sentence; null when it can. `dictationCap` is that of `HOTKEY_CAP`. */
export function shortcutProblem(
  name: ShortcutName,
  picked: string[],
  shortcuts: Shortcuts,
  dictationCap: string,
  platform: string,
): string | null {
  const os = osOf(platform)
  const row = normalKeys(picked, platform)
  const keys = row.join(' ')

  // Off the Mac a cap may also be written with plus signs, so a row of Ctrl and Win is compared
  // both as "Ctrl Win" and as "Ctrl + Win".
  const isDictationKey = keys === dictationCap || (os !== 'mac' && row.join(' + ') === dictationCap)
  if (isDictationKey) return t('settings.shortcuts.problem.dictationKeyAlone', { keys })
  const system = SYSTEM_TAKEN_SHORTCUTS[os].find(([combo]) => sameCombo(combo, row, platform))
  if (system) return t(system[1] as TakenKey, { keys })
  // Skips the row itself, so recording the keys it already has is no clash.
  const other = SHORTCUT_NAMES.find((it) => it !== name && sameCombo(shortcuts[it], row, platform))
  if (other) return t(`settings.shortcuts.problem.inUse.${other}`, { keys })

  // The last word is the helper's: without a spec from it the row is refused, and the keys only
  // decide which sentence explains that.
  if (helperSpec(name, row, platform)) return null
  if (!isOnlyModifiers(row, platform)) return t(`settings.shortcuts.problem.cannotWatch.${os}`, { keys })
  return t(`settings.shortcuts.problem.modAlone.${os === 'mac' ? 'mac' : 'winLinux'}`, { keys })
}
