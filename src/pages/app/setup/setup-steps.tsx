/*
 * Shows one setup step at a time and carries the person between steps. The step number belongs to
 * the parent: buttons, dots, the left arrow and the test hook all end in `go`, which does the work
 * due on leaving a step and then calls `onStep`. The sources that several steps need, such as
 * permissions, key and practices, are held here, so they outlive the single step and reach it as
 * props. Dots and step counts are worked out from the same number.
 */
import './setup.css'
import { type ComponentType, useEffect, useEffectEvent, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import { analytics } from '../../kit/analytics'
import { ravvel } from '../../kit/bridge'
import { IconButton } from '../../kit/controls'
import { useLive } from '../../kit/live'
import { WindowControls } from '../../kit/window-controls'
import { AccessStep } from './access-step'
import { KeyStep } from './key-step'
import { ListenStep } from './listen-step'
import { MicrophoneStep } from './microphone-step'
import { NotesStep } from './notes-step'
import { PracticeStep } from './practice-step'
import { ReadyStep } from './ready-step'
import type { StepProps } from './step-view'
import { dotsOf, progressOf, STEP, screenOf, stepBefore, stepEvents } from './steps'
import { useDictationKey } from './use-dictation-key'
import { useOtherApps } from './use-other-apps'
import { usePractices } from './use-practices'
import { WelcomeStep } from './welcome-step'

declare global {
  interface Window {
    /** Test runs go to any step at once. */
    __ravvelSetupGo?: (step: number) => void
  }
}

/**
 * The wrappers are made once, outside any render. Created inside `SetupSteps` they would be new
 * component types every time, and React would remount the practice and lose its state.
 */
const VIEWS: Record<number, ComponentType<StepProps>> = {
  [STEP.welcome]: WelcomeStep,
  [STEP.microphone]: MicrophoneStep,
  [STEP.accessibility]: AccessStep,
  [STEP.keyTest]: KeyStep,
  [STEP.email]: (props) => <PracticeStep key="email" kind="email" {...props} />,
  [STEP.list]: (props) => <PracticeStep key="list" kind="list" {...props} />,
  [STEP.listen]: ListenStep,
  [STEP.notes]: NotesStep,
  [STEP.ready]: ReadyStep,
}

interface Props {
  step: number
  onStep: (step: number) => void
}

/** The steps of the first run, one at a time, under the dots that show how far it is. */
export function SetupSteps({ step: wanted, onStep }: Props) {
  const isMac = ravvel.platform === 'darwin'
  // The accessibility step exists on the Mac only, so elsewhere a wish for it shows the key test.
  // The parent's number isn't changed; everything below must use `step` and not `wanted`.
  const step = wanted === STEP.accessibility && !isMac ? STEP.keyTest : wanted
  const permissions = useLive(ravvel.permissions.get, { pushes: ravvel.permissions.onChanged })
  const dictationKey = useDictationKey()
  const practices = usePractices()
  const otherApps = useOtherApps()
  const [isBusy, setBusy] = useState(false)
  useStepCount(step, isMac)

  function go(next: number) {
    // Bringing over belongs to leaving the welcome step forwards, by whichever control that
    // happens.
    if (step === STEP.welcome && next > step) otherApps.bringOver()
    if (step === STEP.list && next === STEP.email) practices.leaveList()
    // A step may be left while it still holds the keys, and without this the left arrow would stay
    // off on the next one.
    setBusy(false)
    onStep(next)
  }
  function back() {
    if (step === STEP.welcome) return
    // Until the permissions have loaded there is no value, and both count as not granted. Back
    // then stops at the permission steps instead of passing them.
    const { microphone, accessibility } = permissions.value ?? {}
    const granted = { microphone: microphone === 'granted', access: accessibility === 'granted' }
    go(stepBefore(step, isMac, granted))
  }
  // The hook on `window` is set once, yet through the effect event it runs the `go` of the latest
  // render, with the current `step` in its checks.
  const jump = useEffectEvent(go)
  useEffect(() => {
    window.__ravvelSetupGo = (next) => jump(next)
  }, [])
  useLeftArrow(back, !isBusy)

  // The `!` relies on every step number having an entry in `VIEWS`; a number without one would
  // make React throw here.
  const View = VIEWS[step]!
  return (
    <div className="setup" data-step={step} data-platform={ravvel.platform}>
      <header className="top-bar">
        <IconButton
          icon="chevronLeft"
          label={t('common.back')}
          test="back"
          disabled={step === STEP.welcome}
          onClick={back}
        />
        <Dots step={step} isMac={isMac} onStep={go} />
        <WindowControls maximizable={false} />
      </header>
      <main>
        <View {...{ go, permissions, dictationKey, practices, otherApps, setBusy }} />
      </main>
    </div>
  )
}

function Dots({ step, isMac, onStep }: Props & { isMac: boolean }) {
  // `progressOf` counts from 1 and `place` from 0, hence the `+ 1` below. The furthest point only
  // grows: someone who reached 6 and goes back to 4 can still press dots 5 and 6, but not 7. It
  // lives in a ref, so it starts again from the current step when `SetupSteps` is mounted anew, as
  // after a new sign-in.
  const current = progressOf(step, isMac)
  const furthest = useRef(current)
  furthest.current = Math.max(furthest.current, current)
  return (
    <nav className="setup-dots" aria-label={t('setup.dots.label')}>
      {dotsOf(isMac).map((dot, place) => {
        const isCurrent = place + 1 === current
        return (
          <button
            key={dot}
            type="button"
            aria-label={t('setup.dots.step', { n: place + 1 })}
            aria-current={isCurrent ? 'step' : undefined}
            data-test={`dot-${dot}`}
            disabled={isCurrent || place + 1 > furthest.current}
            onClick={() => onStep(dot)}
          />
        )
      })}
    </nav>
  )
}

/** Counts each step that shows, and those that were passed on the way. */
function useStepCount(step: number, isMac: boolean): void {
  // `null` means that no step has been counted yet, so the first one has no predecessor to report
  // as completed or skipped. The ref moves on only after the events are sent, because `stepEvents`
  // needs the old step to know what was passed.
  const last = useRef<number | null>(null)
  useEffect(() => {
    if (step === last.current) return
    for (const event of stepEvents(last.current, step, isMac))
      analytics.track('onboarding_step', { ...event })
    analytics.screen(screenOf(step))
    last.current = step
  }, [step, isMac])
}

/** Where the left arrow has work of its own. */
const USES_ARROWS = 'input, textarea, [contenteditable], [role="menu"], .key-hint[aria-describedby]'

function useLeftArrow(back: () => void, isOn: boolean): void {
  // The listener is added once, while `act` reads the latest `back` and `isOn`. Arrows with a
  // modifier are left alone, since they may be shortcuts of the system or the browser.
  const act = useEffectEvent((event: KeyboardEvent) => {
    const { key, target, altKey, ctrlKey, metaKey, shiftKey } = event
    if (!isOn || key !== 'ArrowLeft' || altKey || ctrlKey || metaKey || shiftKey) return
    // A target such as the document has no `closest`; the optional call then gives `undefined`,
    // and the arrow still means Back.
    if (!(target as Element).closest?.(USES_ARROWS)) back()
  })
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => act(event)
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [])
}
