/*
 * Gives a finished note a bar of tools and shows the drawer of at most one: the transcript, the
 * questions or the mail. Which one is open is kept in two places, the transcript in the note's
 * pane and the other two in local state. The buttons, the close handlers and the jump from an
 * answer all go through show, which sets both together.
 */
import './finished-dock.css'
import '../live/live-dock.css'
import '../ask/ask.css'
import { useState } from 'react'
import { t } from '../../../../shared/i18n'
import { Button, IconButton } from '../../../kit/controls'
import { Icon } from '../../../kit/icons'
import { useLayerKeys } from '../../../kit/layers'
import { AskDrawer } from '../ask/ask-drawer'
import type { OpenNote } from '../open-note'
import { FollowUpEmail } from './follow-up'
import { Transcript } from './transcript'

/** What people want after a meeting: what was said, an answer, a mail to the others. One at a time. */
export function FinishedDock({ open }: { open: OpenNote }) {
  const { note, pane, setPane, jumpTo, ask } = open
  // Never holds the transcript, which pane alone tells.
  const [tool, setTool] = useState<'ask' | 'email' | null>(null)
  // A quoted moment opens the transcript from elsewhere, too.
  const shown = pane === 'transcript' ? 'transcript' : tool
  // Both states have to be set each time, because pane wins over tool. Opening the mail while the
  // transcript shows must put the pane back to notes, or the transcript would stay in front. With
  // null the pane becomes notes and the tool null, which closes whatever is open.
  const show = (wanted: typeof shown) => {
    setPane(wanted === 'transcript' ? 'transcript' : 'notes')
    setTool(wanted === 'transcript' ? null : wanted)
  }
  const toggle = (wanted: NonNullable<typeof shown>) => {
    // The window over the page may have asked all notes.
    if (wanted === 'ask') ask.setScope?.('note')
    // The button of the open drawer closes it: with ask shown, another ask gives null, while email
    // takes its place.
    show(shown === wanted ? null : wanted)
  }
  const close = () => show(null)
  return (
    <div className="note-dock" data-test="post-meeting-dock">
      {shown === 'transcript' && <TranscriptDrawer open={open} onClose={close} />}
      {shown === 'ask' && (
        <AskDrawer
          ask={ask}
          onClose={close}
          onSource={(ms) => {
            // The source of an answer is a moment in the transcript. Its drawer replaces the one
            // with the answer, as only one can be open, and then gets the moment to go to through
            // open.jump.
            show('transcript')
            jumpTo(ms)
          }}
        />
      )}
      {shown === 'email' && <FollowUpEmail open={open} onClose={close} />}
      <div className="finished-bar">
        {note.transcript.length > 0 && (
          <Button
            small
            look="quiet"
            icon="speech"
            aria-expanded={shown === 'transcript'}
            test="post-transcript-toggle"
            onClick={() => toggle('transcript')}
          >
            {t(shown === 'transcript' ? 'notes.transcript.hide' : 'notes.transcript.show')}
          </Button>
        )}
        <Button
          small
          look="quiet"
          icon="sparkle"
          aria-expanded={shown === 'ask'}
          test="ask-drawer-toggle"
          onClick={() => toggle('ask')}
        >
          {t('notes.ask.drawer.title')}
        </Button>
        <Button
          small
          look="quiet"
          icon="mail"
          aria-expanded={shown === 'email'}
          test="write-followup-email"
          onClick={() => toggle('email')}
        >
          {t('notes.followUp.writeButton')}
        </Button>
      </div>
      <p className="ai-disclaimer" data-test="ai-disclaimer">
        {t('notes.aiDisclaimer')}
      </p>
    </div>
  )
}

/**
 * A component of its own so that useLayerKeys runs only while the drawer is there. Called in
 * FinishedDock, the hook would run with the drawer closed as well, since hooks can't be called
 * conditionally.
 */
function TranscriptDrawer({ open, onClose }: { open: OpenNote; onClose: () => void }) {
  useLayerKeys(onClose)
  return (
    <section
      className="dock-drawer transcript-drawer"
      aria-label={t('notes.pane.transcript')}
      data-test="post-transcript-drawer"
    >
      <header className="drawer-head">
        <Icon name="speech" />
        <h2>{t('notes.pane.transcript')}</h2>
        <IconButton
          icon="close"
          label={t('notes.transcript.close')}
          test="close-transcript"
          onClick={onClose}
        />
      </header>
      <div className="drawer-body">
        <Transcript note={open.note} jump={open.jump} canName={open.mine} />
      </div>
    </section>
  )
}
