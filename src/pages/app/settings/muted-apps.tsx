/*
 * Lets the person pick the applications whose calls aren't announced. The muted ids belong to the
 * parent: a chip or an option hands it a whole new list, and what is drawn follows from what comes
 * back. Kept here are just the query and whether the list is open. The focus moves between the
 * field and the options by the arrow keys, and the list closes when a click or the focus lands
 * outside the picker.
 */
import './muted-apps.css'
import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import { type MeetingApp, meetingAppName, meetingApps } from '../../../shared/notes/meeting-apps'
import { ravvel } from '../../kit/bridge'
import { IconButton } from '../../kit/controls'
import { Icon } from '../../kit/icons'
import { useLayerKeys } from '../../kit/layers'

interface Props {
  /** The ids of the applications whose calls aren't announced. */
  muted: string[]
  disabled: boolean
  /**
   * It gets the complete new list, not the one id that changed.
   */
  onChange: (muted: string[]) => void
}

/**
 * These categories decide the order of the groups. An application of another category would not
 * appear in the menu, even if it matches the query.
 */
const GROUPS = [
  ['conferencing', 'settings.notifications.group.conferencing'],
  ['browser', 'settings.notifications.group.browsers'],
] as const

/** The muted applications as chips, and a field that finds more. */
export function MutedApps({ muted, disabled, onChange }: Props) {
  const [open, setOpen] = useState(false)
  const [query, setQuery] = useState('')
  const picker = useRef<HTMLDivElement>(null)
  const input = useRef<HTMLInputElement>(null)
  // The ids tie the field to its label and to the menu for assistive technology, and they stay
  // unique if the component is on the page twice.
  const [label, menu] = [useId(), useId()]
  const apps = meetingApps(ravvel.platform)
  // An id that is muted is taken out, and another goes to the end, so the chips stand in the order
  // in which they were added. The old array is left untouched.
  const toggle = (id: string) =>
    onChange(muted.includes(id) ? muted.filter((it) => it !== id) : [...muted, id])

  useEffect(() => {
    if (!open) return
    // The chips, the field and the button with the chevron are within the picker and don't count
    // as outside. If they did, pressing the chevron would close the list and the click that
    // follows would open it again.
    const outside = ({ target }: Event) => !picker.current?.contains(target as Node) && setOpen(false)
    // A press of the pointer covers mouse and touch, and focusin covers leaving by the Tab key.
    const events = ['pointerdown', 'focusin']
    // Listening in the capture phase gets the event before an element further in could stop it.
    for (const event of events) window.addEventListener(event, outside, true)
    return () => {
      // A listener is removed only with the same function and the same capture flag that it was
      // added with.
      for (const event of events) window.removeEventListener(event, outside, true)
    }
  }, [open])

  return (
    <div className="muted-apps" data-disabled={disabled || undefined} data-test="notif-mute-section">
      <p id={label}>{t('settings.notifications.muteLabel')}</p>
      <div ref={picker} className="app-picker">
        {/* biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: it only makes the field easier to hit. */}
        <div
          className="app-picker-field"
          data-test="notif-app-picker-trigger"
          onClick={({ target }) => !(target as Element).closest('button') && input.current?.focus()}
        >
          {muted.map((id) => (
            <span key={id} className="app-chip" data-test={`silenced-app-${id}`}>
              {meetingAppName(id)}
              <IconButton
                icon="close"
                label={t('settings.notifications.unmuteApp', { app: meetingAppName(id) })}
                disabled={disabled}
                test={`unsilence-${id}`}
                onClick={() => toggle(id)}
              />
            </span>
          ))}
          <input
            ref={input}
            role="combobox"
            aria-labelledby={label}
            aria-expanded={open}
            aria-controls={menu}
            autoComplete="off"
            spellCheck={false}
            disabled={disabled}
            placeholder={t(
              muted.length
                ? 'settings.notifications.addAppPlaceholder'
                : 'settings.notifications.selectAppsPlaceholder',
            )}
            value={query}
            data-test="notif-app-picker-input"
            onFocus={() => setOpen(true)}
            onClick={() => setOpen(true)}
            onKeyDown={(event) => event.key === 'ArrowDown' && focusOption(event, picker.current, 0)}
            onChange={(event) => {
              // The list is filtered from this text in the next render.
              setQuery(event.target.value)
              // The field may still have the focus after the list was closed, and then no focus
              // event would open it for the new query.
              setOpen(true)
            }}
          />
          <IconButton
            icon="chevronDown"
            label={t(open ? 'settings.notifications.closeAppList' : 'settings.notifications.openAppList')}
            disabled={disabled}
            onClick={() => setOpen(!open)}
          />
        </div>
        {open && !disabled && (
          <AppMenu
            id={menu}
            apps={matching(apps, query)}
            muted={muted}
            onToggle={(id) => {
              // The list stays open after a pick, so several applications can be muted in a row.
              toggle(id)
              // Without this, the list would remain narrowed to the application that was just
              // picked.
              setQuery('')
            }}
            onClose={() => {
              // The option that has the focus goes. In this order: the field opens the list when it gets the focus.
              input.current?.focus()
              setOpen(false)
            }}
          />
        )}
      </div>
    </div>
  )
}

