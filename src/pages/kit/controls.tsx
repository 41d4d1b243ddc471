import './controls.css'
import { type ComponentProps, type ReactNode, useId } from 'react'
import { t } from '../../shared/i18n'
import { RIGHT_ALT_CAP, RIGHT_OPTION_CAP } from '../../shared/shortcuts'
import { Icon, type IconName } from './icons'

interface ButtonProps extends ComponentProps<'button'> {
  /** A screen has at most one primary button. */
  look?: 'primary' | 'plain' | 'quiet' | 'danger'
  small?: boolean
  icon?: IconName
  busy?: boolean
  test?: string
}

export function Button({
  look = 'plain',
  small = false,
  icon,
  busy = false,
  test,
  onClick,
  children,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      className="button"
      data-look={look}
      data-small={small || undefined}
      data-test={test}
      // A busy button keeps the focus, which a disabled one would lose.
      aria-disabled={busy || undefined}
      aria-busy={busy || undefined}
      onClick={busy ? (event) => event.preventDefault() : onClick}
      {...rest}
    >
      {busy ? <Spinner /> : icon && <Icon name={icon} />}
      <Label>{children}</Label>
    </button>
  )
}

/** A plain text ends in dots where there is no room for it: it may hold a name of any length. */
export const Label = ({ children }: { children: ReactNode }) =>
  typeof children === 'string' ? <span className="label">{children}</span> : children

interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  icon: IconName
  /** The name that a screen reader says, and the tooltip. */
  label: string
  test?: string
}

export function IconButton({ icon, label, test, ...rest }: IconButtonProps) {
  return (
    <button type="button" className="icon-button" title={label} aria-label={label} data-test={test} {...rest}>
      <Icon name={icon} />
    </button>
  )
}

export function Spinner({ size = 14 }: { size?: number }) {
  return <span className="spinner" style={{ width: size, height: size }} aria-hidden="true" />
}

/** One key; the two right-hand keys are written in the interface language. */
export const KeyCap = ({ children }: { children: string }) => (
  <kbd className="key-cap">{keycapText(children)}</kbd>
)

export function keycapText(cap: string): string {
  if (cap === RIGHT_OPTION_CAP) return t('keys.rightOptionCap')
  return cap === RIGHT_ALT_CAP ? t('keys.rightAltCap') : cap
}

interface FieldProps {
  label: string
  value: string
  onChange: (value: string) => void
  placeholder?: string
  multiline?: boolean
  autoFocus?: boolean
  disabled?: boolean
  maxLength?: number
  type?: 'text' | 'email' | 'password'
  test?: string
}

export function Field({
  label,
  value,
  onChange,
  multiline = false,
  type = 'text',
  test,
  ...rest
}: FieldProps) {
  const id = useId()
  const shared = {
    id,
    value,
    spellCheck: false,
    className: 'input',
    // An address or a password has no direction of its own.
    dir: type === 'text' ? 'auto' : undefined,
    'data-test': test,
    onChange: (event: { target: { value: string } }) => onChange(event.target.value),
    ...rest,
  }
  return (
    <div className="field">
      <label htmlFor={id}>{label}</label>
      {multiline ? <textarea rows={3} {...shared} /> : <input type={type} {...shared} />}
    </div>
  )
}

interface ToggleProps {
  on: boolean
  onChange: (on: boolean) => void
  label: string
  disabled?: boolean
  test?: string
}

export function Toggle({ on, onChange, label, disabled, test }: ToggleProps) {
  return (
    <button
      type="button"
      className="toggle"
      role="switch"
      aria-checked={on}
      aria-label={label}
      disabled={disabled}
      data-test={test}
      onClick={() => onChange(!on)}
    />
  )
}
