/*
 * Answers the Home summary from a database file per person, and stores the time range chosen for
 * Home as a setting. A summary first brings the person's copy up to date, reading each space from
 * its cursor onwards, and then lets homeCalls count in that file. Copies and cursors live as long
 * as the service, so after a restart the first summary reads everything again.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as otherWork } from 'node:timers/promises'
import {
  HOME_TIME_RANGE_SETTING_KEY,
  HomeSummaryResponse,
  SetHomeTimeRangeRequest,
} from '@ravvel/contract/home'
import type { SyncRow } from '@ravvel/contract/sync'
import { DataFile } from '@ravvel/database/file'
import { homeCalls } from '@ravvel/database/home'
import { Replica } from '@ravvel/database/replica'
import { workspaceFor, workspacesOf } from './accounts/workspaces'
import type { Area } from './service'
import { setSetting } from './sync/changes'
import { changesAfter } from './sync/rows'

interface Copy {
  file: DataFile
  replica: Replica
  /** How far each space was read. */
  cursors: Map<string, number>
}

/**
 * The event loop is free again only after a whole portion, so a larger one keeps other calls
 * waiting longer.
 */
const ROWS_AT_ONCE = 200

/** What was said counts by its words and times alone. */
const withoutText = (row: SyncRow): SyncRow =>
  row.entity === 'dictation' && row.row
    ? { ...row, row: { ...row.row, raw_text: '', formatted_text: '', app_name: null } }
    : row

/**
 * What Home shows of all the person's devices. The figures have to agree with each device's own to the millisecond, so
 * they are counted here as they are there: in a database of the person's rows, which follows their changes.
 */
export const home: Area = (service) => {
  const { route, now, onClose } = service
  const copies = new Map<string, Copy>()
  let folder: string | undefined
  // The files are closed before their folder goes, since Windows doesn't delete open ones.
  onClose(() => {
    for (const { file } of copies.values()) file.close()
    if (folder) rmSync(folder, { recursive: true, force: true })
  })

  // Nothing is awaited between the lookup and the entry in the map, so two calls at once can't
  // open the same file twice.
  function copyFor(personId: string): Copy {
    const known = copies.get(personId)
    if (known) return known
    folder ??= mkdtempSync(join(tmpdir(), 'ravvel-home-'))
    const file = new DataFile(join(folder, `${personId}.db`), now)
    const copy = { file, replica: new Replica(file), cursors: new Map() }
    copies.set(personId, copy)
    return copy
  }

  async function upToDate(personId: string): Promise<DataFile> {
    const { file, replica, cursors } = copyFor(personId)
    // The person's id is a space too. Workspaces are looked up for each summary, and one that is
    // new here starts at cursor 0.
    for (const space of [personId, ...workspacesOf(service, personId).map(({ id }) => id)]) {
      // Reads the cursor anew each time. As no await stands between reading rows and moving the
      // cursor, two summaries of one person can take turns without receiving a portion twice.
      const next = () =>
        changesAfter(service, { space, personId, limit: ROWS_AT_ONCE }, cursors.get(space) ?? 0).changes
      for (let rows = next(); rows.length > 0; rows = next()) {
        replica.receiveAll(rows.map(withoutText))
        // Moves only after the rows were received, so a failure leaves them to be read again. It
        // relies on the last row having the highest seq.
        cursors.set(space, rows.at(-1)!.seq)
        await otherWork()
      }
    }
    return file
  }

  route('GET /v1/home/summary', { answer: HomeSummaryResponse }, async ({ query, caller }) => {
    const ownerId = caller.person.id
    const workspaceId = workspaceFor(service, query.get('workspaceId') ?? caller.workspaceId, ownerId).id
    const file = await upToDate(ownerId)
    // A missing or unreadable offset counts as 0, which is UTC.
    const utcOffsetMinutes = Number(query.get('tzOffsetMinutes')) || 0
    // The answer names some figures otherwise than the database does, and takes the rate as a
    // fraction: 150 percent becomes 1.5.
    const { week, month, allTime, sinceMs, typingWpm, listenRatePct, stats, ...rest } = homeCalls(
      file,
    ).homeSummary({ ownerId, workspaceId }, { nowMs: now(), utcOffsetMinutes })
    return {
      ...rest,
      timeSaved: { week, month, all: allTime, sinceMs, typingWpm, listenRate: listenRatePct / 100 },
      stats: { ...stats, all: stats.allTime },
      computedAt: now(),
    }
  })

  route('PUT /v1/home/time-range', { body: SetHomeTimeRangeRequest }, ({ body, caller }) =>
    setSetting(service, caller, HOME_TIME_RANGE_SETTING_KEY, JSON.stringify(body.range)),
  )
}
