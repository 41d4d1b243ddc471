import { setTimeout as pause } from 'node:timers/promises'
import { t } from '../../shared/i18n'
import type { ReadingStatus } from '../../shared/records/bar'
import type { ListenPlayback } from '../../shared/records/listen'
import { formatKeycaps, RIGHT_ALT_CAP } from '../../shared/shortcuts'
import { messageOf } from '../message-of'
import { inMenu, type MenuItems } from '../tray/menu'

/** What the tray shows of reading aloud, read whenever its menu opens. */
export interface TrayListenState {
  copiedLink: CopiedLink | null
  playback: TrayPlayback | null
  /** The keys of the Listen shortcut. */
  readShortcut: string[] | null
}

export interface CopiedLink {
  url: string
  host: string
}

export interface TrayPlayback {
  status: ReadingStatus
  title: string
  /** The bar reads selected text, the page is the Listen screen. */
  source: 'bar' | 'page'
}

export interface TrayListenActions {
  listenToLink(url: string): unknown
  readSelection(): unknown
  pauseListen(): unknown
  resumeListen(): unknown
  openListen(): unknown
  addArticle(): unknown
}

const READ_MS = 60
const TITLE_MAX = 32
const LINK_MAX = 2048

/** The link on the clipboard. The menu opens at once, even when the clipboard's owner doesn't answer. */
export async function readCopiedLink(
  readText: () => Promise<string>,
  log: (line: string) => void,
  limitMs = READ_MS,
): Promise<CopiedLink | null> {
  const over = new AbortController()
  const limit = pause(limitMs, null, { signal: over.signal }).catch(() => null)
  const link = readText()
    .then(copiedLinkOf)
    .catch((error) => {
      log(`tray listen state failed: ${messageOf(error)}`)
      return null
    })
  return Promise.race([link, limit]).finally(() => over.abort())
}

/** The bar's reading was begun last, so that it wins over the Listen screen's player. */
export function currentPlayback(
  bar: Omit<TrayPlayback, 'source'> | null,
  page: ListenPlayback | null,
): TrayPlayback | null {
  if (bar) return { status: bar.status, title: bar.title, source: 'bar' }
  return page && { status: page.status, title: page.title, source: 'page' }
}

/** A title that fits into a menu, cut between words where that loses little. */
export function shortTitle(title: string, limit = TITLE_MAX): string {
  const whole = title.replace(/\s+/g, ' ').trim()
  if (!whole) return t('listen.tray.untitled')
  if (whole.length <= limit) return whole
  const cut = whole.slice(0, limit - 1)
  const space = cut.lastIndexOf(' ')
  const words = space >= 0.6 * limit ? cut.slice(0, space) : cut
  return `${words.replace(/[\s.,;:–—-]+$/, '')}…`
}

/** The address of a website, when the clipboard holds one and nothing else. */
export function copiedLinkOf(text: string | null | undefined): CopiedLink | null {
  const given = text?.trim() ?? ''
  if (given.length > LINK_MAX || !/^https?:\/\/\S+$/i.test(given) || !URL.canParse(given)) return null
  const { href, host, hostname } = new URL(given)
  return hostname.includes('.') ? { url: href, host: host.replace(/^www\./i, '') } : null
}

const ACCEL: Partial<Record<string, string>> = {
  '⌃': 'Control',
  ctrl: 'Control',
  control: 'Control',
  '⌥': 'Alt',
  alt: 'Alt',
  option: 'Alt',
  '⇧': 'Shift',
  shift: 'Shift',
  '⌘': 'Command',
  cmd: 'Command',
  command: 'Command',
  win: 'Super',
  super: 'Super',
  meta: 'Super',
}

/** The shortcut as menus write it; null for keys that they can't name, such as those of one side of the keyboard. */
export function shortcutAccelerator(keys: readonly string[] | null): string | null {
  const words = (keys ?? []).map((given) => {
    const key = given.trim()
    return ACCEL[key.toLowerCase()] ?? (/^[a-z0-9]$/i.test(key) ? key.toUpperCase() : null)
  })
  const isWhole = words.length > 1 && !words.includes(null)
  const hasKey = words.some((word) => word?.length === 1)
  return isWhole && hasKey ? words.join('+') : null
}

export function buildListenItems(
  { playback, copiedLink, readShortcut }: TrayListenState,
  actions: TrayListenActions,
  platform: string,
): MenuItems {
  const items: MenuItems = []
  if (playback) {
    const title = inMenu(shortTitle(playback.title))
    items.push(
      playback.status === 'paused'
        ? {
            id: 'listen-resume',
            label: t('listen.tray.resume', { title }),
            click: () => actions.resumeListen(),
          }
        : {
            id: 'listen-pause',
            label: t('listen.tray.pause', { title }),
            click: () => actions.pauseListen(),
          },
    )
  }
  if (copiedLink) items.push(linkItem(copiedLink, actions, platform))
  else if (!playback) {
    const label = t('listen.tray.listenToArticle')
    items.push({ id: 'listen-add', label, click: () => actions.addArticle() })
  }
  const click = () => actions.readSelection()
  items.push({ id: 'listen-selection', ...selectionLabel(readShortcut, platform), click })
  if (playback) {
    items.push({ id: 'listen-open', label: t('listen.tray.openListen'), click: () => actions.openListen() })
  }
  return items
}

/** Only a Mac shows the tooltip. Elsewhere it tells two links of one website apart, which read the same. */
function linkItem(
  { url, host }: CopiedLink,
  actions: TrayListenActions,
  platform: string,
): MenuItems[number] {
  const own =
    platform === 'darwin'
      ? { label: t('listen.tray.listenToCopiedLink'), sublabel: host }
      : { label: t('listen.tray.listenToCopiedLinkHost', { host }) }
  return { id: 'listen-link', ...own, toolTip: url, click: () => actions.listenToLink(url) }
}

/** The helper owns the shortcut; the menu only shows it. */
function selectionLabel(keys: string[] | null, platform: string): MenuItems[number] {
  const label = t('listen.tray.readSelection')
  if (!keys?.length) return { label }
  const accelerator = shortcutAccelerator(keys)
  const caps = formatKeycaps(keys, platform)
  const isMac = platform === 'darwin'
  const hint = isMac && { toolTip: t('listen.tray.shortcutHint', { shortcut: caps.join(' ') }) }
  if (accelerator) return { label, accelerator, registerAccelerator: false, ...hint }
  const written = caps.map((cap) => (cap === RIGHT_ALT_CAP ? t('keys.rightAlt') : cap)).join(' + ')
  return isMac ? { label, sublabel: written, ...hint } : { label: `${label}  (${written})` }
}
