import { ONBOARDING_STEPS } from '../../kit/analytics-events'

/** The steps by their number, which stays the same wherever a step is left out. */
export const STEP = {
  welcome: 0,
  microphone: 1,
  accessibility: 2,
  keyTest: 3,
  email: 4,
  list: 5,
  listen: 6,
  notes: 7,
  ready: 8,
} as const

/** Only Macs ask for Accessibility. The second practice is an extra of the first, without a dot of its own. */
export const dotsOf = (isMac: boolean): number[] => (isMac ? [0, 1, 2, 3, 4, 6, 7, 8] : [0, 1, 3, 4, 6, 7, 8])

/** How far a step is, from 1. */
export const progressOf = (step: number, isMac: boolean): number =>
  dotsOf(isMac).indexOf(step === STEP.list ? STEP.email : step) + 1

/** The step before; those that would only pass on by themselves are left out. */
export function stepBefore(step: number, isMac: boolean, granted: { microphone: boolean; access: boolean }) {
  let before = step === STEP.list ? STEP.email : (dotsOf(isMac)[progressOf(step, isMac) - 2] ?? STEP.welcome)
  if (before === STEP.accessibility && granted.access) before = STEP.microphone
  return before === STEP.microphone && granted.microphone ? STEP.welcome : before
}

export interface StepEvent {
  step: string
  index: number
  action: 'viewed' | 'completed' | 'skipped'
}

/** What is counted when the person comes from one step to another; null is before the first. */
export function stepEvents(from: number | null, to: number, isMac: boolean): StepEvent[] {
  const event = (step: number, action: StepEvent['action']) => ({
    step: ONBOARDING_STEPS[step]!,
    index: progressOf(step, isMac),
    action,
  })
  const passed = from === null ? [] : dotsOf(isMac).filter((step) => step > from && step < to)
  const isForward = from !== null && to > from
  return [
    ...(isForward ? [event(from, 'completed'), ...passed.map((step) => event(step, 'skipped'))] : []),
    event(to, 'viewed'),
  ]
}

export const screenOf = (step: number): string => `onboarding/${ONBOARDING_STEPS[step]}`
