import { useEffect, useEffectEvent } from 'react'
import { defaultShortcutsForPlatform, RIGHT_ALT_CAP, RIGHT_OPTION_CAP } from '../../../shared/shortcuts'
import { ravvel } from '../../kit/bridge'
import { comboMatchesEvent } from '../../kit/shortcut-keys'
import { useSettings } from '../../kit/use-settings'
import type { AskWish } from './place'

/** A busy computer tells of a press this late. */
const LATE_MS = 5000

export function useAskShortcut(
  wish: AskWish | null,
  onTaken: () => void,
  onAsk: (how: AskWish | 'go-on-asking') => void,
): void {
  const keys = useSettings().value?.shortcuts.ask ?? defaultShortcutsForPlatform(ravvel.platform).ask
  const take = useEffectEvent(onTaken)
  const ask = useEffectEvent((wish: AskWish) => {
    // In front of another application, only the helper hears it.
    const isNew = wish === 'ask' || isNewPress('helper')
    // Being sent here took the focus from the question.
    onAsk(isNew ? wish : 'go-on-asking')
  })
  useEffect(() => {
    if (!wish) return
    take()
    ask(wish)
  }, [wish])

  const hear = useEffectEvent((event: KeyboardEvent, rightAltDown: boolean) => {
    const wantsRight = keys.includes(RIGHT_OPTION_CAP) || keys.includes(RIGHT_ALT_CAP)
    if (event.repeat || event.isComposing || !comboMatchesEvent(keys, event)) return
    // The left one types a letter.
    if (wantsRight && !rightAltDown) return
    event.preventDefault()
    if (isNewPress('page')) onAsk('toggle-ask')
  })
  useEffect(() => {
    let rightAltDown = false
    const onKey = (event: KeyboardEvent) => {
      if (event.code === 'AltRight') rightAltDown = event.type === 'keydown'
      else if (event.type === 'keydown') hear(event, rightAltDown)
    }
    const onBlur = () => {
      rightAltDown = false
    }
    window.addEventListener('keydown', onKey, true)
    window.addEventListener('keyup', onKey, true)
    window.addEventListener('blur', onBlur)
    return () => {
      window.removeEventListener('keydown', onKey, true)
      window.removeEventListener('keyup', onKey, true)
      window.removeEventListener('blur', onBlur)
    }
  }, [])
}

type Hearer = 'page' | 'helper'

/** Presses that one of them has told of, and the other not yet. */
let ahead: { hearer: Hearer; presses: number; at: number } | null = null

/** The page and the helper both hear each press in our window, and either may tell first. */
function isNewPress(hearer: Hearer): boolean {
  const now = performance.now()
  if (ahead && now - ahead.at > LATE_MS) ahead = null
  if (ahead && ahead.hearer !== hearer) {
    ahead = ahead.presses > 1 ? { ...ahead, presses: ahead.presses - 1 } : null
    return false
  }
  ahead = { hearer, presses: (ahead?.presses ?? 0) + 1, at: now }
  return true
}
