/*
 * Lists the action items of a note's write-up with a checkbox each, and sends a click on to the
 * bridge. No tick is kept in here: a box shows what note.ticked says, so it changes only once the
 * note itself has changed.
 */
import { t } from '../../../../shared/i18n'
import { ravvel } from '../../../kit/bridge'
import type { OpenNote } from '../open-note'

/** What somebody promised to do; the note's owner ticks off what is done. */
export function ActionItemsList({ open: { note, mine, attempt } }: { open: OpenNote }) {
  const items = note.writeup?.actionItems ?? []
  if (items.length === 0) return null
  // An item is known by its place in the write-up's list alone. The index sent here and the one
  // looked up in note.ticked must count the same array, so filtering or sorting the items before
  // the map would tick the wrong ones.
  const tick = (index: number, done: boolean) =>
    attempt(ravvel.notes.tick(note.id, index, done), t('notes.error.updateActionItem'))
  return (
    <section className="action-items" data-test="note-actions">
      <h2>{t('notes.section.actionItems')}</h2>
      <ul>
        {items.map(({ text, owner, from }, index) => {
          const isDone = note.ticked.includes(index)
          return (
            <li key={index} dir="auto" data-done={isDone || undefined}>
              <input
                type="checkbox"
                checked={isDone}
                title={t(isDone ? 'notes.actionItems.markNotDone' : 'notes.actionItems.markDone')}
                aria-label={text}
                disabled={!mine}
                data-test="action-tick"
                onChange={() => tick(index, !isDone)}
              />
              <span className="selectable" data-from={from}>
                {text}
              </span>
              <small dir="auto" data-test="action-owner">
                {owner || t('notes.actionItems.noOwner')}
              </small>
            </li>
          )
        })}
      </ul>
    </section>
  )
}
