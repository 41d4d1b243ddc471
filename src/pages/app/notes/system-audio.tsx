/*
 * Draws the page that takes a meeting's place while recording the computer's sound is blocked.
 * `blocked.state` picks between two forms: a first request, or directions to the system's settings
 * with a retry. From either, the person can go on with a voice note instead. `blocked.context` is
 * handed to `onStart` unchanged each time, so the new recording gets what the blocked one came
 * with. The texts come from `SYSTEMS`, by platform.
 */
import './system-audio.css'
import { type MessageKey, t } from '../../../shared/i18n'
import type { NoteKind } from '../../../shared/records/notes'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { Icon } from '../../kit/icons'
import { PrivacySettingsPane } from '../../kit/privacy-settings-pane'
import type { App } from '../app'
import { Crumbs, Frame } from '../frame'
import { MessageLine } from './note-frame'
import type { Messages } from './use-message'
import type { BlockedRecording } from './use-recording'

interface Props extends Messages {
  app: App
  blocked: BlockedRecording
  /**
   * Null when the person goes back; otherwise the same recording with its new state.
   */
  onChange: (blocked: BlockedRecording | null) => void
  onStart: (kind: NoteKind, context: BlockedRecording['context']) => void
}

/** Stands where the meeting would, until the computer's sound may be recorded. */
export function SystemAudioCard({ app, blocked, onChange, onStart, message, say }: Props) {
  const { state, context } = blocked
  const isNew = state === 'notDetermined'
  // Any platform but Windows and Linux gets the macOS entry, so the lookup can't come out empty.
  const system =
    SYSTEMS[ravvel.platform === 'win32' || ravvel.platform === 'linux' ? ravvel.platform : 'darwin']

  async function allow(): Promise<void> {
    say(null)
    try {
      const now = await ravvel.notes.allowSystemAudio(state)
      // An answer other than these two changes nothing, and the card stays as it is. A denial
      // turns the first request into the directions with the retry button, because `isNew` is then
      // false.
      if (now === 'granted') onStart('meeting', context)
      else if (now === 'denied') onChange({ ...blocked, state: 'denied' })
    } catch {
      say({ text: t('notes.systemAudio.error.check'), ok: false })
    }
  }

  return (
    <Frame
      {...app.frame}
      active="notes"
      crumbs={
        <Crumbs back={t('notes.title')} onBack={() => onChange(null)} title={t('notes.systemAudio.crumb')} />
      }
    >
      <div className="page-column">
        <MessageLine message={message} />
        <section className="system-audio" data-test="system-audio">
          <Icon name="headphones" size={24} />
          <h1>{t('notes.systemAudio.title')}</h1>
          <p>{t(system.body)}</p>
          <p className="system-audio-help">
            {isNew ? t('notes.systemAudio.help.askOnce', { os: system.name }) : t(system.help())}
          </p>
          <div className="system-audio-actions">
            <Button look="primary" test="system-audio-allow" onClick={allow}>
              {t(isNew ? 'notes.systemAudio.allow' : system.open)}
            </Button>
            {!isNew && (
              <Button test="system-audio-retry" onClick={() => onStart('meeting', context)}>
                {t('common.retry')}
              </Button>
            )}
            <Button look="quiet" test="system-audio-only-me" onClick={() => onStart('voice', context)}>
              {t('notes.systemAudio.onlyMe')}
            </Button>
          </div>
          {ravvel.platform === 'darwin' && (
            <div className="system-audio-picture">
              <PrivacySettingsPane state="ask" pane="screenAudio" />
            </div>
          )}
        </section>
      </div>
    </Frame>
  )
}

/**
 * `satisfies` checks each text key against `MessageKey` and still keeps the three platform names
 * as the known keys, which the lookup in the card relies on.
 */
const SYSTEMS = {
  darwin: {
    name: 'macOS',
    body: 'notes.systemAudio.body.mac',
    // Chosen when the card is drawn, since the App Store build has a help text of its own; the
    // other systems' functions only match this shape.
    help: () => (ravvel.appStore ? 'notes.systemAudio.help.macAppStore' : 'notes.systemAudio.help.mac'),
    open: 'notes.systemAudio.openSettings.mac',
  },
  win32: {
    name: 'Windows',
    body: 'notes.systemAudio.body.other',
    help: () => 'notes.systemAudio.help.win',
    open: 'notes.systemAudio.openSettings.win',
  },
  linux: {
    name: 'Linux',
    body: 'notes.systemAudio.body.other',
    help: () => 'notes.systemAudio.help.linux',
    open: 'notes.systemAudio.openSettings.linux',
  },
} satisfies Record<string, { name: string; body: MessageKey; help: () => MessageKey; open: MessageKey }>
