/*
 * Draws the sign-in steps. `useSignIn` holds the state, and its `step` picks one component from
 * `WAYS`. The step components share that one `signIn` object, so an address typed in one step
 * still stands in the next. Their forms send Enter and the button to the same action, and the hook
 * decides whether a call goes out and which step follows. After a successful sign-in the hook
 * calls `onSignedIn`.
 */
import './sign-in-flow.css'
import {
  type ComponentProps,
  type KeyboardEvent,
  type ReactNode,
  type SyntheticEvent,
  useEffect,
  useRef,
} from 'react'
import { type MessageKey, t, tParts } from '../../../shared/i18n'
import type { SignInProvider } from '../../../shared/records/account'
import { ravvel } from '../../kit/bridge'
import { Button, Spinner } from '../../kit/controls'
import { Icon } from '../../kit/icons'
import { PasswordField } from './password-field'
import { PROVIDER_LOGOS } from './provider-logos'
import { CODE_LENGTH, MIN_PASSWORD, type SignIn, type Step, useSignIn } from './use-sign-in'

interface Props {
  title: string
  line: string
  onSignedIn: () => void
}

export function SignInFlow({ title, line, onSignedIn }: Props) {
  const signIn = useSignIn(onSignedIn)
  // Runs on mount and not with each step, as this component stays while `Way` changes. Nothing
  // here waits for the answer, so a failure is dropped.
  useEffect(() => {
    ravvel.account.checkProviders().catch(() => {})
  }, [])

  const Way = WAYS[signIn.step]
  // The key replaces the wrapper along with the step inside it, so no DOM state of the old step
  // carries over.
  return (
    <div key={signIn.step} className="sign-in" data-mode={signIn.step}>
      <Way signIn={signIn} title={title} line={line} />
    </div>
  )
}

/**
 * The same props for each step, so that one table can hold them all. Only `Choose` uses `title`
 * and `line`; the others bring their own headings.
 */
interface WayProps {
  signIn: SignIn
  title: string
  line: string
}

/**
 * A step added to `Step` has to get its component here before this compiles. The table can stand
 * above the components because function declarations are hoisted.
 */
const WAYS: Record<Step, (props: WayProps) => ReactNode> = {
  choose: Choose,
  email: Email,
  code: Code,
  forgot: Forgot,
  reset: Reset,
  browser: Browser,
}

function Choose({ signIn, title, line }: WayProps) {
  // One `error` has two places: with `ofPassword` it stands under the password field, otherwise
  // under the provider buttons. A refused password lands in the first, a failed Google sign-in in
  // the second. Typing clears the first, but leaves the second.
  const { error, busy } = signIn
  return (
    <>
      <Heading title={title}>
        <span data-test="gate-line">{line}</span>
      </Heading>
      <div className="sign-in-group">
        <Provider provider="google" look="primary" onClick={() => signIn.signInWith('google')} />
        <Provider provider="apple" onClick={() => signIn.signInWith('apple')} />
      </div>
      {error && !error.ofPassword && <ErrorLine test="unavailable">{error.message}</ErrorLine>}
      {/* biome-ignore lint/a11y/useSemanticElements: a rule can't hold its word. */}
      <div className="sign-in-or" role="separator" aria-label={t('setup.signIn.choose.or')}>
        {t('setup.signIn.choose.or')}
      </div>
      <Form test="password-form" onSubmit={signIn.signInWithPassword}>
        <AddressField value={signIn.email} onChange={signIn.typeEmail} test="email" />
        <PasswordField
          value={signIn.password}
          onChange={signIn.typePassword}
          placeholder={t('setup.signIn.field.password')}
          autoComplete="current-password"
          test="password"
        />
        {error?.ofPassword && (
          <ErrorLine test="password-error">
            {error.message}
            {error.canSetPassword && (
              <Link test="set-password" disabled={busy !== null} onClick={() => signIn.sendCode('reset')}>
                {t('setup.signIn.password.setWithCode')}
              </Link>
            )}
          </ErrorLine>
        )}
        <Submit
          test="password-submit"
          allowed={signIn.allowed.password}
          signIn={signIn}
          label="setup.continue"
          busyLabel="setup.signIn.choose.signingIn"
        />
      </Form>
      <div className="sign-in-links">
        <Link test="forgot-password" onClick={() => signIn.go('forgot')}>
          {t('setup.signIn.choose.forgot')}
        </Link>
        <Link test="email-way" onClick={() => signIn.go('email')}>
          {t('setup.signIn.choose.withCode')}
        </Link>
      </div>
      <p className="sign-in-legal">
        {tParts('setup.signIn.legal', {
          terms: (
            <Link key="terms" test="legal-terms" onClick={() => openLegal('terms')}>
              {t('setup.signIn.legal.terms')}
            </Link>
          ),
          privacy: (
            <Link key="privacy" test="legal-privacy" onClick={() => openLegal('privacy')}>
              {t('setup.signIn.legal.privacy')}
            </Link>
          ),
        })}
      </p>
    </>
  )
}

