import type { PlaceRules } from '../app'

/** The pages about the current workspace lie over the page that the person came from. */
export interface WorkspacePlace {
  page: 'settings' | 'members'
  /** The members come with the dialog that invites people. */
  inviting: boolean
  /** The members search as typed. */
  query: string
  /** Counts how often it was asked for: each time it starts afresh. */
  opened: number
}

/** Its links are `members`, and `invite` for the members with that dialog. */
export const workspacePlace: PlaceRules<WorkspacePlace> = {
  start: { page: 'settings', inviting: false, query: '', opened: 0 },
  enter: ({ opened }, link) => ({
    page: link === 'members' || link === 'invite' ? 'members' : 'settings',
    inviting: link === 'invite',
    query: '',
    opened: opened + 1,
  }),
}
