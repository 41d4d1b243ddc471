import {
  LETTERS,
  PREVIOUS_SHORTCUT_DEFAULTS,
  RIGHT_ALT_CAP,
  rightAltLetter,
  type ShortcutMove,
  type ShortcutName,
  type Shortcuts,
} from './shortcuts'

/** What AltGr types on the keyboard in use: a map from a capital letter to its character. */
export interface AltGrLayout {
  altGr?: boolean | null
  altGrLetters?: Record<string, string>
}

/** Tried in order, closest to the shortcut's meaning first, before the rest of the alphabet. */
const FALLBACK_LETTERS: Record<ShortcutName, string[]> = {
  edit: ['E', 'D', 'R', 'W', 'X'],
  translate: ['T', 'Y', 'G', 'U', 'I'],
  listen: ['L', 'H', 'K', 'P', 'O'],
  ask: ['A', 'J', 'Q', 'B', 'N'],
}

/** Moves right Alt shortcuts off letters that the keyboard's AltGr needs for typing. */
export function avoidAltGrLetters(
  shortcuts: Shortcuts,
  layout: AltGrLayout | null | undefined,
  platform: string,
): { shortcuts: Shortcuts; moves: Partial<Record<ShortcutName, ShortcutMove>> } {
  const result = structuredClone(shortcuts)
  const moves: Partial<Record<ShortcutName, ShortcutMove>> = {}
  if ((platform !== 'win32' && platform !== 'linux') || layout?.altGr !== true)
    return { shortcuts: result, moves }

  const typed = layout.altGrLetters ?? {}
  for (const name of Object.keys(result) as ShortcutName[]) {
    const letter = rightAltLetter(result[name], platform)
    const char = letter && typed[letter]
    if (!letter || !char) continue
    const taken = Object.values(result).map((keys) => rightAltLetter(keys, platform))
    const free = [...(FALLBACK_LETTERS[name] ?? []), ...LETTERS].find(
      (it) => !typed[it] && !taken.includes(it),
    )
    result[name] = free ? [RIGHT_ALT_CAP, free] : [...PREVIOUS_SHORTCUT_DEFAULTS[platform][name][0]]
    moves[name] = { letter, char, keys: [...result[name]] }
  }
  return { shortcuts: result, moves }
}
