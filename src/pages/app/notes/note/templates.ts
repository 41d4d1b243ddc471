import type { EnhanceTemplateId } from '@ravvel/contract/notes'
import type { MessageKey } from '../../../../shared/i18n'

/** The shapes that a write-up can take, in the menu's order. */
export const NOTE_TEMPLATES: Array<[id: EnhanceTemplateId, label: MessageKey, description: MessageKey]> = [
  ['auto', 'notes.template.auto.label', 'notes.template.auto.description'],
  ['general', 'notes.template.general.label', 'notes.template.general.description'],
  ['one_on_one', 'notes.template.oneOnOne.label', 'notes.template.oneOnOne.description'],
  ['sales', 'notes.template.sales.label', 'notes.template.sales.description'],
  ['standup', 'notes.template.standup.label', 'notes.template.standup.description'],
  ['executive', 'notes.template.executive.label', 'notes.template.executive.description'],
]
