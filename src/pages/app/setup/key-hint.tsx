/*
 * Offers ways out for people who can't find the dictation key: a switch to one other key, or a
 * capture that takes a key they press. While the capture is on, a listener on the window gets the
 * key presses, turns usable ones into a hotkey and tells the caller that the step is busy.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { Hotkey } from '../../../shared/shortcuts'
import { Button } from '../../kit/controls'
import { hotkeyFromKeyCode, type KeyFacts, otherKey } from './key-texts'

export interface KeyCapture {
  state: 'off' | 'on' | 'missed'
  begin: () => void
  end: () => void
}

/** Takes the next key that can be the dictation key. Until then no key means anything else. */
export function useKeyCapture(
  platform: string,
  onKey: (hotkey: Hotkey) => void,
  onBusy: (busy: boolean) => void,
): KeyCapture {
  const [state, setState] = useState<KeyCapture['state']>('off')
  const isOn = state !== 'off'
  const take = useEffectEvent((event: KeyboardEvent) => {
    // Done before the key is looked at, so that Escape and unusable keys don't act on the page
    // either.
    event.preventDefault()
    event.stopImmediatePropagation()
    if (event.key === 'Escape') return setState('off')
    const hotkey = hotkeyFromKeyCode(event.code, platform)
    // A miss keeps the capture on: "missed" counts as on too, so the effect doesn't run again and
    // the next key is still taken.
    if (!hotkey) return setState('missed')
    setState('off')
    onKey(hotkey)
  })
  const tell = useEffectEvent(onBusy)
  useEffect(() => {
    if (!isOn) return
    const onKeyDown = (event: KeyboardEvent) => take(event)
    // The capture phase lets the window see the key before the element that has the focus.
    window.addEventListener('keydown', onKeyDown, true)
    tell(true)
    return () => {
      window.removeEventListener('keydown', onKeyDown, true)
      // Runs on a taken key, on Escape, on `end` and when the step goes, so busy isn't left on.
      tell(false)
    }
  }, [isOn])
  return { state, begin: () => setState('on'), end: () => setState('off') }
}

/**
 * A Mac with a foreign keyboard gets the text for PC keys.
 */
export const CaptureMiss = ({ facts, isMissed }: { facts: KeyFacts; isMissed: boolean }) => (
  <p data-missed={isMissed || undefined}>
    {t(
      facts.platform === 'darwin' && !facts.isForeign
        ? 'setup.key.captureMiss.mac'
        : 'setup.key.captureMiss.pc',
    )}
  </p>
)

interface HintProps {
  facts: KeyFacts
  onPick: (hotkey: Hotkey) => void
  onCapture: () => void
}

/** For people who don't find the key: another one, or any that they press. */
export function DictationKeyHint({ facts, onPick, onCapture }: HintProps) {
  const other = otherKey(facts)
  return (
    <div className="setup-key-hint" data-test="key-hint">
      <Button small test="key-switch" onClick={() => onPick(other.hotkey)}>
        {other.text}
      </Button>
      <Button small look="quiet" test="key-capture" onClick={onCapture}>
        {t('setup.key.choose')}
      </Button>
    </div>
  )
}
