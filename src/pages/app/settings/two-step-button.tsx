import { useState } from 'react'
import { Button } from '../../kit/controls'

interface Props {
  label: string
  /** What the second press does, in words. */
  sure?: string
  /** What it is about, where several stand below each other: a screen reader says it, too. */
  about?: string
  onSure: () => Promise<unknown>
  test: string
  sureTest: string
}

/** Asks for a second press, and forgets the first one when the person goes elsewhere. */
export function TwoStepButton({ label, sure = label, about, onSure, test, sureTest }: Props) {
  const [step, setStep] = useState<'first' | 'sure' | 'busy'>('first')
  const named = (words: string) => (about ? `${words}: ${about}` : undefined)
  if (step === 'first')
    return (
      <Button small aria-label={named(label)} test={test} onClick={() => setStep('sure')}>
        {label}
      </Button>
    )
  return (
    <Button
      autoFocus
      small
      look="danger"
      busy={step === 'busy'}
      aria-label={named(sure)}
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
