import { type AppPage, normalizeAppPage } from '../../shared/ipc'
import type { MeetingContext } from '../../shared/records/meeting'
import type { PlaceRules, ScreenName } from './app'
import { SCREENS } from './screens'

/** Where the person is in the window, and within each of its screens. */
export type Place = { [Name in ScreenName]: (typeof SCREENS)[Name]['place']['start'] } & {
  screen: ScreenName
  /** The page that shows, or over which the workspace's own lie. */
  page: AppPage
}

const NAMES = Object.keys(SCREENS) as ScreenName[]
const rulesOf = (name: ScreenName): PlaceRules<unknown> => SCREENS[name].place

export function startPlace(wanted: string | null): Place {
  const page = normalizeAppPage(wanted)
  const own = Object.fromEntries(NAMES.map((name) => [name, rulesOf(name).start]))
  return { ...own, screen: page, page } as Place
}

export function navigate(
  place: Place,
  screen: ScreenName,
  link: string | null = null,
  meeting: MeetingContext | null = null,
): Place {
  const left =
    place.screen === screen ? place : change(place, place.screen, (rules, own) => rules.leave?.(own))
  const page = screen === 'workspace' ? place.page : screen
  return change({ ...left, screen, page }, screen, (rules, own) => rules.enter?.(own, link, meeting))
}

/** Whatever was open belonged to another workspace. */
export const changeWorkspace = (place: Place): Place =>
  NAMES.reduce((it, name) => change(it, name, (rules, own) => rules.changeWorkspace?.(own)), place)

/** The next person stays on the page, but finds nothing of what the last one did or asked for there. */
export const changePerson = ({ screen, page }: Place): Place => ({ ...startPlace(page), screen })

/** What a test run asks of the window; absent fields are empty. */
export interface TestRequest {
  page: string
  id: string
  sub: string
  open: string
}

export function openForTest(place: Place, { page, id, sub, open }: TestRequest): Place {
  const screen = page ? screenForTest(page, sub) : place.screen
  const there = navigate(place, screen, id || sub || null)
  return open ? change(there, screen, (rules, own) => rules.openForTest?.(own, open, id || null)) : there
}

function screenForTest(page: string, sub: string): ScreenName {
  if (page === 'workspace') return page
  if (page !== 'library') return normalizeAppPage(page)
  return sub === 'Snippets' ? 'snippets' : sub.startsWith('Style') ? 'style' : 'dictionary'
}

type Change = (rules: PlaceRules<unknown>, own: unknown) => unknown

/** A screen without a rule for the occasion stays as it is. */
const change = (place: Place, name: ScreenName, next: Change): Place => ({
  ...place,
  [name]: next(rulesOf(name), place[name]) ?? place[name],
})
