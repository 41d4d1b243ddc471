/*
 * Draws a password input with an eye button that switches between dots and plain text. The caller
 * owns the text and gets each edit through `onChange`; only whether it is shown is kept here.
 */
import './password-field.css'
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import { IconButton } from '../../kit/controls'

interface Props {
  value: string
  onChange: (value: string) => void
  /** Names the field, too. */
  placeholder: string
  autoComplete: 'current-password' | 'new-password'
  test: string
}

export function PasswordField({ value, onChange, placeholder, autoComplete, test }: Props) {
  // Begins hidden with each mount, so a step that is left and entered anew doesn't open with the
  // password in view.
  const [shown, setShown] = useState(false)
  return (
    <div className="password-field">
      <input
        className="input"
        type={shown ? 'text' : 'password'}
        value={value}
        placeholder={placeholder}
        aria-label={placeholder}
        autoComplete={autoComplete}
        spellCheck={false}
        data-test={test}
        onChange={(event) => onChange(event.target.value)}
      />
      <IconButton
        icon={shown ? 'eyeOff' : 'eye'}
        label={t(shown ? 'setup.signIn.password.hide' : 'setup.signIn.password.show')}
        test={`${test}-toggle`}
        onClick={() => setShown(!shown)}
      />
    </div>
  )
}
