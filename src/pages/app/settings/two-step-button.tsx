import { useState } from 'react'
import { Button } from '../../kit/controls'

interface Props {
  label: string
  /** What the second press does, in words. */
  sure?: string
  onSure: () => Promise<unknown>
  test: string
  sureTest: string
}

/** Asks for a second press, and forgets the first one when the person goes elsewhere. */
export function TwoStepButton({ label, sure = label, onSure, test, sureTest }: Props) {
  const [step, setStep] = useState<'first' | 'sure' | 'busy'>('first')
  if (step === 'first')
    return (
      <Button small test={test} onClick={() => setStep('sure')}>
        {label}
      </Button>
    )
  return (
    <Button
      autoFocus
      small
      look="danger"
      busy={step === 'busy'}
      test={sureTest}
      onBlur={() => step === 'sure' && setStep('first')}
      onClick={async () => {
        setStep('busy')
        await onSure()
        setStep('first')
      }}
    >
      {sure}
    </Button>
  )
}
