/*
 * Registers the push and pull routes through which devices exchange row changes. A push runs its
 * whole batch inside one db.write, judges each change on its own and collects who is affected,
 * then pokes those people. A pull walks the person's own space and their workspaces, and answers
 * each with the rows after the device's cursor. Cursors are seq numbers, while conflicts between
 * two versions of a row are settled by hlc.
 */
import {
  PERSON_SPACE,
  PullRequest,
  PullResponse,
  type PullSpace,
  PushRequest,
  PushResponse,
  type PushResult,
  type RejectReason,
  SYNC_PATHS,
  SYNC_ROWS,
  type SyncChange,
  type SyncWorkspace,
} from '@ravvel/contract/sync'
import { workspacesOf } from '../accounts/workspaces'
import type { SignedIn } from '../router'
import type { Area, Service } from '../server'
import { poke } from './live'
import {
  changesAfter,
  changesBefore,
  forgetDeletions,
  forgottenSeq,
  type Held,
  held,
  keep,
  lastSeq,
  mayRead,
  onWire,
} from './rows'

const CLOCK_AHEAD_MS = 5 * 60_000
const ROWS_PER_PULL = 500

/** Keeps the devices of a person, and the members of a workspace, in step. */
export const sync: Area = (service) => {
  const { db, route, now } = service

  route(`POST ${SYNC_PATHS.push}`, { body: PushRequest, answer: PushResponse }, ({ body, caller }) => {
    const touched = new Map<string, Set<string>>()
    const results = db.write(() =>
      body.changes.map((change) => {
        // One space can be touched by several changes, so people are merged into a set and poked
        // once per space.
        const result = applied(service, caller, change, (space, people) => {
          touched.set(space, new Set([...(touched.get(space) ?? []), ...people]))
        })
        return { entity: change.entity, id: change.id, ...result }
      }),
    )
    // Poking waits until db.write has returned, so a device that pulls at once finds the new rows.
    for (const [space, people] of touched) poke(service, people, space, caller.deviceId)
    return { results, serverTime: now() }
  })

  route(`POST ${SYNC_PATHS.pull}`, { body: PullRequest, answer: PullResponse }, ({ body, caller }) => {
    const personId = caller.person.id
    const spaces = spacesOf(service, caller).map((space) => pulled(service, personId, space, body))
    const known = new Set(spaces.map(({ space }) => space))
    // A cursor for a space the person no longer belongs to tells the device to drop that space.
    const removed = Object.keys(body.cursors).filter((space) => !known.has(space))
    return { spaces, removed, serverTime: now() }
  })
}

interface Space {
  /** What its rows carry. */
  space: string
  /**
   * The key devices use in cursors and backfill; it differs from space only for the person's own
   * rows.
   */
  name: string
  workspace: SyncWorkspace | null
}

function spacesOf(service: Service, { person }: SignedIn): Space[] {
  const own = ownWorkspace(service, person.id)
  return [
    { space: person.id, name: PERSON_SPACE, workspace: null },
    ...workspacesOf(service, person.id).map(({ id, name, role }) => ({
      space: id,
      name: id,
      workspace: { id, name, role, kind: id === own ? ('personal' as const) : ('team' as const) },
    })),
  ]
}

function pulled(
  service: Service,
  personId: string,
  { space, name, workspace }: Space,
  request: PullRequest,
): PullSpace {
  // Runs before the cursor check, so that forgottenSeq already counts what is dropped here.
  forgetDeletions(service, space)
  const limit = request.limit ?? ROWS_PER_PULL
  const cursor = request.cursors[name] ?? 0
  const answer = { space: name, workspace }
  // A device this far behind may have missed deletions that are gone, so it must start over.
  // Cursor 0 has nothing to reset.
  if (cursor > 0 && cursor < forgottenSeq(service, space))
    return { ...answer, changes: [], cursor, more: false, reset: true }

  // The extra row only reveals whether more exist: with a limit of 500, a 501st row sets more and
  // the cursor stops at the 500th.
  const slice = { space, personId, limit: limit + 1 }
  const below = request.backfill?.[name]
  if (below || (request.recent && cursor === 0)) {
    // A recent first pull starts from the top and sets the cursor to lastSeq; later backfill pages
    // go down from backfillBefore and leave that cursor alone.
    const found = changesBefore(service, slice, below ?? Number.MAX_SAFE_INTEGER)
    const changes = found.slice(0, limit)
    return {
      ...answer,
      changes,
      cursor: below ? cursor : lastSeq(service),
      // Changes made since the first pull come after the older rows.
      more: Boolean(below) && changesAfter(service, { ...slice, limit: 1 }, cursor).length > 0,
      backfillBefore: found.length > limit ? changes.at(-1)!.seq : null,
    }
  }
  const found = changesAfter(service, slice, cursor)
  const changes = found.slice(0, limit)
  const more = found.length > limit
  return { ...answer, changes, cursor: more ? changes.at(-1)!.seq : lastSeq(service), more }
}

