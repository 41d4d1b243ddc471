/*
 * Tells a device what it lacks, space by space, and which of the spaces it names are no longer its
 * person's. Each space goes through pulled(), which chooses between a fresh start, the newest rows
 * first with older ones filled in later, and the plain run of changes after the cursor.
 */
import {
  PERSON_SPACE,
  PullRequest,
  PullResponse,
  type PullSpace,
  SYNC_PATHS,
  type SyncWorkspace,
} from '@ravvel/contract/sync'
import { workspacesOf } from '../accounts/workspaces'
import type { Area, Service } from '../service'
import { changesAfter, changesBefore, forgetDeletions, forgottenSeq, lastSeq } from './rows'

const ROWS_PER_PULL = 500

/** Answers what changed in each space of a person since their device last asked. */
export const pull: Area = (service) => {
  const { route, now } = service
  route(`POST ${SYNC_PATHS.pull}`, { body: PullRequest, answer: PullResponse }, ({ body, caller }) => {
    const personId = caller.person.id
    const spaces = spacesOf(service, personId).map((space) => pulled(service, personId, space, body))
    const known = new Set(spaces.map(({ space }) => space))
    const removed = Object.keys(body.cursors).filter((space) => !known.has(space))
    return { spaces, removed, serverTime: now() }
  })
}

interface Space {
  /** What its rows carry here. */
  id: string
  space: string
  workspace: SyncWorkspace | null
}

const spacesOf = (service: Service, personId: string): Space[] => [
  { id: personId, space: PERSON_SPACE, workspace: null },
  ...workspacesOf(service, personId).map(({ id, name, role, own }) => ({
    id,
    space: id,
    workspace: { id, name, role, kind: own ? ('personal' as const) : ('team' as const) },
  })),
]

function pulled(
  service: Service,
  personId: string,
  { id, space, workspace }: Space,
  { limit = ROWS_PER_PULL, cursors, recent, backfill }: PullRequest,
): PullSpace {
  // Has to come before the check below, which relies on what is forgotten by now.
  forgetDeletions(service, id)
  const cursor = cursors[space] ?? 0
  const answer = { space, workspace }
  // If the deletion at 40 is forgotten, a cursor of 35 must start anew, while 40 has seen it and 0
  // has nothing to drop.
  if (cursor > 0 && cursor < forgottenSeq(service, id))
    return { ...answer, changes: [], cursor, more: false, reset: true }

  const slice = { space: id, personId, limit }
  const below = backfill?.[space]
  if (below || (recent && cursor === 0)) {
    const { changes, more } = changesBefore(service, slice, below ?? Number.MAX_SAFE_INTEGER)
    return {
      ...answer,
      changes,
      cursor: below ? cursor : lastSeq(service),
      // Changes made since the first pull come after the older rows.
      more: Boolean(below) && changesAfter(service, { ...slice, limit: 1 }, cursor).changes.length > 0,
      backfillBefore: more ? changes.at(-1)!.seq : null,
    }
  }
  const { changes, more } = changesAfter(service, slice, cursor)
  // At the end the cursor jumps to the last number of all spaces; before that, it stops at the
  // last row sent.
  return { ...answer, changes, cursor: more ? changes.at(-1)!.seq : lastSeq(service), more }
}
