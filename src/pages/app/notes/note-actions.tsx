/*
 * Carries out what is chosen in a note's menu. Some actions run at once and report by a message or
 * by changing the page, sharing is passed to the caller, and the others first ask in a dialog. For
 * those, act stores the request and the hook returns the matching dialog, which the caller has to
 * draw. One request is held at a time.
 */
import { type ReactNode, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { NoteFolder } from '../../../shared/records/notes'
import { ravvel } from '../../kit/bridge'
import type { App } from '../app'
import { MoveToFolderDialog } from './folder-dialogs'
import { DeleteNoteDialog, RenameNoteDialog } from './note-dialogs'
import { SendToPanel } from './send/send-to-panel'
import type { Messages } from './use-message'

/** What can be done with a note from its menus. */
export type NoteAction =
  | 'share'
  | 'link'
  | 'listen'
  | 'move'
  | 'rename'
  | 'delete'
  | 'slack'
  | 'notion'
  | 'hubspot'
  | 'linear'
  | 'export'
  | 'copyEnhanced'

/** A note as its menu knows it, in the list or open. */
export interface Subject {
  id: string
  title: string
  folderId: string | null
}

interface Needs extends Messages {
  app: App
  folders: NoteFolder[]
  folderCounts: Record<string, number>
  onShare: (id: string) => void
  onDeleted: (id: string) => void
}

/**
 * Has to match what the last branch of act leaves over: an action added to NoteAction without a
 * branch there fails the type check. The whole note is kept because the dialogs need more than its
 * id.
 */
type Asked = { note: Subject; action: 'rename' | 'move' | 'delete' | 'slack' | 'notion' | 'hubspot' }

/** Does what the menus of notes offer, with the dialogs that this takes. */
export function useNoteActions({ app, folders, folderCounts, onShare, onDeleted, say, attempt }: Needs) {
  const [asked, setAsked] = useState<Asked | null>(null)
  const close = () => setAsked(null)

  // From the menu only 'link' and 'linear' come here directly. 'slack' arrives by way of the
  // panel, when someone chooses to copy instead.
  async function send(id: string, to: 'slack' | 'linear' | 'link') {
    const sent = await attempt(ravvel.notes.send(id, to), t('notes.error.sendNote'))
    if (sent) say({ text: sent.message, ok: true })
  }
  async function copyWriteup(id: string) {
    const copied = await attempt(ravvel.notes.copyEnhanced(id), t('notes.error.copyNotes'))
    if (copied) say({ text: copied.message, ok: true })
  }
  async function exportNote(id: string) {
    const written = await attempt(ravvel.notes.exportNote(id), t('notes.export.error.failed'))
    if (written) say({ text: exportedAs(written.path), ok: true })
  }
  async function listen(id: string) {
    const added = await attempt(ravvel.listen.addNote(id), t('notes.error.openListen'))
    // The listening page is opened at the id that adding the note returned, not at the note's own.
    if (added) app.go('listen', added.id)
  }

  function act(action: NoteAction, note: Subject): void {
    const { id } = note
    // Takes away the message of an earlier action, which could be mistaken for the result of this
    // one.
    say(null)
    if (action === 'share') onShare(id)
    else if (action === 'link' || action === 'linear') send(id, action)
    else if (action === 'copyEnhanced') copyWriteup(id)
    else if (action === 'export') exportNote(id)
    else if (action === 'listen') listen(id)
    else setAsked({ note, action })
  }

  function dialog({ note, action }: Asked): ReactNode {
    if (action === 'rename') return <RenameNoteDialog note={note} onClose={close} />
    if (action === 'move')
      return <MoveToFolderDialog note={note} folders={folders} counts={folderCounts} onClose={close} />
    if (action === 'delete')
      return (
        <DeleteNoteDialog
          note={note}
          onClose={close}
          onDeleted={() => {
            // The dialog goes first, so that no request still points at a deleted note when the
            // caller moves on.
            close()
            onDeleted(note.id)
          }}
        />
      )
    return (
      <SendToPanel
        provider={action}
        note={note}
        onClose={close}
        onSent={(target) => {
          close()
          say({ text: t('notes.sendTo.toast.sent', { target }), ok: true })
        }}
        onCopyInstead={
          action === 'slack'
            ? () => {
                // Closes the panel before sending, so that the message isn't said behind it. Other
                // tools get no such way out.
                close()
                send(note.id, 'slack')
              }
            : undefined
        }
      />
    )
  }

  return { act, dialog: asked && dialog(asked) }
}

function exportedAs(path: string): string {
  // The ending decides, in capitals or not: "Plan.PDF" is told as a PDF. Whatever is neither PDF
  // nor DOCX is told as Markdown.
  if (/\.pdf$/i.test(path)) return t('notes.export.toast.pdf')
  return t(/\.docx$/i.test(path) ? 'notes.export.toast.docx' : 'notes.export.toast.markdown')
}