type Touched = (space: string, people: string[]) => void

/** Takes one change over, unless a newer one is here or the person may not make it. */
function applied(
  service: Service,
  { person }: SignedIn,
  { entity, id, hlc, ...change }: SyncChange,
  touched: Touched,
): Pick<PushResult, 'status' | 'reason' | 'current'> {
  const before = held(service, entity, id)
  // Stays null when the person may not read the stored row, so a rejection does not reveal it.
  const current = before && mayRead(service, person.id, before) ? onWire(before) : null
  const rejected = (reason: RejectReason) => ({ status: 'rejected' as const, reason, current })

  const { data: row } = SYNC_ROWS[entity].safeParse(change.row)
  if (!row || row.id !== id || row.hlc !== hlc || (row.deleted_at !== null) !== (change.op === 'delete'))
    return rejected('invalid')
  // The first 12 hex digits of hlc are milliseconds. With now at 1000000 the highest accepted
  // value is 1300000, or 00000013d620.
  if (Number.parseInt(hlc.slice(0, 12), 16) > service.now() + CLOCK_AHEAD_MS) return rejected('clock_ahead')

  const space = entity === 'setting' ? person.id : (change.workspaceId ?? ownWorkspace(service, person.id))
  const role = entity === 'setting' ? 'owner' : roleIn(service, space, person.id)
  if (!role || (before && !current && before.owner_id === person.id)) return rejected('not_member')
  // The stored owner wins over the pushed one, so a push cannot hand a row to someone else.
  const ownerId = before?.owner_id ?? row.owner_id
  if (ownerId !== person.id) {
    // Who runs a workspace keeps its dictionary, snippets and folders in order; a note is its author's.
    if (!before || !current || entity === 'note' || before.space !== space) return rejected('not_owner')
    if (role === 'member') return rejected('role')
  }
  // Equal counts as stale, so sending the same change twice stores it once.
  if (before && before.hlc >= hlc) return { status: 'stale', current }

  const { visibility = 'private', shared_with = null } = row as {
    visibility?: Held['visibility']
    shared_with?: string[] | null
  }
  const next = {
    entity,
    id,
    hlc,
    space,
    visibility,
    owner_id: ownerId,
    shared_with: shared_with && JSON.stringify(shared_with),
    row: JSON.stringify({
      ...row,
      owner_id: ownerId,
      ...(entity !== 'setting' && { workspace_id: space }),
    }),
  }
  keep(service, next)
  // A moved or newly private row also touches its former audience, who must learn that it is gone.
  for (const { space, visibility } of before ? [before, next] : [next])
    touched(space, visibility === 'private' ? [ownerId] : membersOf(service, space))
  return { status: 'applied' }
}

function ownWorkspace({ db }: Service, personId: string): string {
  return db.get<{ workspace_id: string }>('SELECT workspace_id FROM person WHERE id = ?', personId)!
    .workspace_id
}

/**
 * Undefined means not a member, which applied relies on to refuse the change.
 */
function roleIn({ db }: Service, workspaceId: string, personId: string): string | undefined {
  const sql = 'SELECT role FROM member WHERE workspace_id = ? AND person_id = ?'
  return db.get<{ role: string }>(sql, workspaceId, personId)?.role
}

const membersOf = ({ db }: Service, workspaceId: string): string[] =>
  db
    .all<{ id: string }>('SELECT person_id AS id FROM member WHERE workspace_id = ?', workspaceId)
    .map(({ id }) => id)
