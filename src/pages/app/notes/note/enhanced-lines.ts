import type { EnhancedLine } from '@ravvel/contract/notes'
import { t } from '../../../../shared/i18n'

const ACTION_ITEMS = /^\s*action\s+items\s*$/i

/** Where the action items have a list of their own, the lines needn't repeat them. */
export function dropActionItemsSection(lines: readonly EnhancedLine[]): EnhancedLine[] {
  const heading = t('notes.section.actionItems').toLowerCase()
  let isAmongThem = false
  return lines.filter(({ kind, text }) => {
    if (kind === 'heading') isAmongThem = ACTION_ITEMS.test(text) || text.trim().toLowerCase() === heading
    return !isAmongThem
  })
}
