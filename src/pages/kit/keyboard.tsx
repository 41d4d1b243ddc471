/*
 * Draws keyboards and a mouse as pictures that are hidden from screen readers. Rows of keys go
 * through `placeKeys`, and the places it gives become cells of a CSS grid, whose size reaches the
 * stylesheet in two custom properties. Keys are lit by id alone, so an id that isn't in the rows
 * lights nothing.
 */
import './keyboard.css'
import type { MouseButton } from '@ravvel/contract/helper'
import type { CSSProperties } from 'react'
import type { LitKey } from './keyboard-caption'
import { type DrawnRow, type Keyboard, keyboardRows, placeKeys } from './keyboard-layout'

interface KeysProps {
  rows: DrawnRow[]
  /** The keys that stand out, by their id. */
  lit: readonly string[]
  /** "cue": press it. "down": it is being pressed. */
  look?: 'lit' | 'cue' | 'down'
}

/** Any part of a keyboard; `keyboardRows` has whole ones, `drawnRow` reads others. */
export function KeyboardKeys({ rows, lit, look = 'lit' }: KeysProps) {
  const keys = placeKeys(rows)
  // In quarters, up to the farthest edge of a drawn key: a whole PC keyboard has 60 for the main
  // block, 2 for the space beside it and 12 for the arrows, so 74. At least one key must be drawn,
  // since the maximum of nothing is -Infinity.
  const width = Math.max(...keys.map((key) => key.column + key.width))
  const style = { '--keyboard-width': width, '--keyboard-rows': rows.length } as CSSProperties
  // Grid lines count from 1, places from 0: Q after a Tab of 1.5 has column 6 and gets "7 / span
  // 4".
  return (
    <div className="keyboard" style={style} aria-hidden="true">
      {keys.map(({ id, row, column, width, tall, quiet, legend }) => (
        <span
          key={`${row}-${column}`}
          className="keyboard-key"
          style={{
            gridColumn: `${column + 1} / span ${width}`,
            gridRow: `${row + 1} / span ${tall ? 2 : 1}`,
          }}
          data-key={id}
          data-quiet={quiet}
          data-look={lit.includes(id) ? look : undefined}
        >
          {legend}
        </span>
      ))}
    </div>
  )
}

export const KeyboardPicture = ({ keyboard, lit }: { keyboard: Keyboard; lit: LitKey[] }) => (
  <KeyboardKeys rows={keyboardRows(keyboard)} lit={lit.map(({ id }) => id)} />
)

export type ExtraButton = Exclude<MouseButton, 'off'>

/** A mouse from above, with one of its buttons lit. */
export function MousePicture({ button }: { button: ExtraButton }) {
  const look = (which: ExtraButton) => (which === button ? 'lit' : undefined)
  return (
    <svg className="mouse-picture" viewBox="0 0 120 132" aria-hidden="true">
      <rect x="30" y="6" width="66" height="120" rx="33" />
      <path d="M30 56h66M63 6v14M63 46v10" />
      <rect className="mouse-button" data-look={look('middle')} x="57" y="20" width="12" height="26" rx="6" />
      <rect
        className="mouse-button"
        data-look={look('forward')}
        x="25"
        y="60"
        width="9"
        height="20"
        rx="4.5"
      />
      <rect className="mouse-button" data-look={look('back')} x="25" y="84" width="9" height="20" rx="4.5" />
    </svg>
  )
}
