import type { ComponentType } from 'react'
import type { AppPage } from '../../shared/ipc'
import type { AccountView } from '../../shared/records/account'
import type { MeetingContext } from '../../shared/records/meeting'
import type { ShownNudge } from './account/use-team-nudge'
import type { FrameProps } from './frame'
import type { MobileInvitation } from './home/use-mobile-invitation'

/** The pages that the sidebar lists, and those about the current workspace. */
export type ScreenName = AppPage | 'workspace'

/** What the window knows and can do for every screen. */
export interface App {
  account: AccountView
  go: Go
  /** Invites people to the workspace. */
  invite: () => void
  /** The suggestion about teams that Home shows. */
  teamNudge: ShownNudge | null
  mobile: MobileInvitation
  frame: FrameProps
  hotkey: string
}

/**
 * Goes to a screen and, with a link, to something there: `go('notes', id)`, `go('settings', 'shortcuts')`. The main
 * process's requests come the same way: `go('notes', 'new-meeting', meeting)`.
 */
export type Go = (screen: ScreenName, link?: string | null, meeting?: MeetingContext | null) => void

export interface ScreenProps<Own> {
  app: App
  /** Where the person is within the screen. */
  place: Own
  move: Move<Own>
  /** False only for a screen that stays while the person is elsewhere: it draws nothing then. */
  shown: boolean
}

export type Move<Own> = (change: Partial<Own>) => void

/** A screen's own part of where the person is, and how that follows them through the window. */
export interface PlaceRules<Own> {
  start: Own
  /** The person comes here, or asks for this screen once more; the link is null for the screen as such. */
  enter?(own: Own, link: string | null, meeting: MeetingContext | null): Own
  leave?(own: Own): Own
  /** From now on another workspace's data show. For another person every screen starts afresh. */
  changeWorkspace?(own: Own): Own
  /** A test run wants to see something open, such as a menu; `id` is that of the item it named. */
  openForTest?(own: Own, what: string, id: string | null): Own
  /** Once opened, the screen keeps its data while the person is elsewhere; see `shown`. */
  stays?: boolean
}

export interface ScreenEntry<Own> {
  place: PlaceRules<Own>
  load: () => Promise<ComponentType<ScreenProps<Own>>>
}
