/*
 * Draws one row that words and snippets share, with its source mark, its content, its scope and
 * its buttons. It keeps no state and changes nothing itself: the caller passes the content as
 * children and a handler for each button. The view decides which buttons there are, the scope
 * decides what is said about ownership.
 */
import type { ReactNode } from 'react'
import { t } from '../../../shared/i18n'
import type { LibraryView } from '../../../shared/records/library'
import { IconButton } from '../../kit/controls'
import { Icon } from '../../kit/icons'
import { ListRow } from '../../kit/list-row'
import { type Entry, mayEdit, provenance, type Scope } from './list-rules'
import { isTeam } from './use-library'

interface Props {
  /**
   * Also the stem of the row's test ids, such as word-row and snippet-source-learned.
   */
  kind: 'word' | 'snippet'
  item: Entry
  /** What the row is called when it is edited or deleted. */
  name: string
  view: LibraryView
  scope: Scope
  onEdit: () => void
  onShare: () => void
  onDelete: () => void
  children: ReactNode
  data: Record<`data-${string}`, string>
}

/** A word or a snippet: how it came here, what it is, whose it is, and what may be done with it. */
export function EntryRow({
  kind,
  item,
  name,
  view,
  scope,
  onEdit,
  onShare,
  onDelete,
  children,
  data,
}: Props) {
  const isShared = item.visibility === 'shared'
  const isLearned = item.source === 'learned'
  const tip = isLearned
    ? t(kind === 'word' ? 'library.dictionary.source.learnedTip' : 'library.snippets.source.learnedTip')
    : t('library.common.source.manualTip')
  // Names what a press will do, while aria-pressed says how things stand: a shared entry offers to
  // become personal and is pressed.
  const share = isShared ? t('library.share.makePersonal') : t('library.share.withTeam')
  // Without the right to edit this is false and the row has no buttons at all; the share button
  // needs a team besides.
  const actions = mayEdit(item, view) && (
    <>
      <IconButton
        icon="pencil"
        label={t('library.common.editItemAria', { item: name })}
        title={t('library.common.edit')}
        test="row-edit"
        data-search-open
        onClick={onEdit}
      />
      {isTeam(view) && (
        <IconButton
          icon="people"
          label={share}
          test="row-share"
          data-on={isShared || undefined}
          aria-pressed={isShared}
          onClick={onShare}
        />
      )}
      <IconButton
        icon="trash"
        label={t('library.common.deleteItemAria', { item: name })}
        title={t('common.delete')}
        test="row-delete"
        onClick={onDelete}
      />
    </>
  )
  // The badge shows under all, where both kinds mix. Provenance goes with shared entries under all
  // and shared, so a personal entry never has it.
  return (
    <ListRow
      className="entry-row"
      data-test={`${kind}-row`}
      data-source={item.source}
      actions={actions}
      {...data}
    >
      <span
        className="entry-source"
        data-learned={isLearned || undefined}
        title={tip}
        data-test={`${kind}-source-${isLearned ? 'learned' : 'manual'}`}
      >
        <Icon name={isLearned ? 'sparkle' : 'plus'} size={13} />
      </span>
      <span className="entry-text" dir="auto">
        {children}
      </span>
      {scope === 'all' && (
        <span className="entry-badge" data-test={isShared ? `${kind}-shared-icon` : 'scope-badge-personal'}>
          {isShared ? t('library.scope.badgeShared') : t('library.scope.personal')}
        </span>
      )}
      {scope !== 'personal' && isShared && <small>{provenance(item, view)}</small>}
    </ListRow>
  )
}
