import { type MessageKey, t } from '../../shared/i18n'
import type { DetectedMeeting, PromptAction } from '../../shared/records/meeting'

type Kind = 'zoom' | 'meet' | 'teams' | 'webex' | 'slack' | 'other'

const KINDS: Array<[Kind, RegExp]> = [
  ['zoom', /zoom/i],
  ['meet', /google[_ -]?meet|meet\.google\./i],
  ['teams', /teams/i],
  ['webex', /webex/i],
  ['slack', /slack/i],
]

/** The platform tells most surely, then the link; the application may be any browser. */
function kindOf({ platform, meetingUrl, appName }: DetectedMeeting): Kind {
  for (const text of [platform, meetingUrl, appName]) {
    const found = KINDS.find(([, pattern]) => text && pattern.test(text))
    if (found) return found[0]
  }
  return 'other'
}

const JOIN = {
  zoom: 'notes.prompt.cta.joinZoom',
  meet: 'notes.prompt.cta.joinMeet',
  teams: 'notes.prompt.cta.joinTeams',
  webex: 'notes.prompt.cta.joinWebex',
  slack: 'notes.prompt.cta.joinHuddle',
  other: 'notes.prompt.cta.joinMeeting',
} satisfies Record<Kind, MessageKey>

interface Cta {
  top: string
  bottom: string
  icon: Kind | 'ravvel'
  does: Extract<PromptAction, { meeting: DetectedMeeting }>['kind']
}

/** The main button: it joins the call where there is a link, and takes notes in any case. */
export function promptCta(meeting: DetectedMeeting): Cta {
  if (!meeting.meetingUrl) {
    return {
      top: t('notes.prompt.cta.openRavvel'),
      bottom: t('notes.prompt.cta.startTakingNotes'),
      icon: 'ravvel',
      does: 'open-only',
    }
  }
  const icon = kindOf(meeting)
  return { top: t(JOIN[icon]), bottom: t('notes.prompt.cta.andOpenRavvel'), icon, does: 'join-and-open' }
}
