import { useEffect, useEffectEvent } from 'react'
import { defaultShortcutsForPlatform, RIGHT_ALT_CAP, RIGHT_OPTION_CAP } from '../../../shared/shortcuts'
import { ravvel } from '../../kit/bridge'
import { comboMatchesEvent } from '../../kit/shortcut-keys'
import { useSettings } from '../../kit/use-settings'
import type { AskWish } from './place'

/** The page and the helper both hear the shortcut, and each tells us: within this time it's the same press. */
const SAME_PRESS_MS = 700

export function useAskShortcut(
  wish: AskWish | null,
  onTaken: () => void,
  onAsk: (how: AskWish | 'go-on-asking') => void,
): void {
  const keys = useSettings().value?.shortcuts.ask ?? defaultShortcutsForPlatform(ravvel.platform).ask
  const ask = useEffectEvent((how: AskWish) => {
    const now = performance.now()
    // Being sent here took the focus from the question.
    if (now - lastPress < SAME_PRESS_MS) return onAsk('go-on-asking')
    lastPress = now
    onAsk(how)
  })

  const take = useEffectEvent(onTaken)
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
    ask('toggle-ask')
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

let lastPress = Number.NEGATIVE_INFINITY
