/*
 * Draws the controls around a library list: title with count, scope tabs, search, sort button,
 * source filter, banners and error notices. The components keep no state; values and callbacks
 * come in through props, and a click merely reports the new choice to the parent. Counts on tabs
 * and filters use the predicates of list-rules, so they agree with any list filtered by the same
 * ones.
 */
import './library.css'
import type { ReactNode } from 'react'
import { localeTag, t } from '../../../shared/i18n'
import { Button, IconButton } from '../../kit/controls'
import { Icon, type IconName } from '../../kit/icons'
import { PageSearchField } from '../../kit/search-field'
import { type Entry, inScope, ofSource, type Scope, SORTS, type Sort, type SourceFilter } from './list-rules'

/**
 * The formatter is built on each call, so that a count follows the locale in force at that moment.
 */
const format = (count: number) => new Intl.NumberFormat(localeTag()).format(count)

/**
 * A count of zero is left out, so an empty list shows its bare title.
 */
export const PageTitle = ({ title, count }: { title: string; count: number }) => (
  <>
    {title} {count > 0 && <small data-test="page-count">{format(count)}</small>}
  </>
)

/**
 * The labels are functions because a text looked up while the module loads would stay in the
 * language of that moment. The order of the keys is also the order of the tabs.
 */
const SCOPES: Record<Scope, () => string> = {
  all: () => t('library.scope.all'),
  personal: () => t('library.scope.personal'),
  shared: () => t('library.scope.shared'),
}

/**
 * Gives undefined for 'all', so a caller can tell "no particular scope" from a scope that has a
 * name.
 */
export const scopeName = (scope: Scope): string | undefined => (scope === 'all' ? undefined : SCOPES[scope]())

interface ScopeBarProps {
  /**
   * The tab counts are taken from these items as they come. A list already narrowed to one scope
   * would make the other tabs show zero.
   */
  items: readonly Entry[]
  scope: Scope
  onScope: (scope: Scope) => void
  sort: Sort
  onSort: (sort: Sort) => void
  query: string
  onQuery: (query: string) => void
  searchLabel: string
  refreshing: boolean
  onRefresh: () => void
}

/**
 * The sort button steps through SORTS and wraps round: from 'newest' at index 2, (2 + 1) % 3 gives
 * 0, which is 'az' again. Tab counts are hidden altogether while there are no items, rather than
 * showing a row of zeros.
 */
export function LibraryScopeBar(props: ScopeBarProps) {
  const { items, scope, sort, onSort } = props
  // This names the order in force, not the one that the next click brings.
  const order = t(`library.sort.${sort}`)
  return (
    <div className="library-bar" data-test="scope-bar">
      <div className="library-tabs" role="tablist" aria-label={t('library.scope.aria')}>
        {(Object.keys(SCOPES) as Scope[]).map((it) => (
          <button
            key={it}
            type="button"
            role="tab"
            aria-selected={it === scope}
            data-test={`scope-${it}`}
            onClick={() => props.onScope(it)}
          >
            {SCOPES[it]()}
            {items.length > 0 && <small>{format(items.filter((item) => inScope(item, it)).length)}</small>}
          </button>
        ))}
      </div>
      <PageSearchField
        label={props.searchLabel}
        value={props.query}
        onChange={props.onQuery}
        test="lib-search"
      />
      <button
        type="button"
        className="library-sort"
        data-test="sort-toggle"
        title={t('library.sort.title', { order })}
        aria-label={t('library.sort.aria', { order })}
        onClick={() => onSort(SORTS[(SORTS.indexOf(sort) + 1) % SORTS.length]!)}
      >
        {order}
      </button>
      <IconButton
        icon="refresh"
        label={t('library.common.refresh')}
        test="refresh-btn"
        aria-busy={props.refreshing}
        onClick={props.onRefresh}
      />
    </div>
  )
}

/**
 * 'all' has no icon and borrows the label of the scope tab. An entry counts under exactly one of
 * the other two, since ofSource treats whatever isn't learned as manual.
 */
