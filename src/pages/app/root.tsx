import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import { t } from '../../shared/i18n'
import { type AppPage, normalizeAppPage } from '../../shared/ipc'
import type { AccountView } from '../../shared/records/account'
import { defaultHotkeyForPlatform, hotkeyLabel } from '../../shared/shortcuts'
import { useActivityReport } from '../kit/activity'
import { analytics } from '../kit/analytics'
import { ravvel } from '../kit/bridge'
import { useLive } from '../kit/live'
import { PermissionBanner, usePermissionNotice } from '../kit/permission'
import { WhatsNewNotice } from '../kit/update'
import { useSettings } from '../kit/use-settings'
import { SignInGate } from './account/sign-in-gate'
import type { ShownNudge } from './account/use-team-nudge'
import { useWorkspaces } from './account/use-workspaces'
import { WorkspaceScreen } from './account/workspace-screen'
import { Frame, type FrameProps } from './frame'
import { type History, useHistory } from './history/use-history'
import { useNotesFolders } from './notes/use-notes-folders'
import { PAGES } from './pages'
import { followRequest, navigate, openWorkspace, type Place, startPlace, type WorkspacePlace } from './place'
import { HomePlaceholder, PlaceholderPage } from './placeholder'
import { SCREENS } from './screens'
import { Sidebar } from './sidebar'
import { scopeOf, useAccount } from './use-account'
import { AppWindow, useSide } from './window'

/** What the window knows and can do: a screen takes from it what it needs. */
export interface App {
  account: AccountView
  place: Place
  go: (page: AppPage, sub?: string) => void
  /** Changes where the person is within a page. */
  move: (change: Partial<Place>) => void
  openWorkspace: (page: WorkspacePlace['page'], inviting?: boolean) => void
  invite: () => void
  /** The suggestion about teams that Home shows. */
  teamNudge: ShownNudge | null
  frame: FrameProps
  hotkey: string
  history: History
}

export function AppRoot() {
  const [place, setPlace] = useState(() =>
    startPlace(new URLSearchParams(window.location.search).get('page')),
  )
  const account = useAccount()
  const scope = scopeOf(account)
  const history = useHistory(scope, place.query, place.dictation)
  const hotkey = useHotkeyLabel()
  const side = useSide()
  const go = (page: AppPage, sub?: string) => {
    side.endPeek()
    setPlace((it) => navigate(it, page, sub))
  }
  const move = (change: Partial<Place>) => setPlace((it) => ({ ...it, ...change }))

  const showWorkspace: App['openWorkspace'] = (page, inviting) =>
    setPlace((it) => openWorkspace(it, page, inviting))
  const workspaces = useWorkspaces(account, place.workspace !== null, { go, openWorkspace: showWorkspace })

  const notes = useNotesFolders(place, { go, move })
  useEffect(
    () =>
      ravvel.app.onNavigate((page, sub, meeting) => setPlace((it) => followRequest(it, page, sub, meeting))),
    [],
  )
  const onTest = useEffectEvent((request: TestRequest) => {
    setPlace((it) => openForTest(it, request))
    if (request.id) history.refresh()
  })
  useEffect(() => {
    window.__ravvelTest = (request) => onTest(request)
  }, [])
  const scopeBefore = useRef(scope)
  useEffect(() => {
    // Whatever was open belonged to somebody else, or to another workspace.
    if (scopeBefore.current && scopeBefore.current !== scope) {
      setPlace((it) => ({
        ...it,
        dictation: null,
        dialog: null,
        rowMenu: null,
        // Nor is the next person served what this one asked for.
        ...(!scope && { startMeeting: { count: 0, context: null }, askNotes: 0 }),
      }))
    }
    scopeBefore.current = scope
  }, [scope])
  useMeetingPanel()
  useActivityReport(place.page, place.sub)
  useEffect(() => {
    if (account) analytics.screen(screenName(account, place))
  }, [account, place])

  if (!account) return null
  if (account.status !== 'signedIn')
    return <SignInGate account={account} onSignedIn={workspaces.onSignedIn} />

  const invite = () => showWorkspace('members', true)
  const app: App = {
    account,
    place,
    go,
    move,
    openWorkspace: showWorkspace,
    invite,
    teamNudge: workspaces.teamNudge,
    frame: { side },
    hotkey,
    history,
  }
  const sidebar = (
    <Sidebar
      active={place.workspace ? 'workspace' : place.page}
      navigate={go}
      person={account}
      workspaceRow={workspaces.row}
      folders={notes.folders}
      invite={invite}
      sync={account.syncFairUseNotice ?? account.syncFailing}
    />
  )
  return (
    <>
      <AppWindow side={side} sidebar={sidebar}>
        {place.workspace ? (
          <WorkspaceScreen app={app} place={place.workspace} />
        ) : (
          (SCREENS[place.page]?.(app) ??
          (place.page === 'home' ? <Home {...app} /> : <LaterScreen {...app} />))
        )}
      </AppWindow>
      {workspaces.dialogs}
      {notes.dialog}
      <WhatsNewNotice onMore={() => go('settings', 'about')} />
    </>
  )
}

function LaterScreen({ frame, place, hotkey, go }: App): ReactNode {
  return (
    <Frame {...frame} active={place.page} heading={t(PAGES[place.page].label)}>
      <PlaceholderPage page={place.page} hotkey={hotkey} onHistory={() => go('history')} />
    </Frame>
  )
}

function Home({ frame, hotkey, go }: App): ReactNode {
  const notice = usePermissionNotice()
  return (
    <Frame {...frame} active="home">
      <div className="page-column">
        {notice && <PermissionBanner key={notice.permission} notice={notice} />}
        <HomePlaceholder hotkey={hotkey} onHistory={() => go('history')} />
      </div>
    </Frame>
  )
}

function useHotkeyLabel(): string {
  const hotkey = useSettings().value?.hotkey ?? defaultHotkeyForPlatform(ravvel.platform)
  return hotkeyLabel(hotkey, ravvel.platform)
}

/** Beside a call the window shrinks to a panel that shows nothing but the note. */
function useMeetingPanel(): void {
  const { value: docked } = useLive(ravvel.notes.meetingPanel, { pushes: ravvel.notes.onMeetingPanel })
  useEffect(() => {
    if (docked) document.documentElement.dataset.panel = 'meeting'
    else delete document.documentElement.dataset.panel
  }, [docked])
}

function screenName(account: AccountView, { page, sub, workspace }: Place): string {
  if (account.status !== 'signedIn') return 'sign_in'
  if (workspace) return 'workspace'
  return sub ? `settings/${sub}` : page
}

/** What a test run asks of the window; absent fields are empty. */
interface TestRequest {
  page: string
  id: string
  sub: string
  open: string
}

declare global {
  interface Window {
    __ravvelTest?: (request: TestRequest) => void
  }
}

function openForTest(place: Place, { page, id, sub, open }: TestRequest): Place {
  if (page === 'library') {
    return navigate(place, sub === 'Snippets' ? 'snippets' : sub.startsWith('Style') ? 'style' : 'dictionary')
  }
  if (page === 'workspace') return openWorkspace(place, sub === 'members' ? 'members' : 'settings')
  const there = page ? navigate(place, normalizeAppPage(page), sub || null) : place
  if (page === 'notes') return { ...there, note: id || null }
  if (page === 'listen') return { ...there, item: id || null }
  if (open === 'row-menu') return { ...there, rowMenu: id || null }
  return { ...there, dictation: id || null, moreMenu: open === 'more' }
}
