import {
  follows,
  MADE_FROM,
  PushRequest,
  PushResponse,
  type PushResult,
  type RejectReason,
  SYNC_PATHS,
  type SyncChange,
} from '@ravvel/contract/sync'
import { checkedRow } from '@ravvel/database/wire'
import { ownWorkspace, roleIn } from '../accounts/workspaces'
import { noteOwner } from '../notes/meetings'
import type { Area, Service } from '../service'
import { expectTranslation } from '../translation/chosen'
import { poke } from './live'
import { type Held, held, keep, mayRead, onWire, whoSees } from './rows'

const CLOCK_AHEAD_MS = 5 * 60_000

/** Takes over what a device changed. */
export const push: Area = (service) => {
  const { db, route, now } = service
  route(`POST ${SYNC_PATHS.push}`, { body: PushRequest, answer: PushResponse }, ({ body, caller }) => {
    const touched = new Map<string, Set<string>>()
    const note = (row: Held) => {
      const people = touched.get(row.space) ?? new Set()
      for (const id of whoSees(service, row)) people.add(id)
      touched.set(row.space, people)
    }
    const results = db.write(() =>
      body.changes.map((change) => ({
        entity: change.entity,
        id: change.id,
        ...applied(service, caller.person.id, change, note),
      })),
    )
    if (body.changes.some(({ op }) => op === 'delete')) db.emptyLog()
    if (body.changes.some(({ entity }) => entity === 'setting')) expectTranslation(service, caller.person.id)
    for (const [space, people] of touched) poke(service, people, space, caller.deviceId)
    return { results, serverTime: now() }
  })
}

/** Whether the device knows what it changed, and so can join its change and the version that is here. */
const canMerge = (row: Record<string, unknown>): boolean =>
  (row[MADE_FROM] as { hlc?: unknown } | null | undefined)?.hlc === row.hlc

/** Keeps a change, unless a version is here that its maker hasn't seen, or the person may not make it. */
function applied(
  service: Service,
  personId: string,
  { entity, id, hlc, ...change }: SyncChange,
  note: (row: Held) => void,
): Pick<PushResult, 'status' | 'reason' | 'current'> {
  const before = held(service, entity, id)
  const current = before && mayRead(service, personId, before) ? onWire(before) : null
  const rejected = (reason: RejectReason) => ({ status: 'rejected' as const, reason, current })

  const row = checkedRow(entity, change.row)
  if (!row || row.id !== id || row.hlc !== hlc || (row.deleted_at !== null) !== (change.op === 'delete'))
    return rejected('invalid')
  if (Number.parseInt(hlc.slice(0, 12), 16) > service.now() + CLOCK_AHEAD_MS) return rejected('clock_ahead')

  const isSetting = entity === 'setting'
  const space = isSetting ? personId : (change.workspaceId ?? ownWorkspace(service, personId))
  const role = isSetting ? 'owner' : roleIn(service, space, personId)
  const ownerId = (entity === 'note' ? noteOwner(service, id) : before?.owner_id) ?? row.owner_id
  // The row has gone home with its author, whose device heard of it too late.
  if (!role && current && ownerId === personId && canMerge(row)) return { status: 'stale', current }
  if (!role || (before && !current && ownerId === personId)) return rejected('not_member')
  if (ownerId !== personId) {
    // Who runs a workspace keeps its dictionary, snippets and folders in order; a note is its author's.
    if (!current || entity === 'note' || before?.space !== space) return rejected('not_owner')
    if (role === 'member') return rejected('role')
  }
  if (before && !follows(row, before.hlc)) return { status: 'stale', current }

  if (before) note(before)
  note(keep(service, entity, space, { ...row, owner_id: ownerId }))
  return { status: 'applied' }
}
