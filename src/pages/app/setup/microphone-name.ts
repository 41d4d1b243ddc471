import { t } from '../../../shared/i18n'
import type { Microphone } from '../../../shared/records/settings'

/** What listens: the chosen microphone, or the system's own choice. */
export const microphoneName = (microphones: Microphone[], chosen: string | null): string =>
  (microphones.find((it) => it.uid === chosen) ?? microphones.find((it) => it.default))?.name ??
  t('setup.test.mic.systemFallback')
