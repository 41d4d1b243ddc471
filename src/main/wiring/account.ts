import type { AccountView } from '../../shared/records/account'

/** What pages see before there is an account to ask. */
export const SIGNED_OUT: AccountView = {
  status: 'none',
  offline: false,
  email: null,
  name: null,
  personId: null,
  photoUrl: null,
  photo: null,
  activeWorkspaceId: null,
  workspace: null,
  workspaces: [],
  invitations: [],
  devices: null,
  deviceList: [],
  hasMobileDevice: false,
  domainWorkspaces: [],
  teamNudge: null,
  ownWorkspaceId: null,
  notice: null,
  providers: { google: 'unknown', apple: 'unknown' },
  syncFailing: false,
  syncFairUseNotice: null,
}

/** Test runs may do without an account: pages then see an example person. */
export function shownAccount(view: AccountView, testPerson: boolean): AccountView {
  if (!testPerson || view.status === 'signedIn') return view
  return {
    ...view,
    status: 'signedIn',
    email: view.email ?? 'jonas@example.com',
    name: view.name ?? 'Jonas Weber',
    personId: view.personId ?? 'test-person',
  }
}
