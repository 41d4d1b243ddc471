/*
 * Shows a speaker's label as a button whose popover gives that speaker a name, changes it or takes
 * it away. With a voice id the name belongs to that one voice; without it, to the whole other side
 * of the conversation. Suggestions, typed text and the clear button all end in one save function,
 * which picks the bridge call by the voice. The popover closes only after a save has succeeded.
 */
import { useRef, useState } from 'react'
import { type MessageKey, t } from '../../../../shared/i18n'
import { type NameSuggestion, nameSuggestions } from '../../../../shared/notes/speakers'
import type { LocalNote } from '../../../../shared/records/notes'
import { ravvel } from '../../../kit/bridge'
import { Button } from '../../../kit/controls'
import { useDraft } from '../../../kit/draft'
import { Popover } from '../../../kit/popover'

interface Props {
  note: LocalNote
  /** None for everybody on the other side at once. */
  voice?: string
  /** What the speaker is called now. */
  label: string
  /** Says in words that a name can be given. */
  hint: boolean
}

/** A speaker that the person can give a name. */
export function SpeakerName({ note, voice, label, hint }: Props) {
  const trigger = useRef<HTMLButtonElement>(null)
  const [shown, setShown] = useState(false)
  // Without a voice this is expected to find nobody, and the name is then looked up in themName
  // below.
  const speaker = note.speakers?.find(({ id }) => id === voice)
  const isNamed = Boolean(voice ? speaker?.name : note.themName)
  /** What the voice is called without its name, where the service tells. */
  const plainLabel = speaker?.label !== speaker?.name ? speaker?.label : undefined
  return (
    <>
      <button
        ref={trigger}
        type="button"
        className="speaker-name"
        title={t(isNamed ? 'notes.action.rename' : 'notes.bubbles.nameHint')}
        aria-haspopup="dialog"
        aria-expanded={shown}
        data-unnamed={!isNamed || undefined}
        data-test="speaker-name"
        onClick={() => setShown(!shown)}
      >
        <span dir="auto">{label}</span>
        {!isNamed && hint && <small>{t('notes.bubbles.nameHint')}</small>}
      </button>
      {shown && (
        <Popover
          trigger={trigger}
          label={t('notes.bubbles.nameHint')}
          width={280}
          typing
          onClose={() => setShown(false)}
        >
          <NameChoices {...{ note, voice, label, isNamed, plainLabel }} onDone={() => setShown(false)} />
        </Popover>
      )}
    </>
  )
}

/**
 * Typed over all sources, so a new kind of suggestion won't compile until it has words of its own.
 */
const SOURCE_WORDS: Record<NameSuggestion['source'], MessageKey> = {
  said: 'notes.voices.fromSaid',
  invite: 'notes.nameThem.fromInvite',
  call: 'notes.voices.fromCall',
}

/**
 * Limits what can be typed into the field. Suggested names don't pass through that field, and save
 * doesn't check the length.
 */
const LONGEST_NAME = 60

interface ChoicesProps extends Omit<Props, 'hint'> {
  isNamed: boolean
  /**
   * Missing when the speaker's label is the same as the name, or when no speaker was found. The
   * clear button then falls back on a general wording.
   */
  plainLabel?: string
  onDone: () => void
}

function NameChoices({ note, voice, label, isNamed, plainLabel, onDone }: ChoicesProps) {
  // Note and voice are both in the key, so each speaker keeps their own unfinished text.
  const draft = useDraft(`speaker ${note.id} ${voice ?? ''}`, '')
  // Spaces around a name aren't saved: "Kim " is sent as "Kim", and spaces alone leave the save
  // button disabled.
  const typed = draft.value.trim()
  const [error, setError] = useState<string | null>(null)
  // Null takes the name away, which is what the clear button sends.
  async function save(name: string | null) {
    const request = voice
      ? ravvel.notes.nameVoice(note.id, voice, name)
      : ravvel.notes.nameThem(note.id, name)
    // A rejected call becomes a refusal with an empty message, so the general error text below is
    // used. A refusal that brings its own message shows that.
    const answer = await request.catch(() => ({ ok: false as const, message: '' }))
    if (!answer.ok) return setError(answer.message || t('notes.nameThem.error.save'))
    // Comes only after success, so a failed save leaves the typed text and the popover in place
    // for another try. Picking a suggestion also discards whatever was half typed.
    draft.drop()
    onDone()
  }
  return (
    <>
      <p className="speaker-explain">
        {voice ? t('notes.voices.explain', { label }) : t('notes.nameThem.explainOne')}
      </p>
      <div className="popover-rows">
        {nameSuggestions(note, voice).map(({ name, source }) => (
          <button
            key={name}
            type="button"
            className="menu-item"
            data-test="speaker-suggest"
            onClick={() => save(name)}
          >
            <span className="label" dir="auto">
              {name}
            </span>
            <small>{t(SOURCE_WORDS[source])}</small>
          </button>
        ))}
      </div>
      <form
        className="small-form"
        onSubmit={(event) => {
          event.preventDefault()
          if (typed) save(typed)
        }}
      >
        <input
          className="input"
          dir="auto"
          value={draft.value}
          placeholder={t('notes.nameThem.typeName')}
          aria-label={t('notes.nameThem.typeName')}
          maxLength={LONGEST_NAME}
          data-test="speaker-input"
          onChange={(event) => draft.write(event.target.value)}
        />
        <Button type="submit" disabled={!typed} test="speaker-save">
          {t('common.save')}
        </Button>
      </form>
      {isNamed && (
        <Button small look="quiet" test="speaker-clear" onClick={() => save(null)}>
          {plainLabel ? t('notes.voices.showAgain', { label: plainLabel }) : t('notes.nameThem.showAgain')}
        </Button>
      )}
      {error && (
        <p className="dialog-error" role="alert">
          {error}
        </p>
      )}
    </>
  )
}
