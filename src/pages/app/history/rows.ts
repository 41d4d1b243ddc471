/*
 * Prepares dictations for the list: groups them by day, shortens their text and names where they
 * were made. Grouping carries the current midnight from row to row and works out a new one once an
 * item is older, so it relies on items sorted newest first. The labels combine the item's device
 * id with what HistorySources knows about the devices.
 */
import { type MessageKey, t } from '../../../shared/i18n'
import type { HistoryItem, HistorySources } from '../../../shared/records/history'
import { groupRows } from '../../kit/row-groups'
import { dayHeading, midnight } from '../../kit/times'

/** Puts the dictations of each day, newest first, under its midnight; examples have no day. */
export const groupHistoryByDay = (items: HistoryItem[], example = false) =>
  groupRows<HistoryItem, number | null>(
    items,
    (item) => item.id,
    (item, day) => (example ? null : day && item.createdAt >= day ? day : midnight(item.createdAt)),
  )

/**
 * Only grouping with example set yields null, so null picks the heading for examples.
 */
export const dayRowHeading = (day: number | null) =>
  day === null ? t('library.history.exampleHeading') : dayHeading(day)

/** Shown, faded, to somebody who hasn't dictated yet. */
export function historyExampleItems(): HistoryItem[] {
  // The time 0 is no real moment; these items must be grouped with example set, or they would land
  // under a day around 1970.
  const example = (id: string, text: MessageKey, appName: string): HistoryItem => ({
    id,
    formatted: t(text),
    raw: '',
    appName,
    durationMs: 0,
    createdAt: 0,
  })
  return [
    example('e1', 'library.history.example.email', 'Gmail'),
    example('e2', 'library.history.example.chat', 'Slack'),
    example('e3', 'library.history.example.code', 'Cursor'),
  ]
}

const PREVIEW_LINES = 3

/**
 * Blank lines go before the cut, so "a", "", "b", "c", "d" shows a, b and c. A text of nothing but
 * whitespace gives an empty string.
 */
export function historyRowPreview(formatted: string): string {
  return formatted
    .split(/\r?\n/)
    .map((line) => line.replace(/\s+/g, ' ').trim())
    .filter(Boolean)
    .slice(0, PREVIEW_LINES)
    .join('\n')
}

const IMPORTED: Record<string, string> = {
  'imported:wispr_flow': 'Wispr Flow',
  'imported:typeless': 'Typeless',
}

const THIS_DEVICE: Record<string, MessageKey> = {
  iphone: 'library.history.device.thisIphone',
  ipad: 'library.history.device.thisIpad',
  mac: 'library.history.device.thisMac',
  windows: 'library.history.device.thisPc',
  linux: 'library.history.device.thisPc',
  'android-phone': 'library.history.device.thisPhone',
  'android-tablet': 'library.history.device.thisTablet',
}

/**
 * Functions, so that t runs when a label is needed and not once while the module loads.
 */
const OTHER_DEVICE: Record<string, () => string> = {
  iphone: () => 'iPhone',
  ipad: () => 'iPad',
  mac: () => 'Mac',
  windows: () => t('library.history.device.windowsPc'),
  linux: () => t('library.history.device.linuxPc'),
  'android-phone': () => t('library.history.device.androidPhone'),
  'android-tablet': () => t('library.history.device.androidTablet'),
}

/** Where a dictation was made: the device, and the application that it went into. */
export function historySourceLabel(item: HistoryItem, sources: HistorySources | null): string {
  const app = item.appName?.trim() ?? ''
  // Without a known own device, nothing can be told apart as this one or another, so the label is
  // the application, or empty if there is none.
  if (!sources?.thisDeviceId) return app
  const device = deviceLabel(item.deviceId ?? '', sources)
  return app ? t('library.history.sourceWithApp', { device, app }) : device
}

/**
 * An import's id names a product, so it is looked up first. The own id uses thisKind, others go
 * through kinds: "box" leads to linux and then to its label. A gap at any step ends in the general
 * name for another device.
 */
function deviceLabel(id: string, { thisDeviceId, thisKind, kinds }: HistorySources): string {
  const other = t('library.history.device.other')
  if (IMPORTED[id]) return IMPORTED[id]
  if (id === thisDeviceId) return THIS_DEVICE[thisKind] ? t(THIS_DEVICE[thisKind]) : other
  return OTHER_DEVICE[kinds[id] ?? '']?.() ?? other
}
