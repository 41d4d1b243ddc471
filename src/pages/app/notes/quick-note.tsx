/*
 * Shows a note of typed and dictated text, with an editor in the middle and the tools for
 * speaking, copying and asking below it. The text itself belongs to `open.text`, which the editor
 * changes and saves on blur; the tools read the same value. Dictation runs behind the bridge and
 * pushes its state here, where it is narrowed to this note. Text is saved before dictation starts
 * or the questions open, so both follow on from what was typed. Readers get a read-only editor
 * without the menu or the speak button.
 */
import './quick-note.css'
import { useEffect, useRef } from 'react'
import { t } from '../../../shared/i18n'
import { defaultQuickNoteTitle } from '../../../shared/notes/titles'
import type { QuickDictation } from '../../../shared/records/notes'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { useLive } from '../../kit/live'
import { MoreMenu } from '../../kit/menu'
import { momentWord } from '../../kit/times'
import { useFading } from '../../kit/use-fading'
import { MarkdownEditor } from './editor/markdown-editor'
import { NotePage } from './note/note-page'
import { ProblemBanner } from './note/problem'
import { ShareUnder } from './note/share-control'
import { NoteFrame } from './note-frame'
import { OrganizeItems } from './note-menu'
import { FolderTag } from './note-row'
import type { OpenNote } from './open-note'

/** A note of typed and dictated text. */
export function QuickNote({ open }: { open: OpenNote }) {
  const { text, mine, note, folders, act } = open
  const dictation = useDictation(open)
  // The menu button and the sharing popover share this ref, as the popover has that button as its
  // trigger.
  const more = useRef<HTMLButtonElement>(null)
  // Undefined for a note without a folder, or with one that isn't in the list. Its owner then sees
  // the offer to add it to a folder; a reader sees no tag at all.
  const folder = folders.find(({ id }) => id === note.folderId)
  return (
    <NoteFrame
      open={open}
      canvas
      actions={
        mine && (
          <>
            <MoreMenu label={t('notes.menu.ariaLabel')} test="note-more" button={more}>
              {(choose) => <OrganizeItems on={(action) => choose(() => act(action))} />}
            </MoreMenu>
            {open.sharing && <ShareUnder open={open} trigger={more} />}
          </>
        )
      }
    >
      <NotePage
        open={open}
        fallback={defaultQuickNoteTitle()}
        test="quick-note"
        dock={<Tools open={open} dictation={dictation} />}
      >
        <div className="quick-note-meta">
          <span className="note-tag">{defaultQuickNoteTitle()}</span>
          {(mine || folder) && (
            <FolderTag
              name={folder?.name ?? t('notes.meta.addToFolder')}
              onMove={mine ? () => act('move') : undefined}
            />
          )}
          <span>{t('notes.quick.editedAt', { when: momentWord(note.updatedAt) })}</span>
        </div>
        <ProblemBanner text={dictation.problem} />
        <div className="note-typed">
          <MarkdownEditor
            value={text.value}
            onChange={text.change}
            onBlur={text.save}
            readOnly={!mine}
            autoFocus={mine && !text.value}
            placeholder={t('notes.quick.placeholder')}
            testId="quick-note-editor"
          />
        </div>
      </NotePage>
    </NoteFrame>
  )
}

interface Dictation {
  phase: QuickDictation['phase']
  /**
   * Null except in the idle phase, so an old failure disappears as soon as the next dictation
   * begins.
   */
  problem: string | null
  toggle: () => void
}

/** Speaks into the note; whoever leaves it stops that. */
function useDictation({ note, text, attempt }: OpenNote): Dictation {
  const { id } = note
  // The bridge reports one dictation with the id of its note, which need not be this one.
  const { value } = useLive(ravvel.notes.quickDictation, { pushes: ravvel.notes.onQuickDictation })
  useEffect(
    () => () => {
      // This runs on leaving the note and also when the id changes, whether or not anything is
      // being dictated. A failure is ignored, since the view that could show it is going away.
      ravvel.notes.stopQuickDictation().catch(() => {})
    },
    [id],
  )

  // The dictation of another note reads as idle here: with `noteId` 'b' and this note 'a', state
  // is null, the phase 'idle' and the problem null.
  const state = value?.noteId === id ? value : null
  const phase = state?.phase ?? 'idle'
  return {
    phase,
    problem: phase === 'idle' ? (state?.message ?? null) : null,
    async toggle() {
      // Only listening is stopped by a press. From any other phase a press starts anew, and while
      // polishing SpeakButton offers nothing to press.
      if (phase === 'listening') {
        await attempt(ravvel.notes.stopQuickDictation(), t('notes.quick.error.stopDictation'))
        return
      }
      // Awaited, so that dictation starts only after the save of what was typed has finished.
      await text.save()
      await attempt(ravvel.notes.startQuickDictation(id), t('notes.quick.error.startDictation'))
    },
  }
}

/**
 * How long the copy button keeps its check mark and changed label: one and a half seconds.
 */
const COPIED_MS = 1500

/** What can be done with the text, below it. */
function Tools({ open, dictation }: { open: OpenNote; dictation: Dictation }) {
  const { mine, text, ask } = open
  const [copied, showCopied] = useFading<true>(COPIED_MS)
  // Spaces and line breaks alone count as blank and disable both copying and asking. The trimmed
  // text serves only this test; copying takes the value as typed.
  const isBlank = !text.value.trim()
  return (
    <div className="quick-note-tools">
      {mine && <SpeakButton {...dictation} />}
      <Button
        icon={copied ? 'check' : 'copy'}
        disabled={isBlank}
        test="quick-copy"
        onClick={() =>
          ravvel.notes.copyText(text.value).then(
            () => showCopied(true),
            () => {},
          )
        }
      >
        {t(copied ? 'common.copied' : 'common.copy')}
      </Button>
      <Button
        icon="speech"
        disabled={isBlank}
        test="note-ask"
        onClick={async () => {
          // The window opens after the save, so the latest typing goes to the store before a first
          // question can be put.
          await text.save()
          ask.show('window')
        }}
      >
        {t('notes.ask.title')}
      </Button>
    </div>
  )
}

function SpeakButton({ phase, toggle }: Dictation) {
  // This button has no click handler: `toggle` would take the phase for a stopped one and start a
  // new dictation in the middle of the polishing.
  if (phase === 'polishing') {
    return (
      <Button busy test="quick-speak">
        {t('notes.quick.polishing')}
      </Button>
    )
  }
  // While listening, the moving bars take the place of the icon, and `aria-pressed` tells a screen
  // reader the same.
  const isListening = phase === 'listening'
  return (
    <Button
      look="primary"
      icon={isListening ? undefined : 'mic'}
      aria-pressed={isListening}
      test="quick-speak"
      // The cursor stays in the text, where the dictation key writes next.
      onMouseDown={(event) => event.preventDefault()}
      onClick={toggle}
    >
      {isListening && (
        <span className="quick-note-bars" aria-hidden="true">
          {[0, 1, 2, 3, 4].map((bar) => (
            <span key={bar} />
          ))}
        </span>
      )}
      {t(isListening ? 'notes.quick.listening' : 'notes.quick.speakToAdd')}
    </Button>
  )
}
