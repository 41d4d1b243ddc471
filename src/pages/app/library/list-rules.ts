/*
 * Holds the rules for library entries apart from any drawing: which entries a scope or source
 * takes in, their order, who may change them, and how owner and long text are worded. The
 * functions change none of their arguments; `sorted` returns a new array.
 */
import { t } from '../../../shared/i18n'
import type { LibraryView, Source, Visibility } from '../../../shared/records/library'

export interface Entry {
  id: string
  visibility: Visibility
  ownerId?: string
  createdAt: number
  source: Source
}

export type Scope = 'all' | 'personal' | 'shared'
export type SourceFilter = 'all' | Source
/**
 * The sort button steps through this array, so its order is the order of the clicks.
 */
export const SORTS = ['az', 'za', 'newest'] as const
export type Sort = (typeof SORTS)[number]

export const inScope = ({ visibility }: Entry, scope: Scope): boolean =>
  scope === 'all' || (visibility === 'shared') === (scope === 'shared')

export const ofSource = ({ source }: Entry, filter: SourceFilter): boolean =>
  filter === 'all' || (source === 'learned') === (filter === 'learned')

/** Quotes and other signs at its beginning don't count in a name's place. */
const sortKey = (name: string) => name.replace(/^[^\p{L}\p{N}]+/u, '').toLowerCase()

/**
 * Compares by code units, not by locale: "é" comes after "z".
 */
const compare = (a: string | number, b: string | number) => (a < b ? -1 : a > b ? 1 : 0)

export function sorted<T extends Entry>(items: readonly T[], sort: Sort, name: (item: T) => string): T[] {
  // The key is worked out once for each item instead of at every comparison.
  const keyed = items.map((item) => ({ item, key: sortKey(name(item)) }))
  keyed.sort((a, b) => compare(a.key, b.key))
  if (sort === 'za') keyed.reverse()
  // Sorting is stable, so entries of the same time keep the alphabetical order made above.
  if (sort === 'newest') keyed.sort((a, b) => b.item.createdAt - a.item.createdAt)
  return keyed.map(({ item }) => item)
}

export function provenance({ ownerId }: Entry, { me, names }: LibraryView): string {
  if (ownerId === me) return t('library.row.sharedByYou')
  // An entry without an owner, or with one missing from `names`, is credited to an unnamed
  // teammate.
  const name = ownerId && names[ownerId]
  return name ? t('library.row.sharedBy', { name }) : t('library.row.sharedByTeammate')
}

/** People change what is theirs; owners and admins of a workspace everything in it. */
export const mayEdit = ({ ownerId }: Entry, { me, workspace }: LibraryView): boolean =>
  ownerId === undefined || ownerId === me || workspace?.role === 'owner' || workspace?.role === 'admin'

const LONGEST_PREVIEW = 64

/** The beginning of a long text on one line. */
export function shortened(text: string): string {
  const line = text.replace(/\s+/g, ' ')
  if (line.length <= LONGEST_PREVIEW) return line
  // The search starts at index 64, so a word that ends exactly there stays whole. Without a usable
  // blank the line is cut at 64 characters.
  const blank = line.lastIndexOf(' ', LONGEST_PREVIEW)
  return `${line.slice(0, blank > 0 ? blank : LONGEST_PREVIEW).replace(/[\s.,;:…]+$/, '')}…`
}