const openLegal = (page: 'terms' | 'privacy') => ravvel.app.openLegal(page).catch(() => {})

function Email({ signIn }: WayProps) {
  // `sendCode('code')` takes the typed address here, because the step is still `email`. The hook
  // moves on to `code` only when the answer is good.
  return (
    <>
      <Heading title={t('setup.signIn.email.title')}>{t('setup.signIn.email.sub')}</Heading>
      <Form onSubmit={() => signIn.sendCode('code')}>
        <AddressField
          autoFocus
          value={signIn.email}
          onChange={signIn.typeEmail}
          placeholder={t('setup.signIn.email.placeholder')}
          test="email"
        />
        <StepError signIn={signIn} />
        <Submit
          test="send-code"
          allowed={signIn.allowed.address}
          signIn={signIn}
          label="setup.signIn.email.sendCode"
          busyLabel="setup.signIn.email.sending"
        />
      </Form>
      <div className="sign-in-links">
        <Link test="other-ways" onClick={() => signIn.go('choose')}>
          <Icon name="chevronLeft" size={14} />
          {t('setup.signIn.email.otherWays')}
        </Link>
      </div>
    </>
  )
}

function Code({ signIn }: WayProps) {
  // `typeCode` sends a code off as soon as its sixth digit is there. The button tries the same
  // code once more, for example after a call that failed. Asking for a new code goes to `sentTo`,
  // not to what the address field holds.
  const { busy, sentTo } = signIn
  return (
    <>
      <Heading title={t('setup.signIn.code.title')}>
        {tParts('setup.signIn.code.sentTo', { email: <strong key="email">{sentTo}</strong> })}
      </Heading>
      <Form onSubmit={() => signIn.verify()}>
        <CodeField signIn={signIn} test="code" />
        <StepError signIn={signIn} />
        <Submit
          test="verify"
          allowed={signIn.allowed.code}
          signIn={signIn}
          label="setup.continue"
          busyLabel="setup.signIn.code.checking"
        />
      </Form>
      <div className="sign-in-links">
        <Link test="change-email" disabled={busy !== null} onClick={() => signIn.go('email', { code: '' })}>
          {t('setup.signIn.code.changeEmail')}
        </Link>
        <Link test="resend-code" disabled={busy !== null} onClick={() => signIn.sendCode('code')}>
          {t('setup.signIn.code.resend')}
        </Link>
      </div>
    </>
  )
}

function Forgot({ signIn }: WayProps) {
  // An address typed in `choose` stands in the field already. A good answer leads to `reset`,
  // where the mailed code and the new password are sent together.
  return (
    <>
      <Heading title={t('setup.signIn.forgot.title')}>{t('setup.signIn.forgot.sub')}</Heading>
      <Form onSubmit={() => signIn.sendCode('reset')}>
        <AddressField autoFocus value={signIn.email} onChange={signIn.typeEmail} test="forgot-email" />
        <StepError signIn={signIn} />
        <Submit
          test="send-reset"
          allowed={signIn.allowed.address}
          signIn={signIn}
          label="setup.signIn.forgot.send"
          busyLabel="setup.signIn.email.sending"
        />
      </Form>
      <div className="sign-in-links">
        <Link test="back" onClick={() => signIn.go('choose')}>
          <Icon name="chevronLeft" size={14} />
          {t('common.back')}
        </Link>
      </div>
    </>
  )
}

