import './keyboard-hint.css'
import { type KeyboardEvent, type ReactNode, useEffect, useId, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { t } from '../../shared/i18n'
import { ravvel } from './bridge'
import { KeyCap, keycapText } from './controls'
import { type ExtraButton, KeyboardPicture, MousePicture } from './keyboard'
import { type KeysToFind, keycapCaption } from './keyboard-caption'
import type { Keyboard } from './keyboard-layout'
import { useLayerKeys } from './layers'
import { useLive } from './live'
import { capOfPlace } from './shortcut-keys'

interface Props extends Partial<KeysToFind> {
  /** A button of the mouse in place of keys. */
  mouse?: ExtraButton
  /** For a hint inside a control, which has the focus itself. */
  hoverOnly?: boolean
  /** What stands there: the key caps, unless something else is given. */
  children?: ReactNode
}

const OPEN_MS = 250
const CLOSE_MS = 150

/** Key caps that show where the keys lie, while the pointer or the focus is on them. */
export function KeycapHint({ keys = [], hotkey, twice, mouse, hoverOnly = false, children }: Props) {
  const [open, setOpen] = useState(false)
  const [kind, setKind] = useState<Keyboard['kind'] | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const id = useId()
  useEffect(() => () => clearTimeout(timer.current), [])

  const soon = (wanted: boolean) => () => {
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setOpen(wanted), wanted ? OPEN_MS : CLOSE_MS)
  }
  const now = (wanted: boolean) => () => {
    clearTimeout(timer.current)
    setOpen(wanted)
  }
  const hover = { onPointerEnter: soon(true), onPointerLeave: soon(false) }
  const popover = open && (
    <HintPopover id={id} narrow={mouse !== undefined} onClose={now(false)} {...hover}>
      {mouse ? (
        <MouseHint button={mouse} />
      ) : (
        <KeyboardHint find={{ keys, hotkey, twice }} kind={kind} onKind={setKind} />
      )}
    </HintPopover>
  )
  // Another hint may still be open.
  const shared = { className: 'key-hint', style: { anchorName: `--hint-${id}` }, ...hover }
  const caps = children ?? keys.map((key, place) => <KeyCap key={place}>{key}</KeyCap>)
  // Without it, a screen reader runs the caps together.
  const name = keys.map(keycapText).join(' ')
  if (hoverOnly)
    return (
      <span {...(name && { role: 'img', 'aria-label': name })} {...shared}>
        {caps}
        {popover}
      </span>
    )
  return (
    <>
      <button
        type="button"
        aria-label={name}
        aria-description={t('keycap.dialog', { key: name })}
        aria-describedby={open ? id : undefined}
        onFocus={(event) => event.target.matches(':focus-visible') && now(true)()}
        onBlur={now(false)}
        onClick={now(true)}
        onKeyDown={(event) => setKind((it) => neighbour(event, it))}
        {...shared}
      >
        {caps}
      </button>
      {popover}
    </>
  )
}

interface PopoverProps {
  id: string
  narrow: boolean
  onClose: () => void
  onPointerEnter: () => void
  onPointerLeave: () => void
  children: ReactNode
}

function HintPopover({ id, narrow, onClose, children, ...hover }: PopoverProps) {
  useLayerKeys(onClose)
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: a press in it isn't one on the control that it explains.
    <div
      id={id}
      className="key-hint-popover"
      data-narrow={narrow || undefined}
      style={{ positionAnchor: `--hint-${id}` }}
      onClick={(event) => event.stopPropagation()}
      {...hover}
    >
      {children}
    </div>,
    document.body,
  )
}

const MOUSE_TEXTS = {
  middle: 'keycap.mouse.middle',
  back: 'keycap.mouse.back',
  forward: 'keycap.mouse.forward',
} as const

const MouseHint = ({ button }: { button: ExtraButton }) => (
  <>
    <MousePicture button={button} />
    <p className="key-hint-text">{t(MOUSE_TEXTS[button])}</p>
  </>
)

const KINDS = ['macbook', 'apple', 'pc'] as const

interface KeyboardHintProps {
  find: KeysToFind
  /** The keyboard that the person looks at; null for the one they have. */
  kind: Keyboard['kind'] | null
  onKind: (kind: Keyboard['kind']) => void
}

/** The picture with its caption. On a Mac every kind of keyboard can be looked at. */
function KeyboardHint({ find, kind, onKind }: KeyboardHintProps) {
  const keyboard = shownKeyboard(useKeyboard(), kind)
  const { text, lit } = keycapCaption(find, keyboard)
  return (
    <>
      {ravvel.platform === 'darwin' && (
        <div className="key-hint-tabs" role="tablist" aria-label={t('keycap.tabs')}>
          {KINDS.map((it) => (
            <button
              key={it}
              type="button"
              role="tab"
              tabIndex={-1}
              aria-selected={it === keyboard.kind}
              data-test={`keyboard-${it}`}
              onPointerDown={(event) => event.preventDefault()}
              onClick={() => onKind(it)}
            >
              {t(`keycap.tab.${it}`)}
            </button>
          ))}
        </div>
      )}
      <KeyboardPicture keyboard={keyboard} lit={lit} />
      <p className="key-hint-text">{text}</p>
      <ul className="key-hint-places">
        {lit.map(
          ({ id, name, where }) =>
            where && (
              <li key={id}>
                {lit.length > 1 && <KeyCap>{name}</KeyCap>}
                {where}
              </li>
            ),
        )}
      </ul>
    </>
  )
}

declare global {
  interface Navigator {
    /** Only Chromium tells the layout. */
    keyboard?: { getLayoutMap(): Promise<Map<string, string>> }
  }
}

/** The person's keyboard; until it is known, the usual one of this system. */
export function useKeyboard(): Keyboard {
  const isMac = ravvel.platform === 'darwin'
  const usual: Keyboard = { kind: isMac ? 'macbook' : 'pc', layout: 'ansi' }
  const printed = useLive(printedKeys).value ?? undefined
  return { ...(useLive(ravvel.keyboard.info).value ?? usual), printed }
}

async function printedKeys(): Promise<Record<string, string>> {
  const layout = (await navigator.keyboard?.getLayoutMap()) ?? new Map<string, string>()
  // Keyboards with another script have the Latin letters, too, and shortcuts are written with those.
  const latin = [...layout].filter(([, character]) =>
    /^[\p{Script=Latin}\p{Script=Common}]$/u.test(character),
  )
  return Object.fromEntries(
    latin.flatMap(([code, character]) => {
      const place = capOfPlace(code)
      return place ? [[place, character.toUpperCase()]] : []
    }),
  )
}

function shownKeyboard(own: Keyboard, kind: Keyboard['kind'] | null): Keyboard {
  if (!kind || kind === own.kind) return own
  return { printed: own.printed, kind, layout: kind === 'pc' && own.layout === 'iso' ? 'ansi' : own.layout }
}

/** The arrow keys look at the keyboard beside the one that is shown. */
function neighbour({ key }: KeyboardEvent, kind: Keyboard['kind'] | null) {
  const step = { ArrowLeft: -1, ArrowRight: 1 }[key]
  if (!step || ravvel.platform !== 'darwin') return kind
  return KINDS[(KINDS.indexOf(kind ?? 'macbook') + step + KINDS.length) % KINDS.length]!
}
