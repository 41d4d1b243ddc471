/*
 * Works out which half of a keyboard to draw and which of its keys to light for a dictation key.
 * Rows are strings of key ids parted by spaces, some with a number after a colon. LIT turns a
 * hotkey into ids, and those that the chosen half lacks go through STAND_INS.
 */
import type { KeyFacts } from '../key-texts'

const LEFT = ['caps:1.75 A S D F G H', 'shiftL:2.25 Z X C V B N']
const RIGHT = ["J K L ; ' Return:1.75", '_:.5 M , . / shiftR:2.25']

const BOTTOMS = {
  mac: {
    left: 'fn ctrlL altL metaL:1.25 Space:4',
    right: 'Space:3.5 metaR:1.25 altR left',
    japaneseLeft: 'ctrlL:1.25 altL metaL:1.25 eisu Space:3.75',
    japaneseRight: 'Space:2.5 kana metaR:1.25 fn left',
  },
  pc: {
    left: 'ctrlL:1.25 metaL:1.25 altL:1.25 Space:4.5',
    right: 'Space:4.25 altR:1.25 ctrlR:1.25',
    japaneseLeft: 'ctrlL:1.25 metaL:1.25 altL:1.25 muhenkan:1.25 Space:3.25',
    japaneseRight: 'Space:1.75 henkan katakana:1.5 altR:1.25 ctrlR:1.25',
  },
}

const LIT: Record<string, string[]> = {
  fn: ['fn'],
  ctrlWin: ['ctrlL', 'metaL'],
  ctrlSuper: ['ctrlL', 'metaL'],
  leftOption: ['altL'],
  leftAlt: ['altL'],
  leftCtrl: ['ctrlL'],
  leftShift: ['shiftL'],
  leftSuper: ['metaL'],
  rightOption: ['altR'],
  rightAlt: ['altR'],
  rightCommand: ['metaR'],
  rightSuper: ['metaR'],
  rightControl: ['ctrlR'],
  rightCtrl: ['ctrlR'],
  rightShift: ['shiftR'],
}

/** The key that stands for one that a half doesn't show. */
const STAND_INS: Record<string, string[]> = {
  metaR: ['ctrlR'],
  ctrlR: ['metaR'],
  altR: ['metaR'],
  fn: ['ctrlL', 'metaL'],
}

/** The half of the keyboard that has the dictation key, and what is lit on it. */
export function keyboardPart(facts: KeyFacts, isCapturing: boolean, isJapanese: boolean) {
  const { hotkey, platform, isForeign, isJis } = facts
  // A Mac with foreign keyboards gets the PC rows, except for fn, which those rows don't have.
  const isPc = platform !== 'darwin' || (isForeign && hotkey !== 'fn')
  // Apple's Japanese keyboards have fn on the right.
  const isRight = isCapturing || hotkey.startsWith('right') || (hotkey === 'fn' && isJis && !isPc)
  const bottoms = BOTTOMS[isPc ? 'pc' : 'mac']
  const hasJapaneseKeys = isPc ? isJapanese : isJis
  const bottom = hasJapaneseKeys
    ? bottoms[isRight ? 'japaneseRight' : 'japaneseLeft']
    : bottoms[isRight ? 'right' : 'left']
  const lines = [...(isRight ? RIGHT : LEFT), bottom]

  // Bare ids without the number, 'metaR' for 'metaR:1.25', so that the ids from LIT can be looked
  // up.
  const ids = new Set(
    lines
      .join(' ')
      .split(' ')
      .map((key) => key.replace(/:.*/, '')),
  )
  const wanted = isCapturing ? [] : (LIT[hotkey] ?? [])
  // On an Apple keyboard rightControl asks for ctrlR, which the Mac's right half lacks, so metaR
  // is lit instead. While capturing, or for a hotkey missing from LIT, nothing is lit.
  return { lines, lit: wanted.flatMap((id) => (ids.has(id) ? id : (STAND_INS[id] ?? []))) }
}
