/*
 * Shows who can see a note and lets its owner change that. A split button opens the popover on one
 * side and copies the link on the other; ShareUnder hangs the same popover under a button from
 * elsewhere. Whoever renders the popover creates one Sharing object with useSharing and passes it
 * down, so the status line, choices, switches and link read the same state. Changes go out through
 * its update method. Whether the popover is open is kept on the open note, so code outside can
 * open it too.
 */
import './share.css'
import type { ShareVisibility } from '@ravvel/contract/notes'
import { type RefObject, useRef } from 'react'
import { t } from '../../../../shared/i18n'
import { RadioGroup } from '../../../kit/choice'
import { Button, IconButton, Toggle } from '../../../kit/controls'
import { Icon, type IconName } from '../../../kit/icons'
import { Popover } from '../../../kit/popover'
import { type OpenNote, workspaceOf } from '../open-note'
import { type Sharing, useSharing } from './use-sharing'

/**
 * Typed over the whole union, so a further visibility won't compile until it has an icon. The
 * trigger and the choices both draw from it.
 */
const ICONS: Record<ShareVisibility, IconName> = { private: 'lock', workspace: 'people', public: 'globe' }

interface ControlProps {
  open: OpenNote
  /** Who gets the note by mail, or has got it. */
  mailed?: string
}

/** Says who sees the note, and beside that copies its link with one press. */
export function ShareControl({ open, mailed }: ControlProps) {
  // The mailed text goes in through the hook because statusText and choicesFor read it from the
  // Sharing object.
  const sharing = useSharing(open, mailed)
  const trigger = useRef<HTMLButtonElement>(null)
  const { visibility, copied } = sharing
  return (
    <div className="share-split" data-test="share-split" data-visibility={visibility}>
      <Button
        ref={trigger}
        small
        icon={ICONS[visibility]}
        aria-haspopup="dialog"
        aria-expanded={open.sharing}
        test="share-trigger"
        onClick={() => open.setSharing(!open.sharing)}
      >
        {t(visibility === 'private' ? 'notes.action.share' : 'notes.visibility.shared')}
      </Button>
      <IconButton
        icon={copied ? 'check' : 'link'}
        label={t(copied ? 'notes.share.linkCopied' : 'notes.share.copyLink')}
        test="share-quick-link"
        onClick={sharing.copyLink}
      />
      {open.sharing && <SharePopover open={open} sharing={sharing} trigger={trigger} />}
    </div>
  )
}

/** For a note without the control: hangs under another button as soon as the person wants to share. */
export const ShareUnder = ({ open, trigger }: { open: OpenNote; trigger: RefObject<HTMLElement | null> }) => (
  <SharePopover open={open} sharing={useSharing(open)} trigger={trigger} />
)

interface PopoverProps {
  open: OpenNote
  sharing: Sharing
  trigger: RefObject<HTMLElement | null>
}

function SharePopover({ open, sharing, trigger }: PopoverProps) {
  // Clears the flag that the split button toggles. ShareUnder doesn't look at the flag itself, so
  // its parent has to stop rendering it once this is false.
  const close = () => open.setSharing(false)
  return (
    <Popover
      trigger={trigger}
      label={t('notes.share.heading')}
      align="end"
      width={340}
      test="share-popover"
      onClose={close}
    >
      <ShareSettings open={open} sharing={sharing} onClose={close} />
    </Popover>
  )
}

interface SettingsProps {
  open: OpenNote
  sharing: Sharing
  /**
   * Called once copyLink has resolved to something truthy. Otherwise the popover stays open.
   */
  onClose: () => void
}