/**
 * The query is sought in the name and in the id, without regard to case. The line break keeps a
 * match from running from the end of one into the start of the other: "Zoom" and "us.zoom" aren't
 * found by "zoomus". A blank query keeps all applications.
 */
function matching(apps: readonly MeetingApp[], query: string): MeetingApp[] {
  const wanted = query.trim().toLowerCase()
  return apps.filter(({ bundleId, name }) => `${name}\n${bundleId}`.toLowerCase().includes(wanted))
}

interface MenuProps {
  id: string
  apps: MeetingApp[]
  muted: string[]
  onToggle: (id: string) => void
  onClose: () => void
}

/**
 * The menu is mounted just while it is open, so its handling of the layer's keys lasts as long as
 * it is shown. It knows nothing of the query and gets the applications already filtered.
 */
function AppMenu({ id, apps, muted, onToggle, onClose }: MenuProps) {
  useLayerKeys(onClose)
  return (
    <div
      id={id}
      className="app-picker-menu"
      role="listbox"
      aria-multiselectable="true"
      tabIndex={-1}
      data-test="notif-app-picker-menu"
      onKeyDown={(event) => {
        // Other keys give undefined and keep what the browser does with them, such as Enter
        // pressing the focused option.
        const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
        if (step) focusOption(event, event.currentTarget, step)
      }}
    >
      {apps.length === 0 && <p>{t('settings.notifications.noMatchingApps')}</p>}
      {GROUPS.map(([category, heading]) => {
        // A group without a match is left out together with its heading.
        const own = apps.filter((app) => app.category === category)
        if (!own.length) return null
        return (
          // biome-ignore lint/a11y/useSemanticElements: a list box knows no fieldset.
          <div key={category} role="group" aria-label={t(heading)}>
            <h3>{t(heading)}</h3>
            {own.map(({ bundleId, name }) => (
              <button
                key={bundleId}
                type="button"
                role="option"
                tabIndex={-1}
                aria-selected={muted.includes(bundleId)}
                data-test={`notif-app-opt-${bundleId}`}
                onClick={() => onToggle(bundleId)}
              >
                {name}
                {muted.includes(bundleId) && <Icon name="check" />}
              </button>
            ))}
          </div>
        )
      })}
    </div>
  )
}

/** Goes to the next option, or to the first with a step of 0. */
function focusOption(event: KeyboardEvent, within: HTMLElement | null, step: number): void {
  // Otherwise the arrow key would also scroll the list or move the cursor in the field.
  event.preventDefault()
  const options = [...(within?.querySelectorAll<HTMLElement>('[role="option"]') ?? [])]
  // If no option has the focus, indexOf gives -1. From the field, a step of 0 leaves -1, which the
  // next line raises to 0, the first option.
  const place = options.indexOf(document.activeElement as HTMLElement) + step
  // The place is held within the list, so the focus stops at both ends instead of going round:
  // with five options, 4 + 1 is brought back to 4. Without options the place becomes -1, there is
  // no element, and the focus stays where it is.
  options[Math.min(Math.max(place, 0), options.length - 1)]?.focus()
}
