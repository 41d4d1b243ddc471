import { hotkeyDisplayName, hotkeyKeycaps } from '../../../shared/hotkey-texts'
import { type MessageKey, t } from '../../../shared/i18n'
import { type Hotkey, hotkeyLabel } from '../../../shared/shortcuts'

export interface KeyFacts {
  hotkey: Hotkey
  platform: string
  /** A Mac with keyboards of other makers only, which write Alt where Apple writes Option. */
  isForeign: boolean
  /** A Mac's Japanese keyboard. */
  isJis: boolean
}

/** What other makers print where a Mac has its own name for the key. */
const FOREIGN_NAMES: Record<string, () => string> = {
  rightOption: () => t('keys.rightAlt'),
  leftOption: () => 'Alt',
  rightControl: () => t('keycap.rightKey', { key: t('keys.ctrl') }),
}

/** The caps to press: one, or two at the same time. */
export function keyCapsOf({ hotkey, platform, isForeign }: KeyFacts): string[] {
  const foreign = isForeign && FOREIGN_NAMES[hotkey]
  if (foreign) return [foreign()]
  const caps = hotkeyKeycaps(hotkey, platform)
  if (caps.length === 1) return [hotkeyDisplayName(hotkey, platform)]
  return caps.map((cap) => (cap === 'Ctrl' ? t('keys.ctrl') : '⊞'))
}

export const keyLabelOf = (facts: KeyFacts): string => keyCapsOf(facts).join(' + ')

export const isTwoKeys = (facts: KeyFacts): boolean => keyCapsOf(facts).length > 1

const WHERE: Record<string, MessageKey> = {
  fn: 'setup.key.where.fn',
  rightOption: 'setup.key.where.rightOption',
  ctrlWin: 'setup.key.where.ctrlWin',
  ctrlSuper: 'setup.key.where.ctrlSuper',
  rightAlt: 'setup.key.where.rightAlt',
}

/** A sentence that says where the key lies. */
export function whereIsKey(facts: KeyFacts): string {
  if (facts.isForeign && facts.hotkey === 'rightOption') return t('setup.key.where.rightAltMac')
  if (facts.isJis && facts.hotkey === 'fn') return t('keycap.where.fnJis')
  const where = WHERE[facts.hotkey]
  return where ? t(where) : t('setup.key.where.other', { key: keyLabelOf(facts) })
}

/** Another key to offer to people who don't find theirs, and how it is offered. */
export function otherKey(facts: KeyFacts): { hotkey: Hotkey; text: string } {
  const { hotkey, platform, isForeign, isJis } = facts
  const offer = (other: Hotkey, key = keyLabelOf({ ...facts, hotkey: other })) => ({
    hotkey: other,
    text: t('setup.key.useOther', { key }),
  })
  if (platform !== 'darwin') {
    const two = platform === 'win32' ? 'ctrlWin' : 'ctrlSuper'
    return offer(hotkey === 'rightAlt' ? two : 'rightAlt')
  }
  if (isForeign && hotkey !== 'fn') return offer(hotkey === 'rightControl' ? 'rightOption' : 'rightControl')
  if (hotkey !== 'fn')
    return hotkey === 'rightOption' ? offer('fn') : offer('rightOption', hotkeyLabel('rightOption', platform))
  // Japanese keyboards have no right Option.
  return isJis ? offer('rightCommand') : { hotkey: 'rightOption', text: t('setup.key.noFn') }
}

const MAC_CODES: Record<string, Hotkey> = {
  AltRight: 'rightOption',
  AltLeft: 'leftOption',
  MetaRight: 'rightCommand',
  ControlRight: 'rightControl',
}
const PC_CODES: Record<string, Hotkey> = {
  AltRight: 'rightAlt',
  AltLeft: 'leftAlt',
  ControlRight: 'rightCtrl',
  ControlLeft: 'leftCtrl',
  ShiftRight: 'rightShift',
  ShiftLeft: 'leftShift',
}
const LINUX_CODES: Record<string, Hotkey> = { ...PC_CODES, MetaRight: 'rightSuper', MetaLeft: 'leftSuper' }

/** The dictation key that a physical key can be; null for all that type something. */
export function hotkeyFromKeyCode(code: string, platform: string): Hotkey | null {
  const codes = platform === 'darwin' ? MAC_CODES : platform === 'linux' ? LINUX_CODES : PC_CODES
  return codes[code] ?? null
}
