import './dialog.css'
import { type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { t } from '../../shared/i18n'
import { Button, IconButton } from './controls'
import type { Draft } from './draft'
import { awaitedFocus, catchFocusIn, goOnTyping } from './focus'
import { useLayerKeys } from './layers'

interface Props {
  title: string
  /** A picture over the title. */
  lead?: ReactNode
  /** Where the person is among several steps, or what the dialog is about. */
  step?: ReactNode
  /** The words on the button that only closes it; it stands before the others. */
  cancel?: string
  /** Gives it a cross in its corner, with this test id, for a dialog that asks for nothing. */
  cross?: string
  /** What is typed in it. Only `cancel` gives that up: whoever closes the dialog in another way finds it again. */
  draft?: Pick<Draft<unknown>, 'old' | 'drop'>
  footer?: ReactNode
  onClose: () => void
  onSubmit?: () => void
  test?: string
  width?: number
  children: ReactNode
}

export function Dialog(props: Props) {
  const { title, lead, step, cancel, cross, draft, footer } = props
  const { onClose, onSubmit, test, width = 480, children } = props
  const box = useRef<HTMLDivElement>(null)
  const titleId = useId()
  useLayerKeys(onClose, onSubmit)
  useFocusWithin(box, draft?.old)

  return createPortal(
    <div className="dialog-layer">
      <Scrim onPress={onClose} />
      <div
        ref={box}
        className="dialog"
        role="dialog"
        aria-modal="true"
        aria-labelledby={titleId}
        tabIndex={-1}
        data-test={test}
        style={{ width }}
      >
        {lead && <div className="dialog-lead">{lead}</div>}
        <header className="dialog-head">
          <h2 id={titleId}>{title}</h2>
          {step && <span className="dialog-step">{step}</span>}
          {cross && <IconButton icon="close" label={t('common.close')} test={cross} onClick={onClose} />}
        </header>
        <div className="dialog-body">{children}</div>
        {footer && (
          <footer className="dialog-foot">
            {cancel && (
              <Button
                test="dialog-cancel"
                onClick={() => {
                  draft?.drop()
                  onClose()
                }}
              >
                {cancel}
              </Button>
            )}
            {footer}
          </footer>
        )}
      </div>
    </div>,
    document.body,
  )
}

/** Catches presses outside whatever lies over it; a clear one leaves the page as bright as it was. */
export function Scrim({ onPress, clear = false }: { onPress: () => void; clear?: boolean }) {
  return (
    <div
      className="scrim"
      data-clear={clear || undefined}
      onPointerDown={(event) => {
        event.preventDefault()
        onPress()
      }}
    />
  )
}

const TEXT_FIELDS = 'input:not([type="hidden"], [type="file"], :disabled), textarea:not(:disabled)'

/** Screen readers leave out the dialog's name and the field when the page goes as these get the focus. */
const TOLD_MS = 100

/** What lies behind each open dialog. They may close in any order. */
const behindDialogs = new Set<HTMLElement[]>()

function updateInert(elements: HTMLElement[]): void {
  for (const it of elements) it.inert = [...behindDialogs].some((behind) => behind.includes(it))
}

/** Whoever writes goes on at once. Of anything else, screen readers say nothing until the page behind is back. */
function giveFocusBack(to: HTMLElement): void {
  if (to.matches(TEXT_FIELDS) || to.isContentEditable) to.focus()
  else catchFocusIn(TOLD_MS, to)
}

/** The page behind can't be reached while the dialog is open, and gets the focus back afterwards. */
function useFocusWithin(box: React.RefObject<HTMLElement | null>, goesOn = false) {
  // A field that focuses itself does so before any effect runs.
  const [whenDrawn] = useState(() => document.activeElement)
  useLayoutEffect(() => {
    const dialog = box.current!
    const hasFocus = dialog.contains(document.activeElement)
    const last = (hasFocus ? whenDrawn : document.activeElement) as HTMLElement | null
    // What had it may have gone with the dialog of the step before.
    const before = last?.isConnected && last !== document.body ? last : awaitedFocus()
    const behind = Array.from(document.body.children).filter(
      (it): it is HTMLElement =>
        it instanceof HTMLElement && !it.contains(dialog) && !it.matches('.window-controls'),
    )
    if (!hasFocus) {
      const field = dialog.querySelector<HTMLInputElement | HTMLTextAreaElement>(TEXT_FIELDS)
      ;(field ?? dialog).focus()
      // A name that is there already is there to be replaced.
      field?.select()
    }
    if (goesOn) goOnTyping(document.activeElement)
    const timer = setTimeout(() => {
      behindDialogs.add(behind)
      updateInert(behind)
    }, TOLD_MS)
    return () => {
      clearTimeout(timer)
      behindDialogs.delete(behind)
      updateInert(behind)
      if (before?.isConnected) giveFocusBack(before)
    }
  }, [box, whenDrawn])
}
