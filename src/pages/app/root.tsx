import { useEffect, useState } from 'react'
import { t } from '../../shared/i18n'
import type { AppPage } from '../../shared/ipc'
import type { AccountView } from '../../shared/records/account'
import { ravvel } from '../kit/bridge'
import { Frame, type FrameProps } from './frame'
import { PAGES } from './pages'
import { followRequest, navigate, startPlace } from './place'

export function AppRoot() {
  const [place, setPlace] = useState(() =>
    startPlace(new URLSearchParams(window.location.search).get('page')),
  )
  const [sideOpen, setSideOpen] = useState(true)
  const account = useAccount()
  const go = (page: AppPage, sub?: string) => setPlace((it) => navigate(it, page, sub))

  useEffect(
    () =>
      ravvel.app.onNavigate((page, sub, meeting) => setPlace((it) => followRequest(it, page, sub, meeting))),
    [],
  )

  if (!account) return null
  const frame: FrameProps = {
    navigate: go,
    sideOpen,
    toggleSide: () => setSideOpen(!sideOpen),
    person: account.status === 'signedIn' ? account : null,
    openAccount: () => go('settings', 'account'),
    workspaceLabel: account.workspace?.name ?? t('shell.workspace.personal'),
    sync: account.syncFairUseNotice ?? account.syncFailing,
  }
  return (
    <Frame {...frame} active={place.page} heading={t(PAGES[place.page].label)}>
      <p>{t('shell.placeholder.notes.lead')}</p>
    </Frame>
  )
}

function useAccount(): AccountView | null {
  const [account, setAccount] = useState<AccountView | null>(null)
  useEffect(() => {
    ravvel.account.get().then((first) => setAccount((newer) => newer ?? first))
    return ravvel.account.onChanged(setAccount)
  }, [])
  return account
}
