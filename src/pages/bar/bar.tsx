import './bar.css'
import { useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { READY_VIEW } from '../../shared/ipc'
import type { BarToast, BarToastKind, BarView } from '../../shared/records/bar'
import { ravvel } from '../kit/bridge'
import { Icon, type IconName } from '../kit/icons'
import { BarPill, PILL_STATES, type PillButton, type PillState, readingStatus } from './pill'
import { useThinkProgress } from './think-progress'

export function Bar() {
  const [view, setView] = useState<BarView>(READY_VIEW)
  // Drawn at once: a level belongs in the very next frame.
  useEffect(() => ravvel.bar.onView((next) => flushSync(() => setView(next))), [])
  const state = PILL_STATES[view.phase]
  const { over, open, tip, setTip, area } = useLauncher(state)
  const progress = useThinkProgress(view.phase)
  const justReady = useJustReady(state)
  const { toast, preview } = view

  // A notice that goes from under the pointer tells nobody that the pointer left it.
  useEffect(() => {
    if (!toast && !over) ravvel.bar.setInteractive(false)
  }, [toast, over])

  return (
    <div className="bar" style={{ background: preview?.backdrop }}>
      <Toast
        toast={toast}
        onEnter={() => ravvel.bar.setInteractive(true)}
        onLeave={() => over || ravvel.bar.setInteractive(false)}
      />
      <div className="pill-area" {...area}>
        <BarPill
          {...view}
          state={state}
          justReady={justReady}
          progress={progress}
          tip={preview?.tip ?? tip}
          onTip={setTip}
          open={preview?.open ?? open}
          onPress={(button) => ravvel.bar.act(actionOf(button, view))}
        />
      </div>
    </div>
  )
}

/** What a button of the pill asks of the application. */
function actionOf(button: PillButton, { read }: Pick<BarView, 'read'>): string {
  if (button === 'more') return 'open'
  if (button === 'play') return read && readingStatus(read) === 'paused' ? 'resume' : 'pause'
  return button
}

const OPEN_AFTER_MS = 150

/** The resting pill opens under a pointer that stays; the window takes clicks while the pointer is there. */
function useLauncher(state: PillState) {
  const [over, setOver] = useState(false)
  const [open, setOpen] = useState(false)
  const [tip, setTip] = useState<string | null>(null)
  const idle = state === 'idle'

  useEffect(() => {
    if (!over) return
    const timer = setTimeout(() => setOpen(true), OPEN_AFTER_MS)
    return () => clearTimeout(timer)
  }, [over])
  useEffect(() => {
    if (!idle) setOpen(false)
  }, [idle])
  // A button that goes from under the pointer tells nobody that the pointer left it.
  useEffect(() => setTip(null), [state])

  return {
    over,
    open: open && idle,
    tip,
    setTip,
    area: {
      onPointerEnter() {
        setOver(true)
        ravvel.bar.setInteractive(true)
      },
      onPointerLeave() {
        setOver(false)
        setOpen(false)
        setTip(null)
        ravvel.bar.setInteractive(false)
      },
    },
  }
}

const READY_RING_MS = 260

/** True for a moment when the microphone has begun to listen. */
function useJustReady(state: PillState): boolean {
  const before = useRef(state)
  const [ready, setReady] = useState(false)
  useEffect(() => {
    const began = before.current === 'prep' && state === 'listen'
    before.current = state
    setReady(began)
    if (!began) return
    const timer = setTimeout(() => setReady(false), READY_RING_MS)
    return () => clearTimeout(timer)
  }, [state])
  return ready
}

const TOAST_ICONS: Partial<Record<BarToastKind, IconName>> = {
  noMic: 'micOff',
  cancelled: 'discarded',
  noSelection: 'textSelect',
  learned: 'bookPlus',
}

interface ToastProps {
  toast: BarToast | null
  onEnter: () => void
  onLeave: () => void
}

/** Keeps its last words while it fades. */
function Toast({ toast, onEnter, onLeave }: ToastProps) {
  const [last, setLast] = useState(toast)
  if (toast && toast !== last) setLast(toast)
  const shown = toast ?? last
  if (!shown) return null
  const icon = TOAST_ICONS[shown.kind]
  return (
    <div
      className="bar-toast"
      role="status"
      data-kind={shown.kind}
      data-shown={toast !== null || undefined}
      inert={toast === null}
      onPointerEnter={onEnter}
      onPointerLeave={onLeave}
    >
      {icon && <Icon name={icon} size={15} />}
      <span>{shown.text}</span>
      {shown.action && (
        <button type="button" onClick={() => ravvel.bar.act(shown.action!.does)}>
          {shown.action.label}
        </button>
      )}
    </div>
  )
}
