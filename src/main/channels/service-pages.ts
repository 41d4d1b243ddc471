import { t } from '../../shared/i18n'
import type { Answers } from '../channels'

const refused = () => ({ ok: false as const, message: t('main.tools.signInRequired') })

export const servicePageAnswers = () =>
  ({
    styleInstructionsList: refused,
    styleInstructionsSave: refused,
    styleInstructionsTry: refused,
    calendarGet: refused,
    calendarConnect: refused,
    calendarDisconnect: refused,
    calendarAppleStatus: () => ({ status: 'notDetermined', eventCount: 0 }),
    calendarConnectApple: () => ({ status: 'unavailable', eventCount: 0 }),
    toolsList: refused,
    toolsRemove: refused,
    toolsConnect: refused,
  }) satisfies Answers
