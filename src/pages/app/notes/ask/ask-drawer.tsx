/*
 * Shows the conversation about the open note in a drawer of the dock, with one set of texts while
 * the meeting is recorded and another afterwards. The conversation belongs to the caller's `ask`,
 * which goes on to AskThread as it is, so closing the drawer clears nothing here. Nor does the
 * drawer know whether it is open: the cross, the layer keys and a press outside the dock all lead
 * to `onClose`, and the caller has to take it away.
 */
import './ask.css'
import { useEffect, useRef } from 'react'
import { type MessageKey, t } from '../../../../shared/i18n'
import { IconButton } from '../../../kit/controls'
import { Icon } from '../../../kit/icons'
import { useLayerKeys } from '../../../kit/layers'
import type { Ask } from '../use-ask'
import { AskThread } from './ask-thread'

interface Props {
  ask: Ask
  /** The meeting is still being recorded. */
  live?: boolean
  onClose: () => void
  /**
   * Gets the `startMs` of a quote, in milliseconds. No `onOpenNote` is handed to AskThread, so
   * sources that carry a `noteId` are left out here.
   */
  onSource: (ms: number) => void
}

/**
 * Keys and not texts, because both tables are built once when the module loads, while `t` runs at
 * each render.
 */
interface Words {
  title: MessageKey
  scope: MessageKey
  empty: MessageKey
  emptyMore: MessageKey
  waiting: MessageKey
  placeholder: MessageKey
  hint: MessageKey
  suggestions: MessageKey[]
}

const LIVE: Words = {
  title: 'notes.ask.drawer.liveTitle',
  scope: 'notes.ask.drawer.liveScope',
  empty: 'notes.ask.drawer.emptyLiveTitle',
  emptyMore: 'notes.ask.drawer.emptyLiveDesc',
  waiting: 'notes.ask.drawer.searchingLive',
  placeholder: 'notes.ask.drawer.placeholderLive',
  hint: 'notes.ask.drawer.hintLive',
  suggestions: [
    'notes.ask.chip.whatDidIMiss',
    'notes.ask.chip.soundSmart',
    'notes.ask.chip.suggestQuestions',
  ],
}

const DONE: Words = {
  title: 'notes.ask.drawer.title',
  scope: 'notes.scope.thisNote',
  empty: 'notes.ask.drawer.emptyDoneTitle',
  emptyMore: 'notes.ask.drawer.emptyDoneDesc',
  waiting: 'notes.ask.drawer.readingNotes',
  placeholder: 'notes.ask.drawer.placeholderDone',
  hint: 'notes.ask.composerHint',
  suggestions: [
    'notes.ask.chip.writeFollowUp',
    'notes.ask.chip.listMyActions',
    'notes.ask.chip.summarizeDecisions',
    'notes.ask.chip.writeTldr',
  ],
}

/** Questions to the open note, beside its text. */
export function AskDrawer({ ask, live = false, onClose, onSource }: Props) {
  const words = live ? LIVE : DONE
  const drawer = useRef<HTMLElement>(null)
  useLayerKeys(onClose)
  // Without a list of dependencies this runs after each render, so the listener calls the newest
  // `onClose`; the one before it is removed first and they don't pile up.
  useEffect(() => {
    const onPress = ({ target }: PointerEvent) => {
      // The dock's other buttons open and close it themselves.
      if (!drawer.current?.closest('.note-dock')?.contains(target as Node)) onClose()
    }
    window.addEventListener('pointerdown', onPress)
    return () => window.removeEventListener('pointerdown', onPress)
  })
  return (
    <section
      ref={drawer}
      className="dock-drawer ask-drawer"
      aria-label={t(words.title)}
      data-test="ask-drawer"
    >
      <header className="drawer-head">
        <Icon name="speech" />
        <h2>{t(words.title)}</h2>
        <small>{t(words.scope)}</small>
        <IconButton
          icon="close"
          label={t('notes.ask.drawer.close')}
          test="ask-drawer-close"
          onClick={onClose}
        />
      </header>
      <AskThread
        ask={ask}
        words={{
          empty: t(words.empty),
          emptyMore: t(words.emptyMore),
          waiting: t(words.waiting),
          placeholder: t(words.placeholder),
          hint: t(words.hint),
          suggestions: words.suggestions.map((key) => t(key)),
        }}
        onSource={onSource}
      />
    </section>
  )
}
