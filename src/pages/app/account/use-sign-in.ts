import { useEffect, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { SignInAnswer, SignInProvider } from '../../../shared/records/account'
import { analytics } from '../../kit/analytics'
import { ravvel } from '../../kit/bridge'
import { readStored, writeStored } from '../../kit/storage'
import { looksLikeEmail } from './addresses'

export type Step = 'choose' | 'email' | 'code' | 'forgot' | 'reset' | 'browser'

interface SignInError {
  message: string
  /** Stands with the password; otherwise it's about the step as a whole. */
  ofPassword?: boolean
  /** The code was refused: another one takes its place. */
  ofCode?: boolean
  /** The address has no password yet: one can be set with a mailed code. */
  canSetPassword?: boolean
}

interface SignInState {
  step: Step
  email: string
  /** Digits only. */
  code: string
  password: string
  newPassword: string
  /** Where the last code went. */
  sentTo: string
  /** The step whose call is out. */
  busy: Step | null
  error: SignInError | null
  /** A new code was just sent. */
  resent: boolean
}

const START: SignInState = {
  step: 'choose',
  email: '',
  code: '',
  password: '',
  newPassword: '',
  sentTo: '',
  busy: null,
  error: null,
  resent: false,
}
const QUIET = { error: null, resent: false }

const MAILED_KEY = 'ravvel.mailedCode'
/** A code is good for an hour. */
const MAILED_MS = 3_600_000

/** Whoever closed the window to look for the mailed code finds its field again. */
function firstState(): SignInState {
  const [step, sentAt, sentTo = ''] = (readStored(MAILED_KEY) ?? '').split(' ')
  const isGood = Date.now() - Number(sentAt) < MAILED_MS
  return isGood && (step === 'code' || step === 'reset') ? { ...START, step, email: sentTo, sentTo } : START
}

export const CODE_LENGTH = 6
export const MIN_PASSWORD = 8

export type SignIn = ReturnType<typeof useSignIn>

/** The ways to sign in, one step at a time. The window leaves them when the account says that somebody is in. */
export function useSignIn(onSignedIn: () => void) {
  const [state, setState] = useState(firstState)
  const moves = useRef(0)
  const { step, email, code, password, newPassword, sentTo, busy } = state
  const change = (part: Partial<SignInState>) => setState((it) => ({ ...it, ...part }))

  function go(to: Step, part: Partial<SignInState> = {}) {
    moves.current++
    change({ ...QUIET, ...part, step: to })
    writeStored(MAILED_KEY, part.sentTo ? `${to} ${Date.now()} ${part.sentTo}` : null)
  }
  // Somebody is signed in: the page goes on without it.
  useEffect(() => () => writeStored(MAILED_KEY, null), [])

  /** One call at a time. `then` hears the answer unless the person has gone to another step meanwhile. */
  async function ask(
    call: Promise<SignInAnswer>,
    failure: string,
    then: (answer: SignInAnswer) => void,
  ): Promise<SignInAnswer> {
    const move = moves.current
    change({ ...QUIET, busy: step })
    const answer = await call.catch((): SignInAnswer => ({ ok: false, message: failure }))
    change({ busy: null })
    if (move === moves.current) then(answer)
    return answer
  }

  const signedIn = (method: SignInProvider | 'email' | 'password') => {
    analytics.track('signed_in', { method })
    onSignedIn()
  }
  const failed = (failure: string) => analytics.track('app_error', { area: 'sign_in', code: failure })
  const showError = (answer: SignInAnswer) => {
    if (answer.ok) return
    change({ error: { message: answer.message, ofCode: answer.reason?.startsWith('code_') } })
  }

  const allowed = {
    password: looksLikeEmail(email) && password.length >= MIN_PASSWORD,
    address: looksLikeEmail(email),
    code: code.length === CODE_LENGTH,
    reset: code.length === CODE_LENGTH && newPassword.length >= MIN_PASSWORD,
  }

  /** Says that what was typed can be no address; answers whether it is one. */
  function isAddress(typed: string, ofPassword = false): boolean {
    const fits = looksLikeEmail(typed)
    if (!fits && typed.trim()) {
      change({ ...QUIET, error: { message: t('workspace.auth.error.addressIncomplete'), ofPassword } })
    }
    return fits
  }

  /** Says why a password is too short to be tried; answers whether it is. */
  function isTooShort(typed: string, ofPassword: boolean): boolean {
    const short = typed !== '' && typed.length < MIN_PASSWORD
    if (short) change({ ...QUIET, error: { message: t('workspace.auth.error.passwordWeak'), ofPassword } })
    return short
  }

  async function signInWithPassword() {
    if (busy || !isAddress(email, true) || isTooShort(password, true) || !allowed.password) return
    const answer = await ask(
      ravvel.account.passwordSignIn(email.trim(), password),
      t('setup.signIn.error.signIn'),
      (it) => {
        if (it.ok) return
        const canSetPassword = it.reason === 'password_not_set'
        change({ error: { message: it.message, ofPassword: true, canSetPassword } })
      },
    )
    if (answer.ok) signedIn('password')
    else failed(answer.reason ?? 'password_failed')
  }

  /** Mails a code for the step that takes it; asked from there, it is a new one. */
  async function sendCode(takes: 'code' | 'reset') {
    const again = step === takes
    const address = again ? sentTo : email.trim()
    if (busy || !isAddress(address)) return
    const start = takes === 'code' ? ravvel.account.emailStart : ravvel.account.passwordResetStart
    const answer = await ask(start(address), t('setup.signIn.error.sendCode'), (it) => {
      if (!it.ok) showError(it)
      else if (again) change({ code: '', resent: true })
      else go(takes, { sentTo: address, code: '' })
    })
    if (!answer.ok && takes === 'code') failed('send_code_failed')
  }

  async function verify(typed = code) {
    if (typed.length !== CODE_LENGTH || busy) return
    const call = ravvel.account.emailVerify(sentTo, typed)
    const answer = await ask(call, t('setup.signIn.error.checkCode'), showError)
    if (answer.ok) signedIn('email')
    else failed('verify_failed')
  }

  async function setNewPassword() {
    if (busy || !allowed.code || isTooShort(newPassword, false) || !allowed.reset) return
    const call = ravvel.account.passwordResetComplete(sentTo, code, newPassword)
    const answer = await ask(call, t('setup.signIn.error.setPassword'), showError)
    if (answer.ok) signedIn('password')
    else failed('reset_failed')
  }

  /** Answers when the browser is done, which takes minutes: only the newest attempt counts, and no cancelled one. */
  async function signInWith(provider: SignInProvider) {
    go('browser')
    const move = moves.current
    const answer = await ravvel.account
      .signInWith(provider)
      .catch((): SignInAnswer => ({ ok: false, message: t('setup.signIn.error.startProvider') }))
    if (move !== moves.current) return
    if (answer.ok) return signedIn(provider)
    failed(`${provider}_failed`)
    go('choose', { error: { message: answer.message } })
  }

  function cancelBrowser() {
    ravvel.account.cancelSignIn()
    go('choose')
  }

  /** What is wrong with the ways above the password form stays true while the person types in it. */
  const stillWrong = step === 'choose' && !state.error?.ofPassword ? state.error : null

  return {
    ...state,
    allowed,
    go,
    signInWithPassword,
    sendCode,
    verify,
    setNewPassword,
    signInWith,
    cancelBrowser,
    typeEmail: (typed: string) => change({ email: typed, error: stillWrong }),
    typePassword: (typed: string) => change({ password: typed, error: stillWrong }),
    typeNewPassword: (typed: string) => change({ newPassword: typed, error: null }),
    /** Takes a pasted "123-456", too, and the wide digits of a Japanese keyboard. */
    typeCode(typed: string) {
      const digits = typed.normalize('NFKC').replace(/\D/g, '').slice(0, CODE_LENGTH)
      change({ ...QUIET, code: digits })
      if (step === 'code' && digits !== code) verify(digits)
    },
  }
}
