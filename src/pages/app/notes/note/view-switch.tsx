/*
 * Draws the two tabs that switch a note between the person's own text and its write-up, with a
 * menu of shapes and actions under the second tab. The mode and the template live in the `WriteUp`
 * that is passed in; only whether the menu is open is kept here. A choice in the menu closes it
 * first and then starts a new write-up or copies the present one. What comes of a new write-up
 * returns through the same `WriteUp`.
 */
import './view-switch.css'
import { useRef, useState } from 'react'
import { t } from '../../../../shared/i18n'
import { ravvel } from '../../../kit/bridge'
import { Icon } from '../../../kit/icons'
import { Menu, MenuItem, MenuRule, type Point } from '../../../kit/menu'
import type { OpenNote } from '../open-note'
import { NOTE_TEMPLATES } from './templates'
import type { NoteViewMode, WriteUp } from './use-write-up'

interface Props {
  open: OpenNote
  writeUp: WriteUp
}

/** Goes between the person's own notes and the write-up, whose shape hangs in a menu under it. */
export function NoteViewSwitch({ open, writeUp }: Props) {
  const { mode, setMode, template } = writeUp
  const [choosing, setChoosing] = useState(false)
  const enhanced = useRef<HTMLButtonElement>(null)
  const show = (wanted: NoteViewMode) => {
    // The write-up's tab opens the menu only when it is already the chosen one. Coming from the
    // own notes, the first press shows the write-up, the second opens the menu and the third
    // closes it. Going to the own notes closes it as well.
    setChoosing(wanted === 'enhanced' && mode === 'enhanced' && !choosing)
    setMode(wanted)
  }
  // Relies on each template id having an entry in `NOTE_TEMPLATES`, as the tab's label is read
  // from it.
  const shape = NOTE_TEMPLATES.find(([id]) => id === template)!
  return (
    <div
      className="view-switch"
      role="tablist"
      aria-label={t('notes.view.ariaLabel')}
      data-test="note-view-switch"
    >
      <button
        type="button"
        role="tab"
        aria-selected={mode === 'raw'}
        aria-label={t('notes.meta.myNotes')}
        title={t('notes.meta.myNotes')}
        data-test="view-my-notes"
        onClick={() => show('raw')}
      >
        <Icon name="pencil" size={14} />
        {mode === 'raw' && t('notes.meta.myNotes')}
      </button>
      <button
        ref={enhanced}
        type="button"
        role="tab"
        aria-selected={mode === 'enhanced'}
        aria-haspopup="menu"
        aria-expanded={choosing}
        data-test="view-enhanced"
        onClick={() => show('enhanced')}
      >
        <Icon name="sparkle" size={14} />
        {t(template === 'auto' ? 'notes.view.enhanced' : shape[1])}
        <Icon name="chevronDown" size={14} />
      </button>
      {choosing && (
        <Menu
          trigger={enhanced}
          at={startOf(enhanced.current!)}
          label={t('notes.template.heading')}
          onClose={() => setChoosing(false)}
        >
          <TemplateChoices open={open} writeUp={writeUp} onDone={() => setChoosing(false)} />
        </Menu>
      )}
    </div>
  )
}

/** Wider than its button, the menu has more room to the end of the line. */
function startOf(button: HTMLElement): Point {
  // Measured against the window when the menu is drawn: a button with its left edge at 200 and its
  // bottom at 48 puts the menu at 200, 52.
  const { left, bottom } = button.getBoundingClientRect()
  return { x: left, y: bottom + 4 }
}

/**
 * Without `enhance`, as in somebody else's note, only copying is offered. While a write-up streams
 * in, the shapes stay visible but can't be picked, with the coming one checked, and the actions
 * below them are gone.
 */
function TemplateChoices({ open, writeUp, onDone }: Props & { onDone: () => void }) {
  const { note, say, attempt } = open
  const { template, enhance, stream } = writeUp
  // Called without a shape, it repeats the present one, which is how the refresh item works.
  const write = (wanted = template) => {
    onDone()
    enhance?.(wanted)
  }
  async function copy() {
    onDone()
    // The words of the confirmation come with the answer. When there is none, nothing more is said
    // here, as `attempt` was given the text for a failure.
    const copied = await attempt(ravvel.notes.copyEnhanced(note.id), t('notes.error.copyNotes'))
    if (copied) say({ text: copied.message, ok: true })
  }
  return (
    <>
      {enhance && (
        <>
          <p className="menu-heading">{t('notes.template.heading')}</p>
          {NOTE_TEMPLATES.map(([id, label, description]) => (
            <MenuItem
              key={id}
              checked={id === template}
              disabled={stream !== null}
              test={`template-option-${id}`}
              onClick={() => write(id)}
            >
              <span className="template-choice">
                {t(label)}
                <small>{t(description)}</small>
              </span>
            </MenuItem>
          ))}
        </>
      )}
      {!stream && (
        <>
          {enhance && (
            <>
              <MenuRule />
              <MenuItem icon="refresh" test="reenhance-btn" onClick={() => write()}>
                {t('notes.enhance.reenhanceNotes')}
              </MenuItem>
            </>
          )}
          <MenuItem icon="copy" test="copy-enhanced-btn" onClick={copy}>
            {t('notes.enhance.copyEnhanced')}
          </MenuItem>
        </>
      )}
    </>
  )
}
