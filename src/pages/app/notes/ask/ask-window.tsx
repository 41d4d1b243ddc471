import './ask.css'
import { t } from '../../../../shared/i18n'
import { Select } from '../../../kit/choice'
import { IconButton } from '../../../kit/controls'
import { Dialog } from '../../../kit/dialog'
import { useLayerKeys } from '../../../kit/layers'
import type { App } from '../../app'
import { Crumbs, Frame } from '../../frame'
import type { Ask } from '../use-ask'
import { AskThread, type AskWords } from './ask-thread'

interface Props {
  app: App
  /** What lies behind it, for the way back from the full page. */
  back: string
  ask: Ask
  /** Suggested when an answer is there. */
  next?: string[]
  /** Shows a moment of the open note's transcript. */
  onSource?: (ms: number) => void
  /** Opens the note that an answer quotes, at that moment when one is known. */
  onOpenNote: (id: string, ms?: number) => void
}

/** A conversation with the notes: over the page, or instead of it when `ask.view` is "full". */
export const AskWindow = (props: Props) =>
  props.ask.view === 'full' ? <FullAsk {...props} /> : <AskDialog {...props} />

function AskDialog({ ask, app: _, back: __, ...thread }: Props) {
  const close = () => {
    ask.show('closed')
    ask.clear()
  }
  return (
    <Dialog
      title={t('notes.ask.title')}
      step={
        <span className="ask-window-tools">
          <ScopePicker ask={ask} />
          <IconButton
            icon="minimize"
            label={t('notes.ask.minimize')}
            test="ask-minimize"
            onClick={() => ask.show('closed')}
          />
          <IconButton
            icon="maximize"
            label={t('notes.ask.zoom')}
            test="ask-zoom"
            onClick={() => ask.show('full')}
          />
        </span>
      }
      cross="ask-close"
      width={640}
      test="ask-window"
      onClose={close}
    >
      <AskThread ask={ask} words={wordsFor(ask, t('notes.ask.composerHint'))} {...thread} />
    </Dialog>
  )
}

function FullAsk({ ask, app, back, ...thread }: Props) {
  // What was said about a note is still there when its window opens again.
  useLayerKeys(() => ask.show('closed'))
  const hint = t(ask.scope === 'all' ? 'notes.ask.maxHintAll' : 'notes.ask.maxHintNote')
  return (
    <Frame
      {...app.frame}
      active="notes"
      full
      crumbs={<Crumbs back={back} onBack={() => ask.show('window')} title={t('notes.ask.title')} />}
      actions={<ScopePicker ask={ask} />}
    >
      <div className="ask-full" data-test="ask-full">
        <AskThread ask={ask} words={wordsFor(ask, hint)} showsSources {...thread} />
      </div>
    </Frame>
  )
}

/** Where only all notes can be asked, there is nothing to choose. */
function ScopePicker({ ask: { scope, setScope } }: { ask: Ask }) {
  if (!setScope) return null
  return (
    <Select
      label={t('notes.ask.title')}
      value={scope}
      choices={[
        { value: 'note', label: t('notes.scope.thisNote'), test: 'ask-scope-note' },
        { value: 'all', label: t('notes.scope.allNotes'), test: 'ask-scope-all' },
      ]}
      onPick={setScope}
      test="ask-scope"
    />
  )
}

function wordsFor({ scope, turns }: Ask, hint: string): AskWords {
  const placeholder = t(turns.length ? 'notes.ask.placeholderFollowUp' : 'notes.ask.placeholderQuestion')
  if (scope === 'all') {
    return {
      empty: t('notes.ask.emptyAllTitle'),
      emptyMore: t('notes.ask.emptyAllDesc'),
      suggestions: [
        t('notes.ask.tryAll.promises'),
        t('notes.ask.tryAll.customers'),
        t('notes.ask.tryAll.summarizeWeek'),
      ],
      waiting: t('notes.ask.searchingAll'),
      placeholder,
      hint,
    }
  }
  return {
    empty: t('notes.ask.drawer.emptyDoneTitle'),
    emptyMore: t('notes.ask.emptyNoteDesc'),
    suggestions: [t('notes.ask.try.decided'), t('notes.ask.try.actionItems'), t('notes.ask.try.followUp')],
    waiting: t('notes.ask.searchingTranscript'),
    placeholder,
    hint,
  }
}
