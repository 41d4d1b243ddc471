/*
 * Fills the shared TargetPicker with the words and the call for sending one note to a connected
 * tool. The picker hands over the chosen target, the note is sent there, and the answer goes back
 * to the picker, with `onSent` called in between if it succeeded.
 */
import type { ConnectionProvider } from '@ravvel/contract/notes'
import { t } from '../../../../shared/i18n'
import { ravvel } from '../../../kit/bridge'
import { Button } from '../../../kit/controls'
import type { Subject } from '../note-actions'
import { PROVIDERS } from './providers'
import { TargetPicker } from './target-picker'

interface Props {
  provider: ConnectionProvider
  note: Subject
  onClose: () => void
  /** `target` is the name of the place that the note went to. */
  onSent: (target: string) => void
  /**
   * Without this handler the picker gets no button for copying.
   */
  onCopyInstead?: () => void
}

/** Sends a note to a place in a connected tool. */
export function SendToPanel({ provider, note, onClose, onSent, onCopyInstead }: Props) {
  const name = PROVIDERS[provider]
  const { id, title } = note
  return (
    <TargetPicker
      provider={provider}
      title={t('notes.sendTo.title', { provider: name })}
      purpose={t(`notes.sendTo.connectDesc.${provider}`)}
      explain={(team) =>
        team
          ? t(`notes.sendTo.goes.${provider}Team`, { title, team })
          : t(`notes.sendTo.goes.${provider}`, { title })
      }
      action={t('notes.sendTo.send')}
      onSend={async (target) => {
        // The name for `onSent` comes from the answer rather than from the choice, so it tells
        // where the note really went. A refusal skips `onSent` and is returned like a success,
        // which leaves the picker to deal with it.
        const answer = await ravvel.notes.sendTo(id, provider, { id: target.id, name: target.name })
        if (answer.ok) onSent(answer.result.targetName)
        return answer
      }}
      instead={
        onCopyInstead && (
          <Button test="send-to-copy" onClick={onCopyInstead}>
            {t('notes.sendTo.copyInstead', { provider: name })}
          </Button>
        )
      }
      onClose={onClose}
    />
  )
}