const SOURCES: { id: SourceFilter; icon?: IconName; label: () => string }[] = [
  { id: 'all', label: () => t('library.scope.all') },
  { id: 'learned', icon: 'sparkle', label: () => t('library.source.learned') },
  { id: 'manual', icon: 'plus', label: () => t('library.source.manual') },
]

/** `items` are those of the scope. */
export function SourceFilterBar(props: {
  /**
   * These should not be narrowed by source beforehand, because each button counts its own matches
   * in them, including the buttons that aren't pressed.
   */
  items: readonly Entry[]
  filter: SourceFilter
  onFilter: (filter: SourceFilter) => void
}) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would be drawn as a box of its own
    <div
      className="library-sources"
      role="group"
      aria-label={t('library.source.aria')}
      data-test="source-filter-bar"
    >
      {SOURCES.map(({ id, icon, label }) => (
        <button
          key={id}
          type="button"
          aria-pressed={id === props.filter}
          data-test={`source-${id}`}
          onClick={() => props.onFilter(id)}
        >
          {icon && <Icon name={icon} size={13} />}
          {label()}
          <small>{format(props.items.filter((item) => ofSource(item, id)).length)}</small>
        </button>
      ))}
    </div>
  )
}

/** What a chip stands for: a term, or a phrase and what it becomes. */
export type Chip = string | [from: string, to: string]

/**
 * `test` names the banner and is also the stem for the names of its parts, such as `-dismiss` and
 * `-chips-label`. Without `onDismiss` the banner has no close button.
 */
interface BannerProps {
  test: string
  title: string
  body: string
  chips?: Chip[]
  chipsLabel?: string
  action?: { label: string; test: string; primary?: boolean; onClick: () => void }
  onDismiss?: () => void
}

/**
 * Chips are keyed by their text, a pair as "from,to", so the chips of one banner have to differ
 * from each other. `chipsLabel` appears only together with chips.
 */
export function LibraryBanner({ test, title, body, chips = [], chipsLabel, action, onDismiss }: BannerProps) {
  return (
    <section className="library-banner" data-test={test}>
      {onDismiss && (
        <IconButton
          icon="close"
          label={t('library.common.dismiss')}
          test={`${test}-dismiss`}
          onClick={onDismiss}
        />
      )}
      <h2>{title}</h2>
      <p>{body}</p>
      {chips.length > 0 && (
        <div className="library-chips">
          {chipsLabel && <span data-test={`${test}-chips-label`}>{chipsLabel}</span>}
          {chips.map((chip) => (
            <span key={String(chip)} className="library-chip">
              {typeof chip === 'string' ? (
                chip
              ) : (
                <>
                  {t('library.common.quoted', { text: chip[0] })} → {chip[1]}
                </>
              )}
            </span>
          ))}
        </div>
      )}
      {action && (
        <Button small look={action.primary ? 'primary' : 'plain'} test={action.test} onClick={action.onClick}>
          {action.label}
        </Button>
      )}
    </section>
  )
}

/**
 * The alert role makes screen readers announce the text when it appears. It stays until the parent
 * removes it in answer to `onDismiss`.
 */
export const LibraryError = ({ text, onDismiss }: { text: string; onDismiss: () => void }) => (
  <div className="library-error" role="alert" data-test="library-error">
    <Icon name="warning" />
    <p>{text}</p>
    <Button small onClick={onDismiss}>
      {t('library.common.dismiss')}
    </Button>
  </div>
)

export const LibraryUnavailable = ({ feature }: { feature: string }) => (
  <div className="library-unavailable" data-test="lib-unavailable">
    <strong>{t('library.unavailable.title', { feature })}</strong>
    <p>{t('library.unavailable.body')}</p>
  </div>
)

/**
 * Puts a language's own quotation marks around children that may be elements, such as a
 * highlighted search match. `text` serves just as the tooltip, so the children have to show the
 * words themselves.
 */
export const Quoted = ({ text, children }: { text: string; children: ReactNode }) => {
  const [open, close] = t('library.common.quoted', { text: '\uE000' }).split('\uE000')
  return (
    <span title={text}>
      {open}
      {children}
      {close}
    </span>
  )
}
