import { type ReactNode, useId } from 'react'
import { RadioGroup } from '../../kit/choice'
import { Icon } from '../../kit/icons'

/** Rows of which one is chosen, in a card under their heading. */
export function PickRows({ heading, children }: { heading: string; children: ReactNode }) {
  return (
    <section className="setting-group">
      <h2>{heading}</h2>
      <RadioGroup label={heading} className="setting-card">
        {children}
      </RadioGroup>
    </section>
  )
}

interface Props {
  title: string
  sub: string
  on: boolean
  disabled?: boolean
  onPick: () => void
  /** For a title in another language than the interface's. */
  lang?: string
  test?: string
}

export function PickRow({ title, sub, on, disabled = false, onPick, lang, test }: Props) {
  const [name, line] = [useId(), useId()]
  return (
    // biome-ignore lint/a11y/useSemanticElements: a row holds more than an input can.
    <button
      type="button"
      role="radio"
      className="setting-row pick-row"
      aria-checked={on}
      aria-labelledby={name}
      aria-describedby={line}
      // A row that is only waiting keeps the focus, which a disabled one would lose.
      aria-disabled={disabled || undefined}
      data-test={test}
      onClick={disabled ? undefined : onPick}
    >
      <span className="setting-row-text">
        <span id={name} lang={lang} dir="auto">
          {title}
        </span>
        <small id={line}>{sub}</small>
      </span>
      {on && <Icon name="check" />}
    </button>
  )
}
