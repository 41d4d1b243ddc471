/*
 * Draws the real BarPill as a picture that can't be used, with the caps of the key beside it.
 * inert keeps clicks and focus away, and a cued key adds a line of text, worded by whether it has
 * one cap or more.
 */
import './dock.css'
import { t } from '../../../../shared/i18n'
import { BarPill } from '../../../bar/pill'
import { KeyCap } from '../../../kit/controls'
import { type DrawnBar, IDLE_BAR } from '../use-bar'

interface MockDockProps {
  bar?: DrawnBar
  caps: string[]
  isHeld?: boolean
  /** The key asks to be pressed. */
  isCued?: boolean
  /** False: only the bar shows. */
  hasKey?: boolean
}

/** The floating bar, with the key that starts it. */
export function MockDock({ bar = IDLE_BAR, caps, isHeld, isCued, hasKey = true }: MockDockProps) {
  // False flags become undefined so that React leaves the attribute out; written as "false", it
  // would still match a selector like [data-held].
  return (
    <div className="mock-dock" inert>
      {hasKey && (
        <span className="mock-key" data-held={isHeld || undefined} data-cued={isCued || undefined}>
          {caps.map((cap) => (
            <KeyCap key={cap}>{cap}</KeyCap>
          ))}
          {isCued && (
            <small>
              {t(caps.length > 1 ? 'setup.practice.onKeyboardKeys' : 'setup.practice.onKeyboard')}
            </small>
          )}
        </span>
      )}
      <BarPill {...bar} quiet={false} hotkey="" microphoneWave={false} />
    </div>
  )
}

export const Caret = () => <span className="mock-caret" />
