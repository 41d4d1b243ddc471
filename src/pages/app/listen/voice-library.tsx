/*
 * Lists voices by language, filters them by a search, and lets a person hear a sample before
 * choosing. The search text and the state of the preview live here, while the chosen voice belongs
 * to the parent and comes back as `selectedId`. A row reports presses and is told its phase;
 * `usePreview` owns the one sound that may play and turns its events into that phase. The sound is
 * released when another sample starts, when it ends or fails, and when the library goes away.
 */
import './voices.css'
import type { ListenVoice, ListenVoices } from '@ravvel/contract/listen'
import { useEffect, useMemo, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import { createAudio, type Sound } from '../../kit/audio'
import { capitalized } from '../../kit/capitalized'
import { releaseSound } from '../../kit/chunk-sound'
import { Button, IconButton, Spinner } from '../../kit/controls'
import { Icon } from '../../kit/icons'
import { formatCount } from '../../kit/numbers'
import { VoiceFace } from './voice-face'
import { languageName, voiceSubtitle, voicesByLanguage } from './voices'

interface Props {
  voices: readonly ListenVoice[]
  defaults: ListenVoices['defaults'] | null
  selectedId: string
  onSelect: (voice: ListenVoice) => void
  /** Gives it a button that closes it, where it lies over a page. */
  onClose?: () => void
  /** Whatever plays has to be silent while a voice is tried. */
  onBeforePreview?: () => void
}

/** Every voice that Listen can read with, to try and to choose from. */
export function VoiceLibrary(props: Props) {
  const { voices, defaults, selectedId, onSelect, onClose, onBeforePreview } = props
  const [query, setQuery] = useState('')
  const preview = usePreview(onBeforePreview)
  // A preview changes state several times while it loads and plays; the grouping is redone just
  // for other voices, defaults or search text.
  const sections = useMemo(() => voicesByLanguage(voices, defaults, query), [voices, defaults, query])
  const select = (voice: ListenVoice) => {
    // An earlier failed sample no longer matters once a voice is chosen, so its message goes. A
    // sample that plays isn't stopped by this.
    preview.forgive()
    onSelect(voice)
  }

  // Without `onClose` the library is taken to be part of a page and is marked as inline.
  return (
    <section className="voices" data-inline={onClose ? undefined : true} data-test="voice-list">
      <header>
        <h2>{t('settings.voiceLibrary.title')}</h2>
        <small>{t('settings.voiceLibrary.count', { count: voices.length })}</small>
        {onClose && (
          <IconButton
            icon="close"
            label={t('settings.voiceLibrary.close')}
            test="voice-close"
            onClick={onClose}
          />
        )}
      </header>
      <div className="voices-search">
        <Icon name="search" />
        <input
          type="text"
          dir="auto"
          value={query}
          placeholder={t('settings.voiceLibrary.searchPlaceholder')}
          aria-label={t('settings.voiceLibrary.searchPlaceholder')}
          spellCheck={false}
          data-test="voice-search"
          onChange={(event) => setQuery(event.target.value)}
        />
        {query && (
          <IconButton
            icon="close"
            label={t('settings.voiceLibrary.clearSearch')}
            test="voice-search-clear"
            onClick={() => setQuery('')}
          />
        )}
      </div>
      {preview.failed && (
        <p className="dialog-error" role="alert" data-test="voice-error">
          {t('settings.voiceLibrary.previewFailed')}
        </p>
      )}
      <div className="voices-list">
        {sections.map((section) => (
          <section key={section.language}>
            <h3>
              {capitalized(languageName(section.language))}{' '}
              <small>{formatCount(section.voices.length)}</small>
            </h3>
            {section.voices.map((voice) => (
              <VoiceRow
                key={voice.id}
                voice={voice}
                isDefault={defaults?.[voice.language] === voice.id}
                selected={voice.id === selectedId}
                phase={preview.voice === voice.id ? preview.phase : undefined}
                onSelect={() => select(voice)}
                onPreview={() => preview.toggle(voice.id)}
              />
            ))}
          </section>
        ))}
        {sections.length === 0 && (
          <div className="voices-none" role="status" data-test="voice-filter-empty">
            <p>{t('settings.voiceLibrary.empty.search', { query: query.trim() })}</p>
            <Button small onClick={() => setQuery('')}>
              {t('settings.voiceLibrary.showAll')}
            </Button>
          </div>
        )}
      </div>
    </section>
  )
}

type Phase = 'loading' | 'playing'

interface RowProps {
  voice: ListenVoice
  isDefault: boolean
  selected: boolean
  /**
   * Undefined for a row whose sample is neither loading nor playing.
   */
  phase: Phase | undefined
  onSelect: () => void
  onPreview: () => void
}

function VoiceRow({ voice, isDefault, selected, phase, onSelect, onPreview }: RowProps) {
  const { id, name } = voice
  const playLabel = t(
    phase === 'playing' ? 'settings.voiceLibrary.stopPreview' : 'settings.voiceLibrary.preview',
    { name },
  )
  return (
    <div className="voice-row" data-on={selected || undefined} data-test={`voice-${id}`}>
      <button
        type="button"
        className="voice-main"
        aria-current={selected || undefined}
        data-test={`listen-voice-${id}`}
        onClick={onSelect}
      >
        <VoiceFace voice={voice} />
        <span>
          <strong>{name}</strong>
          {isDefault && <em data-test={`voice-default-${id}`}>{t('settings.voiceLibrary.tag.default')}</em>}
          <small>{voiceSubtitle(voice)}</small>
        </span>
        {selected && <Icon name="check" aria-label={t('settings.voiceLibrary.selected', { name })} />}
      </button>
      <button
        type="button"
        className="icon-button"
        title={playLabel}
        aria-label={playLabel}
        aria-pressed={phase !== undefined}
        data-test={`voice-play-${id}`}
        onClick={onPreview}
      >
        {phase === 'loading' ? <Spinner /> : <Icon name={phase ? 'stop' : 'play'} />}
      </button>
    </div>
  )
}

const SAMPLE_SECONDS = 4

/** Plays the sample of one voice at a time. */
function usePreview(onBefore?: () => void) {
  // Null while nothing is tried. It is what the rows show; the ref below is what decides whether
  // an event still counts.
  const [now, setNow] = useState<{ voice: string; phase: Phase } | null>(null)
  const [failed, setFailed] = useState(false)
  // A ref, because the listeners outlive the render that made them and have to see the current
  // sound, not the one of their own render.
  const sound = useRef<Sound | null>(null)
  const stop = () => {
    const played = sound.current
    // Emptied before the release, so that an event raised by releasing finds its sound no longer
    // current and changes nothing.
    sound.current = null
    releaseSound(played)
  }
  // The `stop` of the first render will do for the whole lifetime, as it reads nothing but the
  // ref.
  useEffect(() => stop, [])

  function toggle(voice: string) {
    stop()
    setFailed(false)
    setNow(null)
    // A second press on the same voice ends here, having stopped it, even if it was still loading.
    // `now` is still this render's value, in spite of the `setNow(null)` above.
    if (now?.voice === voice) return
    // Comes after the check, so that stopping a sample doesn't silence other playing, and before
    // the new sound starts.
    onBefore?.()
    setNow({ voice, phase: 'loading' })
    const sample = createAudio(SAMPLE_SECONDS, `ravvel-listen://preview/${encodeURIComponent(voice)}`)
    // Has to be set before the listeners can fire, since they compare their sample with it.
    sound.current = sample
    const ends = (failed: boolean) => () => {
      // A failure can arrive twice, as an `error` event and as the rejected `play()`; the first
      // clears the ref and the second returns here. It also keeps a sample that was replaced while
      // loading from ending its successor or showing an error.
      if (sound.current !== sample) return
      stop()
      setNow(null)
      setFailed(failed)
    }
    // `loading` lasts until sound is really heard; a late event of a replaced sample is ignored.
    sample.addEventListener('playing', () => sound.current === sample && setNow({ voice, phase: 'playing' }))
    sample.addEventListener('ended', ends(false))
    sample.addEventListener('error', ends(true))
    sample.play().catch(ends(true))
  }
  // Spreading null adds nothing, so `voice` and `phase` are undefined while no sample is tried,
  // and no row matches.
  return { ...now, failed, toggle, forgive: () => setFailed(false) }
}
