import { hotkeyLabel } from '../../shared/shortcuts'
import type { Answers } from '../channels'

export interface HomeChannelDeps {
  hotkey(): string
}

// Home and Insights have no figures yet.
export const homeAnswers = ({ hotkey }: HomeChannelDeps) =>
  ({
    homeGet: () => ({
      greeting: '',
      date: '',
      hotkey: hotkeyLabel(hotkey()),
      nextMeeting: null,
      preferredRange: 'week',
      dictated: false,
      words: 0,
    }),
    homeSetTimeRange: (_asker, range) => range,
    insightsGet: () => null,
    insightsCopyImage: () => ({ ok: false }),
    insightsSaveImage: () => ({ ok: true, saved: false }),
    insightsShareSocial: () => ({ ok: false, copied: false }),
  }) satisfies Answers
