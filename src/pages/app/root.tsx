/*
 * Holds the place of the whole window in one state and renders the sidebar, the screens and the
 * dialogs from it. Screens, sidebar, main process and test runs all change it by handing
 * `setPlace` a function from the old place to the new one, so changes made in quick succession
 * build on each other. The account decides what shows at all: nothing until it is known, the
 * sign-in gate while signed out, and the window after that. When the account changes hands or
 * workspace, `useOthersData` clears the place accordingly.
 */
import { useEffect, useRef, useState } from 'react'
import { t } from '../../shared/i18n'
import { normalizeAppPage } from '../../shared/ipc'
import { defaultHotkeyForPlatform, hotkeyLabel } from '../../shared/shortcuts'
import { useActivityReport } from '../kit/activity'
import { analytics } from '../kit/analytics'
import { ravvel } from '../kit/bridge'
import { Contained } from '../kit/contained'
import { LoadFailure } from '../kit/loaded'
import { WhatsNewNotice } from '../kit/update'
import { useSettings } from '../kit/use-settings'
import { SignInGate } from './account/sign-in-gate'
import { useWorkspaces } from './account/use-workspaces'
import type { App, Go, Move, ScreenName } from './app'
import { Frame } from './frame'
import { useMobileInvitation } from './home/use-mobile-invitation'
import { useMeetingPanel } from './notes/use-meeting-panel'
import { useNotesFolders } from './notes/use-notes-folders'
import {
  changePerson,
  changeWorkspace,
  navigate,
  openForTest,
  type Place,
  startPlace,
  type TestRequest,
} from './place'
import { SCREENS } from './screens'
import { Sidebar } from './sidebar'
import { scopeOf, useAccount } from './use-account'
import { loadedScreen, useLoadedPlace } from './use-loaded-place'
import { AppWindow, useSide } from './window'

export function AppRoot() {
  // The address of the window names the first page. The function form reads it on the first render
  // alone.
  const [wanted, setPlace] = useState(() =>
    startPlace(new URLSearchParams(window.location.search).get('page')),
  )
  // Changes are made to `wanted`, while the rendering below goes by `place`, which
  // `useLoadedPlace` derives from it.
  const place = useLoadedPlace(wanted)
  const account = useAccount()
  const hotkey = useSettings().value?.hotkey ?? defaultHotkeyForPlatform(ravvel.platform)
  const side = useSide()
  const go: Go = (screen, link, meeting) => {
    side.endPeek()
    setPlace((it) => navigate(it, screen, link, meeting))
  }
  // Merges the change into one screen's own part and leaves the others as they are. The merge is
  // shallow: a nested value such as `startMeeting` is replaced whole.
  const moveIn =
    <Name extends ScreenName>(name: Name): Move<Place[Name]> =>
    (change) =>
      setPlace((it) => ({ ...it, [name]: { ...it[name], ...change } }))

  const workspaces = useWorkspaces(account, place.screen === 'workspace', go)
  const notes = useNotesFolders(place.screen === 'notes', place.notes, moveIn('notes'), go)
  const mobile = useMobileInvitation(account, place.home, moveIn('home'))

  useRequests(setPlace)
  useOthersData(scopeOf(account), account?.personId ?? null, setPlace)
  useMeetingPanel(wanted.screen, go)
  const sub = place.screen === 'settings' ? place.settings.sub : null
  useActivityReport(place.page, sub)
  // Gives 'settings/about' for a page within the settings, 'settings' when none is open, and
  // 'sign_in' for whoever isn't signed in.
  const screenName = account?.status === 'signedIn' ? (sub ? `settings/${sub}` : place.screen) : 'sign_in'
  useEffect(() => {
    // While the account is still unknown the name would be 'sign_in' even for a signed-in person,
    // so nothing is reported yet.
    if (account) analytics.screen(screenName)
  }, [account, screenName])

  // The early returns stand below the hooks, which have to run in the same order on every render.
  if (!account) return null
  if (account.status !== 'signedIn')
    return <SignInGate account={account} onSignedIn={workspaces.onSignedIn} />
  if (!loadedScreen(place.screen)) return null

  const invite = () => go('workspace', 'invite')
  const { teamNudge } = workspaces
  const app: App = {
    account,
    go,
    invite,
    teamNudge,
    mobile,
    frame: { side },
    hotkey: hotkeyLabel(hotkey, ravvel.platform),
  }
  const sidebar = (
    <Sidebar
      active={place.screen}
      navigate={go}
      person={account}
      workspaceRow={workspaces.row}
      folders={notes.folders}
      invite={invite}
      getMobile={mobile.inSidebar ? mobile.open : undefined}
      sync={account.syncFairUseNotice ?? account.syncFailing}
    />
  )
  return (
    <>
      <AppWindow side={side} sidebar={sidebar}>
        {NAMES.map((name) => {
          // A screen whose code hasn't been loaded is skipped. One whose rules say `stays` remains
          // mounted when another is in front, so it keeps its state and learns from `shown` that
          // it is hidden.
          const Screen = loadedScreen(name)
          const shown = name === place.screen
          if (!Screen || !(shown || SCREENS[name].place.stays)) return null
          return (
            <Contained
              key={name}
              of={place[name]}
              instead={(again) =>
                shown && (
                  <Frame {...app.frame} active={name}>
                    <div className="page-column">
                      <LoadFailure message={t('bar.toast.service')} onRetry={again} />
                    </div>
                  </Frame>
                )
              }
            >
              <Screen app={app} place={place[name]} move={moveIn(name)} shown={shown} />
            </Contained>
          )
        })}
      </AppWindow>
      {workspaces.dialogs}
      {notes.dialog}
      {mobile.dialog}
      <WhatsNewNotice onMore={() => go('settings', 'about')} />
    </>
  )
}

const NAMES = Object.keys(SCREENS) as ScreenName[]

type SetPlace = (change: (place: Place) => Place) => void

declare global {
  interface Window {
    __ravvelTest?: (request: TestRequest) => void
  }
}

/** Goes where the main process asks, or a test run. */
function useRequests(setPlace: SetPlace): void {
  useEffect(() => {
    // Replaced on each run of the effect and not removed by its cleanup, which ends the
    // `onNavigate` subscription alone.
    window.__ravvelTest = (request) => setPlace((it) => openForTest(it, request))
    return ravvel.app.onNavigate((page, link, meeting) => {
      // Many fields keep what was typed when they are left, and one that merely disappears never is.
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
      // The page comes from outside as a name, so it is normalized before it may pick a screen.
      setPlace((it) => navigate(it, normalizeAppPage(page), link, meeting))
    })
  }, [setPlace])
}

/** What one person had open or asked for is never shown to the next, nor in another workspace. */
function useOthersData(scope: string | null, person: string | null, setPlace: SetPlace): void {
  const before = useRef({ scope, person })
  useEffect(() => {
    // The old values are taken out and replaced before the early return, so that the next run
    // compares with this one even if nothing is done now.
    const last = before.current
    before.current = { scope, person }
    // Without an earlier scope there is nothing to clear: this is the first load, or a sign-in
    // after a sign-out that has cleared already.
    if (!last.scope || last.scope === scope) return
    // The same person in another workspace keeps what `changeWorkspace` lets stand, such as the
    // History query. Signing out makes `scope` null and so counts as a change of person.
    setPlace(scope && last.person === person ? changeWorkspace : changePerson)
  }, [scope, person, setPlace])
}
