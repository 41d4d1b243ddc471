import { t } from '../../../../shared/i18n'
import { Dialog } from '../../../kit/dialog'
import type { Subject } from '../note-actions'

interface Props {
  provider: 'slack' | 'notion' | 'hubspot'
  note: Subject
  onClose: () => void
  /** `target` is the name of the place that the note went to. */
  onSent: (target: string) => void
  onCopyInstead?: () => void
}

/** Sends a note to a place in a connected tool. */
export const SendToPanel = ({ provider, onClose }: Props) => (
  <Dialog
    title={t('notes.sendTo.title', { provider })}
    cancel={t('common.cancel')}
    footer={<span />}
    onClose={onClose}
  >
    <p>{t('notes.sendTo.loading', { provider })}</p>
  </Dialog>
)
