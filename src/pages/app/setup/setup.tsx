import '../frame.css'
import { useEffect, useState } from 'react'
import { analytics } from '../../kit/analytics'
import { SignInGate } from '../account/sign-in-gate'
import { useAccount } from '../use-account'
import { SetupSteps } from './setup-steps'
import { STEP } from './steps'

/** The setup window. Whoever has to sign in again goes on at the step where they were. */
export function SetupFlow() {
  const account = useAccount()
  const [step, setStep] = useState<number>(STEP.welcome)
  const isSignedOut = account !== null && account.status !== 'signedIn'
  useEffect(() => {
    if (isSignedOut) analytics.screen('sign_in')
  }, [isSignedOut])

  if (!account) return null
  if (isSignedOut) return <SignInGate account={account} onSignedIn={() => {}} maximizable={false} />
  return <SetupSteps step={step} onStep={setStep} />
}
