/*
 * Runs the workspace client against canned answers and checks what it sends, in which order, and
 * what it tells the page. `clientWith` puts service calls and the callbacks for refreshing and
 * leaving into one list, so a test can assert their order across both. Answers are looked up at
 * the time of each call, which lets a test change them midway.
 */
import { randomUUID } from 'node:crypto'
import { AccountFailure } from '@ravvel/contract/errors'
import { CreateInvitations } from '@ravvel/contract/workspaces'
import { expect, it } from 'vitest'
import type { WorkspaceOp } from '../../shared/records/workspace'
import { plainNetwork } from '../service/network'
import { WorkspaceClient } from './workspace-client'

const ID = randomUUID()
/**
 * The domain of this address is what a workspace without one is given when it is opened.
 */
const ME = { personId: randomUUID(), email: 'ada@example.com', name: 'Ada', ownWorkspaceId: randomUUID() }

/** A client whose service answers each call as given, or not at all. */
function clientWith(answers: Record<string, unknown>) {
  const calls: Array<[string, unknown]> = []
  const copied: string[] = []
  const client = new WorkspaceClient({
    async authed(method, path, body) {
      // The workspace's own path is cut out, so reading it becomes "GET" and reading its members
      // "GET /members".
      const call = `${method} ${path.replace(`/v1/workspaces/${ID}`, '')}`.trim()
      calls.push([call, body])
      // A call without an entry gets undefined, which stands for a success whose body was lost.
      const answer = answers[call]
      if (answer instanceof Error) throw answer
      return answer
    },
    serviceUrl: () => 'http://127.0.0.1:9',
    network: plainNetwork,
    me: () => ME,
    ownName: () => 'Ada’s own',
    headers: async () => ({}),
    refresh: async () => {
      calls.push(['refresh', undefined])
    },
    leftWorkspace: () => calls.push(['left', undefined]),
    // Only the undo is recorded: "stayed" appears when leaving has failed.
    beginLeave: () => () => calls.push(['stayed', undefined]),
    copy: (text) => copied.push(text),
    log: () => {},
  })
  const act = (operation: Exclude<WorkspaceOp, { op: 'startTeam' }>) => client.act(ID, operation)
  return { client, act, calls, copied }
}

const workspace = (fields: object = {}) => ({
  id: ID,
  name: 'Studio',
  role: 'owner',
  ownerId: ME.personId,
  memberCount: 1,
  invitedCount: 1,
  joinRule: 'invite_only',
  domain: null,
  deleteAt: null,
  createdAt: 0,
  ...fields,
})

it.each([
  ['invite_only', null, { joinRule: 'invite_only' }],
  ['ask', null, { joinRule: 'ask', domain: 'example.com' }],
  ['auto', 'studio.example', { joinRule: 'auto' }],
] as const)('opens a workspace by the rule "%s", whose domain is %s', async (rule, domain, sent) => {
  const { act, calls } = clientWith({ GET: workspace({ domain }) })
  expect(await act({ op: 'joinRule', rule })).toEqual({ ok: true })
  // The PATCH is last because a changed rule doesn't make the client refresh the account. Only
  // "ask" sends a domain, as that workspace has none yet.
  expect(calls.at(-1)).toEqual(['PATCH', sent])
})

it('invites a whole company, fifty at a time', async () => {
  const invited = {
    id: ID,
    email: 'a@b.example',
    kind: 'email',
    invitedAt: 0,
    expiresAt: 0,
    url: 'https://x.example',
    token: 't',
  }
  const { act, calls } = clientWith({ 'POST /invitations': { invitations: [invited, invited], skipped: [] } })
  const emails = Array.from({ length: 120 }, (_, n) => ` person-${n}@studio.example`)
  // The fake answers two invitations per request, and 120 addresses make three requests (50, 50
  // and 20), so `sent` is 6: it counts what the service created, not the addresses.
  expect(await act({ op: 'invite', emails })).toEqual({ ok: true, sent: 6 })
  // The refresh after the invitations has no body and is skipped; parsing holds each batch to the
  // contract's own limits.
  const bodies = calls.flatMap(([, body]) => (body ? [CreateInvitations.parse(body).emails] : []))
  expect(bodies.flat()).toEqual(emails.map((email) => email.trim()))
})

it('takes a success whose answer was cut off for one, unless the answer is needed', async () => {
  const { act, calls } = clientWith({})
  expect(await act({ op: 'leave', confirm: 'Studio' })).toEqual({ ok: true })
  // The workspace is reported as left before the account is read again.
  expect(calls.map(([call]) => call)).toEqual(['POST /leave', 'left', 'refresh'])
  const message = 'Couldn’t reach Ravvel. Check your connection and try again.'
  // Here the answer carries the count, so a missing one has to fail.
  expect(await act({ op: 'invite', emails: ['ben@example.com'] })).toEqual({ ok: false, message })
})

it('brings the person back when they may not leave', async () => {
  const reason = 'owner_must_transfer'
  const { act, calls } = clientWith({ 'POST /leave': new AccountFailure(409, 'conflict', 'No', reason) })
  expect(await act({ op: 'leave', confirm: 'Studio' })).toMatchObject({ ok: false, reason })
  // Neither "left" nor "refresh" may follow a refused leave.
  expect(calls.map(([call]) => call)).toEqual(['POST /leave', 'stayed'])
})

it('shows a workspace without its invitation links when they can’t be read', async () => {
  const invitation = { id: randomUUID(), email: 'ben@example.com', kind: 'email', invitedAt: 0, expiresAt: 1 }
  const answers = {
    GET: workspace(),
    'GET /members': { members: [], invitations: [invitation] },
    'GET /invitations': new AccountFailure(502, 'internal', 'HTTP 502'),
  }
  const { client, act, copied } = clientWith(answers)
  expect(await client.load(ID)).toMatchObject({
    ok: true,
    detail: {
      own: false,
      invited: [invitation],
      readErrors: { invitations: 'Couldn’t load invitation links.' },
    },
  })

  // A plain member isn't asked to read links at all, so there is no failed read to report.
  const others = clientWith({ ...answers, GET: workspace({ role: 'member' }) })
  expect(await others.client.load(ID)).not.toHaveProperty('detail.readErrors')
  expect(others.calls.map(([call]) => call)).toEqual(['GET', 'GET /members'])

  const url = 'https://example.com/join/x'
  // Changes the object that the first client still reads from; the second one was given a copy.
  Object.assign(answers, { 'GET /invitations': { invitations: [{ ...invitation, url, token: 'x' }] } })
  expect(await act({ op: 'copyLink', invitationId: randomUUID() })).toMatchObject({
    message: 'This invitation has ended.',
  })
  expect(await act({ op: 'copyLink', invitationId: invitation.id })).toEqual({ ok: true, url })
  // The unknown invitation before it put nothing on the clipboard.
  expect(copied).toEqual([url])
})