function Reset({ signIn }: WayProps) {
  // A complete code isn't sent by itself here, as it is in `code`: the new password has to go with
  // it. The way back empties both but keeps the address.
  return (
    <>
      <Heading title={t('setup.signIn.reset.title')}>
        {tParts('setup.signIn.reset.sentTo', { email: <strong key="email">{signIn.sentTo}</strong> })}
      </Heading>
      <Form onSubmit={signIn.setNewPassword}>
        <CodeField signIn={signIn} test="reset-code" />
        <PasswordField
          value={signIn.newPassword}
          onChange={signIn.typeNewPassword}
          placeholder={t('setup.signIn.reset.newPasswordPlaceholder', { min: MIN_PASSWORD })}
          autoComplete="new-password"
          test="new-password"
        />
        <StepError signIn={signIn} />
        <Submit
          test="reset-submit"
          allowed={signIn.allowed.reset}
          signIn={signIn}
          label="setup.signIn.reset.submit"
          busyLabel="setup.signIn.reset.setting"
        />
      </Form>
      <div className="sign-in-links">
        <Link test="back" onClick={() => signIn.go('choose', { code: '', newPassword: '' })}>
          <Icon name="chevronLeft" size={14} />
          {t('common.back')}
        </Link>
        <Link test="resend-reset" disabled={signIn.busy !== null} onClick={() => signIn.sendCode('reset')}>
          {t('setup.signIn.code.resend')}
        </Link>
      </div>
    </>
  )
}

function Browser({ signIn }: WayProps) {
  // Cancelling returns to `choose` at once. The hook counts that as a move, so a late answer of
  // the browser attempt is ignored.
  return (
    <>
      <Heading title={t('setup.signIn.browser.title')}>
        <span className="sign-in-waiting" role="status">
          <Spinner />
          {t('setup.signIn.browser.waiting')}
        </span>
      </Heading>
      <Button autoFocus test="browser-cancel" onClick={signIn.cancelBrowser}>
        {t('common.cancel')}
      </Button>
    </>
  )
}

function Heading({ title, children }: { title: string; children: ReactNode }) {
  // The children land in a `<p>`, so they have to be inline content.
  return (
    <header className="sign-in-head">
      <h1>{title}</h1>
      <p>{children}</p>
    </header>
  )
}

interface ProviderProps {
  provider: SignInProvider
  look?: 'primary'
  onClick: () => void
}

function Provider({ provider, look, onClick }: ProviderProps) {
  // The provider's name also serves as the test id and ends the message key: `google` gives
  // `setup.signIn.choose.google`. A new provider needs that message, too.
  const Logo = PROVIDER_LOGOS[provider]
  return (
    <Button look={look} test={provider} onClick={onClick}>
      <Logo />
      {t(`setup.signIn.choose.${provider}`)}
    </Button>
  )
}

interface FormProps {
  /**
   * Enter calls this even while the button is disabled, so the action has to check the entry and a
   * running call for itself.
   */
  onSubmit: () => void
  test?: string
  children: ReactNode
}

function Form({ onSubmit, test, children }: FormProps) {
  // Without `preventDefault` a submit would load the page anew and lose what was typed. On Enter
  // it also holds back the browser's own submit, so `onSubmit` runs once.
  const submit = (event: SyntheticEvent) => {
    event.preventDefault()
    onSubmit()
  }
  // The browser's own Enter does nothing while the button is grey, and then nobody says why it is.
  const enter = (event: KeyboardEvent) => {
    // The Enter that settles a word in an input method, as in Japanese, belongs to the text and
    // sends nothing.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    // Enter on the eye button or on a link in the form has to press that button instead.
    if (event.target instanceof HTMLInputElement) submit(event)
  }
  return (
    <form className="sign-in-group" data-test={test} noValidate onSubmit={submit} onKeyDown={enter}>
      {children}
    </form>
  )
}

