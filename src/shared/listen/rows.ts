import type { ListenListRow } from '@ravvel/contract/core-module'
import { currentListenSource, listenBookOf, listenSourceOf } from '@ravvel/contract/listen'
import { timeZoneOffsets } from '@ravvel/i18n'
import { localeTag, type MessageKey, t } from '../i18n'
import type { ListenGroupName, ListenRow } from '../records/listen'
import { filterBy } from '../search'
import { extractWebHost } from './links'
import { durationWord } from './times'

export const WORDS_PER_MINUTE = 165

const LISTEN_GROUPS: readonly ListenGroupName[] = ['In progress', 'Not started', 'Finished']

/** What a list shows of a stored book; its item holds none of its text. */
export interface BookTotals {
  bookId: string
  words: number
  chars: number
  minutes: number
  cover: boolean
}

/** Source lines that are words; "PDF", "EPUB" and websites are the same in every language. */
const SOURCE_LABEL_KEYS: Readonly<Record<string, MessageKey>> = {
  'Pasted text': 'listen.source.pastedText',
  'Voice note': 'listen.source.voiceNote',
  'Meeting note': 'listen.source.meetingNote',
  'Kindle book': 'listen.source.kindleBook',
  'Word document': 'listen.source.wordDocument',
  'RTF document': 'listen.source.rtfDocument',
  'Text file': 'listen.source.textFile',
  'Web page': 'listen.source.webPage',
  'Scanned pages': 'listen.source.scannedPages',
}

/** What an item is, with the translated line about where it is from. */
export function listenSourceLabel(stored: string | null | undefined): ReturnType<typeof listenSourceOf> {
  const { kind, source } = listenSourceOf(stored)
  const key = kind === 'article' ? undefined : SOURCE_LABEL_KEYS[source]
  return { kind, source: key ? t(key) : source }
}

function groupOf({
  finishedAt,
  positionChars,
}: Pick<ListenListRow, 'finishedAt' | 'positionChars'>): ListenGroupName {
  if (finishedAt !== null) return 'Finished'
  return positionChars > 0 ? 'In progress' : 'Not started'
}

interface RowOptions {
  wordsPerMinute?: number
  rate?: number
  faviconUrl?: string | null
  book?: BookTotals
}

/** How many minutes the whole item takes, and which share of it was heard, from 0 to 1. */
export function lengthOf(
  { wordCount, bodyLength, positionChars }: ListenListRow,
  { wordsPerMinute = WORDS_PER_MINUTE, rate = 1, book }: RowOptions,
): { minutes: number; heard: number } {
  const chars = book?.chars ?? bodyLength
  return {
    minutes: (book?.minutes ?? wordCount / wordsPerMinute) / rate,
    heard: chars > 0 ? Math.min(1, positionChars / chars) : 0,
  }
}

/** An item as the library lists it. */
export function rowOf(
  item: ListenListRow,
  { wordsPerMinute, rate = 1, faviconUrl = null, book }: RowOptions = {},
): ListenRow {
  const { id, title, originalTitle, sourceUrl } = item
  const { kind, source } = listenSourceLabel(sourceUrl)
  const group = groupOf(item)
  const { minutes, heard } = lengthOf(item, { wordsPerMinute, rate, book })
  const isBegun = group === 'In progress'
  // Its item holds only the beginning of a book, and so nothing that tells its length.
  const isLengthKnown = book !== undefined || !listenBookOf(sourceUrl && currentListenSource(sourceUrl))
  const left = isBegun ? durationWord(minutes * (1 - heard), true) : durationWord(minutes)
  return {
    id,
    title,
    originalTitle,
    sourceUrl: sourceUrl && currentListenSource(sourceUrl),
    kind,
    from: t('listen.row.from', { source, date: dayFormat().format(item.createdAt) }),
    host: kind === 'article' ? extractWebHost(sourceUrl) : null,
    faviconUrl,
    at: isBegun && isLengthKnown ? Math.round(heard * 100) : null,
    left: isLengthKnown ? left : '',
    group,
    ...(book && { bookId: book.bookId, cover: book.cover }),
  }
}

let days: { key: string; format: Intl.DateTimeFormat } | undefined

/** Making one takes longer than a hundred rows. */
function dayFormat(): Intl.DateTimeFormat {
  const key = localeTag() + timeZoneOffsets()
  if (days?.key !== key)
    days = { key, format: new Intl.DateTimeFormat(localeTag(), { month: 'short', day: 'numeric' }) }
  return days.format
}

/** The references of our own to files and notes are nothing that people look for. */
const webAddress = (source: string | null): string =>
  source && !currentListenSource(source).startsWith('ravvel:') ? source : ''

interface ListOptions {
  query?: string
  wordsPerMinute?: number
  faviconUrls?: ReadonlyMap<string, string>
  books?: ReadonlyMap<string, BookTotals>
}

/** The rows that match a query: by group, the last played first in "In progress", the newest first in the others. */
export function listenRows(items: readonly ListenListRow[], options: ListOptions = {}): ListenRow[] {
  const { query = '', wordsPerMinute, faviconUrls, books } = options
  const tag = localeTag()
  const keyOf = ({ id, updatedAt }: ListenListRow) => `listen:${id}:${updatedAt}:${tag}`
  const fieldsOf = ({ title, originalTitle, sourceUrl }: ListenListRow) => [
    title,
    originalTitle ?? '',
    [webAddress(sourceUrl), listenSourceOf(sourceUrl).source, listenSourceLabel(sourceUrl).source].join(' '),
  ]
  const place = (item: ListenListRow) => LISTEN_GROUPS.indexOf(groupOf(item))
  const time = (item: ListenListRow) => (groupOf(item) === 'In progress' ? item.updatedAt : item.createdAt)
  return filterBy(items, query, keyOf, fieldsOf)
    .sort((one, other) => place(one) - place(other) || time(other) - time(one))
    .map((item) =>
      rowOf(item, { wordsPerMinute, faviconUrl: faviconUrls?.get(item.id), book: books?.get(item.id) }),
    )
}