function ShareSettings({ open, sharing, onClose }: SettingsProps) {
  const { mine } = open
  // Each control sends only the setting it changes, such as allowChat alone. Pressing the
  // visibility that is already chosen sends nothing.
  const { visibility, url, busy, update } = sharing
  const workspace = workspaceOf(open)
  // Others than the owner see the settings but can't change them, and the owner can't start a
  // second change while one is running. Copying the link depends on busy alone, so it is open to
  // everybody who sees this.
  const isFixed = !mine || busy
  return (
    <>
      <div>
        <h2 className="share-heading">{t('notes.share.heading')}</h2>
        <p className="share-status" role="status">
          {statusText(sharing, workspace)}
        </p>
      </div>
      <RadioGroup label={t('notes.share.heading')} className="share-choices">
        {choicesFor(sharing, workspace).map(([choice, label, about]) => (
          // biome-ignore lint/a11y/useSemanticElements: an input can't hold an icon and two lines.
          <button
            key={choice}
            type="button"
            role="radio"
            aria-checked={choice === visibility}
            disabled={isFixed}
            data-test={`share-vis-${choice}`}
            onClick={() => choice !== visibility && update({ visibility: choice })}
          >
            <Icon name={ICONS[choice]} />
            <span>
              {label}
              {about && <small>{about}</small>}
            </span>
            {choice === visibility && <Icon name="check" />}
          </button>
        ))}
      </RadioGroup>
      <ShareSwitch
        label={t('notes.share.toggle.allowChat')}
        on={sharing.allowChat}
        disabled={isFixed}
        test="share-toggle-chat"
        onChange={(allowChat) => update({ allowChat })}
      />
      <ShareSwitch
        label={t('notes.share.toggle.showTranscript')}
        on={sharing.showTranscript}
        disabled={isFixed}
        test="share-toggle-transcript"
        onChange={(showTranscript) => update({ showTranscript })}
      />
      {url && (
        <p className="share-url selectable" title={url} data-test="share-url-preview">
          {url}
        </p>
      )}
      {!mine && <p className="share-status">{t('notes.share.ownerOnlyNote')}</p>}
      <footer className="share-foot">
        {mine && (
          <Button look="quiet" disabled={busy} test="share-reset-link" onClick={sharing.reset}>
            {t('notes.share.resetLink')}
          </Button>
        )}
        <Button
          look="primary"
          disabled={busy}
          test="share-copy-link"
          onClick={async () => (await sharing.copyLink()) && onClose()}
        >
          {t('notes.share.copyLink')}
        </Button>
      </footer>
    </>
  )
}

/**
 * The toggle gets the same label through its props, so the visible words are hidden from screen
 * readers to keep them from being read twice.
 */
const ShareSwitch = (props: Parameters<typeof Toggle>[0]) => (
  <div className="share-switch">
    <span aria-hidden="true">{props.label}</span>
    <Toggle {...props} />
  </div>
)

/**
 * The mailed text counts only for a private note, where it replaces the usual status: with "Sent
 * to two people" that line is shown, but once the note is public the public status is shown
 * instead.
 */
function statusText({ visibility, mailed }: Sharing, workspace: string | undefined): string {
  if (visibility === 'public') return t('notes.share.status.public')
  if (visibility === 'private') return mailed ?? t('notes.share.status.private')
  // Only the workspace is left at this point. The name goes into the sentence when it is known,
  // and a general wording covers the rest.
  return workspace ? t('notes.share.status.workspaceNamed', { workspace }) : t('notes.share.status.workspace')
}

/**
 * The order here is the order on screen. The third entry is the small line under a choice, and
 * false leaves it out: the private choice loses its line as soon as the note has been mailed to
 * somebody.
 */
const choicesFor = (
  { mailed }: Sharing,
  workspace: string | undefined,
): Array<[choice: ShareVisibility, label: string, about: string | false]> => [
  ['private', t('notes.visibility.private'), !mailed && t('notes.newNote.voice.sub')],
  [
    'workspace',
    t('notes.share.option.workspace'),
    workspace
      ? t('notes.share.option.everyoneInNamed', { workspace })
      : t('notes.share.option.everyoneInWorkspace'),
  ],
  ['public', t('notes.share.option.public'), t('notes.share.option.publicDesc')],
]