interface SubmitProps {
  signIn: SignIn
  allowed: boolean
  label: MessageKey
  busyLabel: MessageKey
  test: string
}

function Submit({ signIn: { busy, step }, allowed, label, busyLabel, test }: SubmitProps) {
  // `busy` names the step that made the call. With `busy` and `step` both `email`, the button
  // shows its busy label. If the person goes to `choose` meanwhile, the button there keeps its
  // plain label, but is disabled until the answer comes.
  const mine = busy === step
  return (
    <Button
      type="submit"
      // Among the ways to sign in, Google stands first.
      look={step === 'choose' ? 'plain' : 'primary'}
      test={test}
      disabled={!allowed || (busy !== null && !mine)}
      busy={mine}
    >
      {t(mine ? busyLabel : label)}
    </Button>
  )
}

interface AddressProps {
  value: string
  onChange: (value: string) => void
  placeholder?: string
  autoFocus?: boolean
  test: string
}

function AddressField({ onChange, placeholder, test, ...rest }: AddressProps) {
  // `rest` holds `value` and `autoFocus`. A `placeholder` changes only the hint; the accessible
  // name stays the same.
  return (
    <input
      className="input"
      type="text"
      inputMode="email"
      autoComplete="email"
      autoCapitalize="off"
      spellCheck={false}
      placeholder={placeholder ?? t('setup.signIn.field.email')}
      aria-label={t('setup.signIn.field.email')}
      data-test={test}
      onChange={(event) => onChange(event.target.value)}
      {...rest}
    />
  )
}

/** The next code replaces a refused one, without a press on the field. */
function CodeField({ signIn, test }: { signIn: SignIn; test: string }) {
  const { code, busy, error, resent } = signIn
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => {
    // Other errors, such as a new password that is too short, leave the focus where it is. Each
    // call clears `error` and `resent` first, so a second refusal runs this effect again.
    if (!error?.ofCode && !resent) return
    field.current?.focus()
    // The first digit typed then overwrites the whole old code.
    field.current?.select()
  }, [error, resent])
  // No `maxLength`: at 6 it would cut a pasted "123-456" to "123-45", and `typeCode` would find
  // five digits. The field is read-only during a call, as a disabled one couldn't hold the focus.
  return (
    <input
      ref={field}
      // biome-ignore lint/a11y/noAutofocus: the step is there to take this code.
      autoFocus
      className="input code-field"
      type="text"
      inputMode="numeric"
      autoComplete="one-time-code"
      spellCheck={false}
      placeholder={'0'.repeat(CODE_LENGTH)}
      aria-label={t('setup.signIn.code.title')}
      readOnly={busy !== null}
      value={code}
      data-test={test}
      onChange={(event) => signIn.typeCode(event.target.value)}
    />
  )
}

function StepError({ signIn: { error, resent } }: { signIn: SignIn }) {
  // An error goes before the note about a new code. With neither, `resent` is `false`, which React
  // draws as nothing.
  if (error) return <ErrorLine test="sign-in-error">{error.message}</ErrorLine>
  return (
    resent && (
      <p className="sign-in-note" role="status" data-test="code-resent">
        {t('setup.signIn.code.resent')}
      </p>
    )
  )
}

const ErrorLine = ({ test, children }: { test: string; children: ReactNode }) => (
  <p className="sign-in-error" role="alert" data-test={test}>
    {children}
  </p>
)

function Link({ test, ...rest }: ComponentProps<'button'> & { test: string }) {
  // Inside a form a button submits unless its type says otherwise, and the link that sends a reset
  // code stands inside the password form.
  return <button type="button" className="sign-in-link" data-test={test} {...rest} />
}
