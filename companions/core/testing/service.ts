/*
 * Runs an HTTP server on the loopback address that answers pushes and pulls from a list of rows in
 * memory. The returned object is also the state that the request handler reads at each request, so
 * a test changes the next answers by setting its fields. A push replaces rows and numbers them
 * from one counter, and a pull compares those numbers with the cursors it is given. Open live
 * connections hear a poke after each handled push.
 */
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import {
  follows,
  PERSON_SPACE,
  PullRequest,
  PushRequest,
  type PushResult,
  type SyncRow,
} from '@ravvel/contract/sync'

export interface FakeService {
  baseUrl: string
  rows: SyncRow[]
  /** The workspaces that every person of this service belongs to. */
  workspaces: Set<string>
  /** Answers the next requests in its own way: a status, and what goes with it. */
  refusal: { status: number; reason?: string; retryAfter?: number } | null
  /** Takes requests and never answers them. */
  silent: boolean
  /** Takes what is sent, but the connection breaks before the answer. */
  losesAnswer: boolean
  /**
   * Asked for each pushed change; an object, even an empty one, keeps the change from being
   * stored, and its fields override those of the answer.
   */
  rejection: ((id: string) => Partial<PushResult> | undefined) | null
  /** Whether a request is refused as a whole. */
  unreadable: ((body: string) => boolean) | null
  /**
   * Holds for one pull: spaces with a cursor above 0 are told to reset, and the pull then clears
   * it.
   */
  reset: boolean
  /** What its clock shows; by itself, what the computer's does. */
  time: number | null
  requests: { path: string; body: unknown }[]
  close(): void
}

/** The service's side of the sync records, in memory, for one person. */
export async function startFakeService(): Promise<FakeService> {
  const lines = new Set<ServerResponse>()
  let seq = 0

  const server = createServer(async (request, response) => {
    const path = request.url ?? ''
    const answer = (status: number, body: unknown, headers = {}) => {
      response.writeHead(status, { 'Content-Type': 'application/json', ...headers })
      response.end(JSON.stringify(body))
    }
    // Comes before the body is read, so a refused request is not listed in requests; live
    // connections are refused as well.
    if (service.refusal) {
      const { status, reason, retryAfter } = service.refusal
      const headers = retryAfter ? { 'Retry-After': retryAfter } : {}
      answer(status, { error: { code: 'rate_limited', message: 'No.', reason } }, headers)
    } else if (path === '/v1/sync/live') {
      response.writeHead(200, { 'Content-Type': 'text/event-stream' }).write(':\n\n')
      lines.add(response)
      response.on('close', () => lines.delete(response))
    } else {
      const body = await json(request)
      service.requests.push({ path, body })
      if (service.silent) return
      if (service.unreadable?.(JSON.stringify(body))) {
        return answer(413, { error: { code: 'payload_too_large', message: 'No.' } })
      }
      const result = path === '/v1/sync/push' ? push(PushRequest.parse(body)) : pull(PullRequest.parse(body))
      // A push has been applied by now, so a client that sends it again meets its own rows.
      if (service.losesAnswer) response.destroy()
      else answer(200, result)
    }
  })

  const service: FakeService = {
    baseUrl: '',
    rows: [],
    workspaces: new Set(),
    refusal: null,
    silent: false,
    losesAnswer: false,
    rejection: null,
    unreadable: null,
    reset: false,
    time: null,
    requests: [],
    close() {
      // Live streams and unanswered requests would otherwise stay open and keep the server from
      // closing.
      server.closeAllConnections()
      server.close()
    },
  }

  function push({ changes }: PushRequest) {
    const results = changes.map(({ entity, id, workspaceId, op, hlc, row }): PushResult => {
      const rejected = service.rejection?.(id)
      if (rejected) return { entity, id, status: 'rejected', ...rejected }
      const held = service.rows.find((other) => other.id === id)
      if (held && !follows(row, held.hlc)) return { entity, id, status: 'stale', current: held }
      // A replaced row gets a new number, so cursors past its old one still find it; a deleted row
      // stays in the list for the same reason.
      seq += 1
      const next = {
        seq,
        entity,
        id,
        workspaceId,
        ownerId: String(row.owner_id),
        hlc,
        deleted: op === 'delete',
        row,
      }
      service.rows = [...service.rows.filter((other) => other.id !== id), next]
      return { entity, id, status: 'applied' }
    })
    for (const line of lines) line.write('data: {"type":"poke","spaces":["person"]}\n\n')
    return { results, serverTime: service.time ?? Date.now() }
  }

  function pull({ cursors, limit = 500, recent, backfill = {} }: PullRequest) {
    const spaces = [PERSON_SPACE, ...service.workspaces].map((space) => {
      const rows = service.rows.filter((row) => (row.workspaceId ?? PERSON_SPACE) === space)
      const cursor = cursors[space] ?? 0
      const workspace =
        space === PERSON_SPACE
          ? null
          : { id: space, name: 'W', role: 'owner' as const, kind: 'personal' as const }
      if (service.reset && cursor > 0)
        return { space, workspace, changes: [], cursor, more: false, reset: true }
      // With rows 1 to 5 and a limit of 2, a recent pull from cursor 0 gives 5 and 4, cursor 5 and
      // backfillBefore 4. Asking with backfill 4 gives 3 and 2, then backfill 2 gives 1 and null.
      const before = backfill[space] ?? (recent && cursor === 0 ? Number.POSITIVE_INFINITY : undefined)
      if (before !== undefined) {
        const older = rows.filter((row) => row.seq < before).sort((a, b) => b.seq - a.seq)
        const changes = older.slice(0, limit)
        const backfillBefore = older.length > limit ? changes.at(-1)!.seq : null
        return {
          space,
          workspace,
          changes,
          cursor: backfill[space] ? cursor : seq,
          more: false,
          backfillBefore,
        }
      }
      // Oldest first, so that the cursor can stop at the last row sent: rows 1 to 3 with a limit
      // of 2 give cursor 2 and more.
      const newer = rows.filter((row) => row.seq > cursor).sort((a, b) => a.seq - b.seq)
      const changes = newer.slice(0, limit)
      return { space, workspace, changes, cursor: changes.at(-1)?.seq ?? cursor, more: newer.length > limit }
    })
    service.reset = false
    const removed = Object.keys(cursors).filter((space) => !spaces.some((known) => known.space === space))
    return { spaces, removed, serverTime: service.time ?? Date.now() }
  }

  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  service.baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return service
}
