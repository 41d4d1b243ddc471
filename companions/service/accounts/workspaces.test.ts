/*
 * Tests workspaces through the HTTP interface: invitations, roles, joining by domain, unproven
 * addresses and deletion. Before each test a new service starts with Anna and Bob signed in and
 * Anna as the owner of the workspace "Acme", whose id is in `team`. The mails sent are collected
 * in `mails` as "address: text", and time passes only as far as the service's own clock is
 * concerned when a test sets it forward. The tests follow one story from top to bottom, so their
 * steps depend on the order.
 */
import { Session } from '@ravvel/contract/account'
import {
  InvitationsCreated,
  JoinRequests,
  Members,
  Workspace,
  WorkspaceSummary,
} from '@ravvel/contract/workspaces'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { Someone, TestService } from './testing'

const HOUR = 60 * 60_000

let service: TestService
let anna: Someone
let bob: Someone
let team: string
let mails: string[]

beforeEach(async () => {
  mails = []
  service = await TestService.start({ mail: (address, text) => mails.push(`${address}: ${text}`) })
  anna = await service.signIn('anna@acme.example')
  bob = await service.signIn('bob@acme.example')
  // Bob isn't a member yet; tests that need him in the team call join first.
  team = WorkspaceSummary.parse(await anna.call('POST /v1/workspaces', { name: 'Acme' })).id
})
afterEach(() => service.close())

/**
 * Anna invites, so she has to be allowed to at that moment. An address that is skipped leaves no
 * invitation, and the result would be undefined.
 */
async function invite(email: string): Promise<InvitationsCreated['invitations'][number]> {
  const answer = await anna.call(`POST /v1/workspaces/${team}/invitations`, { emails: [email] })
  return InvitationsCreated.parse(answer).invitations[0]!
}

/**
 * Goes through an invitation, so it works under the default join rule too and makes the person a
 * plain member.
 */
async function join(person: Someone): Promise<void> {
  const { token } = await invite(person.session.person.email)
  await person.call(`POST /v1/invitations/${token}/accept`)
}

const roles = async () => {
  const { members } = Members.parse(await anna.call(`GET /v1/workspaces/${team}/members`))
  // Keyed by the part before the @, so two members of the same name at different domains would
  // fall together.
  return Object.fromEntries(members.map(({ email, role }) => [email.split('@')[0], role]))
}

test('an invitation is found, shown, accepted once, and by the invited person alone', async () => {
  // Invited with a capital B; the answer further down has the address in small letters, and Bob
  // still finds the invitation under it.
  const { token, url } = await invite('Bob@acme.example')
  expect(url).toBe(`${service.address}/join/${token}`)
  expect((await fetch(url)).headers.get('content-type')).toContain('text/html')
  // Asked without signing in: whoever has the token can see what it invites to.
  expect(await service.call(`GET /v1/invitations/${token}`)).toMatchObject({
    workspaceName: 'Acme',
    status: 'pending',
    sentTo: 'bob@acme.example',
  })
  expect((await bob.me()).invitations).toMatchObject([{ token, alreadyMember: false }])

  const eve = await service.signIn('eve@example.com')
  // Having the token isn't enough, as the address has to be the invited one. The next line shows
  // that the failed attempt left Eve outside.
  expect(await eve.refusal(`POST /v1/invitations/${token}/accept`)).toBe('403 email_mismatch')
  expect(await eve.refusal(`GET /v1/workspaces/${team}`)).toBe('403 not_member')
  expect(await bob.refusal(`POST /v1/invitations/${token}/request-new`, {})).toBe('409 invitation_pending')
  await bob.call(`POST /v1/invitations/${token}/accept`)
  expect(await bob.refusal(`POST /v1/invitations/${token}/accept`)).toBe('409 already_member')
  // toMatchObject compares the lengths of arrays, so the empty object stands for exactly one more
  // workspace: Bob's own, which comes first.
  expect(await bob.me()).toMatchObject({
    invitations: [],
    workspaces: [{}, { id: team, role: 'member', memberCount: 2 }],
  })
  // One invitation is left of the three: Bob is in already, and the last address differs from the
  // second only in its capital.
  expect(
    await anna.call(`POST /v1/workspaces/${team}/invitations`, {
      emails: ['bob@acme.example', 'c@x.example', 'C@x.example'],
    }),
  ).toMatchObject({ invitations: [{}], skipped: [{ reason: 'already_member' }, { reason: 'duplicate' }] })
})

test('an invitation runs out, is cancelled, and is asked for again', async () => {
  const { token, id } = await invite('bob@acme.example')
  const path = `/v1/workspaces/${team}/invitations/${id}`
  // Four resends and the first mail make the five that are expected below; the fifth resend is the
  // one refused.
  for (let n = 0; n < 4; n++) await anna.call(`POST ${path}/resend`)
  const sent = mails.filter((mail) => mail.startsWith('bob@acme.example: join Acme at '))
  expect(sent).toHaveLength(5)
  // A resend repeats the same link, so the older mails stay valid.
  expect(sent.every((mail) => mail.endsWith(`/join/${token}`))).toBe(true)
  expect(await anna.refusal(`POST ${path}/resend`)).toBe('429 rate_limited')
  await anna.call(`DELETE ${path}`)
  expect(await bob.refusal(`POST /v1/invitations/${token}/accept`)).toBe('410 invitation_cancelled')
  expect(await service.call(`GET /v1/invitations/${token}`)).toMatchObject({
    inviterEmail: 'anna@acme.example',
  })
  // Seeing a cancelled invitation needs no account, but asking for a new one does.
  expect(await service.refusal(`POST /v1/invitations/${token}/request-new`, {})).toBe('401 sign_in_required')
  await bob.call(`POST /v1/invitations/${token}/request-new`, {})
  expect(mails.at(-1)).toBe('anna@acme.example: bob@acme.example asks for a new invitation to Acme')
  expect(await bob.refusal(`POST /v1/invitations/${token}/request-new`, {})).toBe('429 already_asked')

  const late = await invite('bob@acme.example')
  // The invitation has run out after these 15 days. Bob signs in afresh, so the refusals below are
  // about the invitation and not about the age of his session.
  service.pass(15 * 24 * HOUR)
  const again = await service.signIn('bob@acme.example')
  expect(await again.refusal(`POST /v1/invitations/${late.token}/accept`)).toBe('410 invitation_expired')
  expect(await again.refusal('POST /v1/invitations/unknown/accept')).toBe('404 not_found')
})

test('roles decide who changes what, and the owner hands over before leaving', async () => {
  await join(bob)
  const [member, path] = [`/v1/workspaces/${team}/members/${bob.id}`, `/v1/workspaces/${team}`]
  expect(await bob.refusal(`PATCH ${path}`, { name: 'Mine' })).toBe('403 role')
  expect(await bob.refusal(`POST ${path}/invitations`, { emails: ['c@x.example'] })).toBe('403 role')
  // They are a team already.
  expect((await anna.me()).teamNudge).toBeNull()
  await anna.call(`PATCH ${member}`, { role: 'admin' })
  await bob.call(`PATCH ${path}`, { name: 'Bob’s Team' })
  // An admin may rename the workspace, but helpImprove needs the owner, as the PATCH route asks
  // for that role once the field is present.
  expect(await bob.refusal(`PATCH ${path}`, { helpImprove: false })).toBe('403 role')
  await anna.call(`PATCH ${path}`, { helpImprove: false })
  // The owner's choice shows in Bob's data sharing as well, because it holds for the whole
  // workspace.
  expect(await bob.call('GET /v1/me/data-sharing')).toMatchObject({ offInWorkspaces: [team] })
  expect(await bob.refusal(`PATCH ${path}/members/${anna.id}`, { role: 'member' })).toBe(
    '409 owner_must_transfer',
  )

  expect(await anna.refusal(`POST ${path}/leave`, { confirm: 'Bob’s Team' })).toBe('409 owner_must_transfer')
  // The id of a workspace is no person's id, so it stands for somebody who isn't a member.
  expect(await anna.refusal(`POST ${path}/transfer`, { personId: team })).toBe('404 not_member')
  await anna.call(`POST ${path}/transfer`, { personId: bob.id })
  expect(await roles()).toEqual({ anna: 'admin', bob: 'owner' })
  // The workspace was renamed above, so its former name no longer confirms anything.
  expect(await anna.refusal(`POST ${path}/leave`, { confirm: 'Acme' })).toBe('400 confirm_mismatch')
  // Accepted in spite of the space, the small letters and the straight apostrophe: the
  // confirmation is compared loosely.
  await anna.call(`POST ${path}/leave`, { confirm: " bob's team" })
  expect(await anna.refusal(`GET ${path}`)).toBe('403 not_member')
  // Having left the team, Anna has only her own workspace, and that can't be left.
  const own = anna.session.workspaceId
  const { name } = (await anna.me()).workspaces[0]!
  expect(await anna.refusal(`POST /v1/workspaces/${own}/leave`, { confirm: name })).toBe('409 last_workspace')
})

test('colleagues find a workspace by their domain, and join it or ask to', async () => {
  // The one colleague is Anna, who shares Bob's domain. Her workspace isn't open to it yet, so the
  // nudge is to start a team and not to join one.
  expect((await bob.me()).teamNudge).toMatchObject({ moment: 'start', teamName: 'Acme', colleagues: 1 })
  const [path, join] = [`/v1/workspaces/${team}`, `POST /v1/workspaces/${team}/join`]
  expect(await bob.refusal(join)).toBe('403 join_rule')
  // A rule other than invite_only needs a domain, and the workspace has none yet. The next attempt
  // names one that isn't Anna's.
  expect(await anna.refusal(`PATCH ${path}`, { joinRule: 'ask' })).toBe('403 domain_mismatch')
  expect(await anna.refusal(`PATCH ${path}`, { joinRule: 'ask', domain: 'other.example' })).toBe(
    '403 domain_mismatch',
  )
  await anna.call(`PATCH ${path}`, { joinRule: 'ask', domain: 'ACME.example' })
  expect(await bob.me()).toMatchObject({
    domainWorkspaces: [{ id: team, joinRule: 'ask', requested: false }],
    teamNudge: { moment: 'join', workspace: { id: team } },
  })
  expect(await bob.call(join)).toEqual({ status: 'requested' })
  expect(mails.at(-1)).toBe('anna@acme.example: bob@acme.example asks to join Acme')
  expect(await bob.refusal(join)).toBe('409 already_requested')
  expect((await bob.me()).domainWorkspaces).toMatchObject([{ requested: true }])
  // Bob is no longer counted as a colleague to win, but as somebody who waits for an answer.
  expect((await anna.me()).teamNudge).toMatchObject({
    moment: 'grow',
    colleagues: 0,
    workspace: { waiting: 1 },
  })
  const [request] = JoinRequests.parse(await anna.call(`GET ${path}/requests`)).requests
  await anna.call(`POST ${path}/requests/${request!.id}/approve`)
  expect(await roles()).toEqual({ anna: 'owner', bob: 'member' })

  await anna.call(`PATCH ${path}`, { joinRule: 'auto' })
  const carl = await service.signIn('carl@acme.example')
  // Under the rule 'auto' the same call joins at once; the three members are Anna, Bob and Carl.
  expect(await carl.call(join)).toMatchObject({ status: 'joined', workspace: { id: team, memberCount: 3 } })
  const eve = await service.signIn('eve@gmail.com')
  expect(await eve.refusal(join)).toBe('403 domain_mismatch')
  // An address at a public mail provider has no domain that a workspace could claim.
  expect(await eve.refusal('POST /v1/workspaces', { name: 'E', claimDomain: true })).toBe(
    '403 domain_mismatch',
  )
  expect((await eve.me()).teamNudge).toBeNull()
})

test('who only typed an address gets nothing that belongs to it, and loses it to its owner', async () => {
  await anna.call(`PATCH /v1/workspaces/${team}`, { joinRule: 'auto', domain: 'acme.example' })
  await invite('carl@acme.example')
  const account = { email: 'carl@acme.example', password: 'correct horse' }
  // Registering by password needs no code, so Eve holds an account under Carl's address without
  // having proved it.
  const eve = new Someone(service, Session.parse(await service.call('POST /v1/auth/password', account)))
  expect(await eve.me()).toMatchObject({ invitations: [], domainWorkspaces: [], teamNudge: null })
  expect(await eve.refusal(`POST /v1/workspaces/${team}/join`)).toBe('403 email_unproven')
  expect(await eve.refusal('POST /v1/workspaces', { name: 'Acme', claimDomain: true })).toBe(
    '403 email_unproven',
  )
  const own = `PATCH /v1/workspaces/${eve.session.workspaceId}`
  // The domain agrees with the address, so only the missing proof can be the reason for this
  // refusal.
  expect(await eve.refusal(own, { joinRule: 'auto', domain: 'acme.example' })).toBe('403 email_unproven')

  // Carl proves the address with a mailed code. That ends Eve's sessions and deletes her password,
  // so the single device listed is his.
  const carl = await service.signIn(account.email)
  expect(await carl.me()).toMatchObject({
    invitations: [{}],
    domainWorkspaces: [{ id: team }],
    devices: [{}],
  })
  expect(await eve.refusal('GET /v1/me')).toBe('401 session_expired')
  // The account remains but has no password, so the one Eve chose is neither accepted nor taken as
  // a new one.
  expect(await service.refusal('POST /v1/auth/password', account)).toBe('409 password_not_set')
})

test('a workspace waits two days before it goes, and can be kept', async () => {
  await join(bob)
  const path = `/v1/workspaces/${team}`
  await anna.call(`PATCH ${path}/members/${bob.id}`, { role: 'admin' })
  // An admin can't begin the deletion, yet can call it off further down.
  expect(await bob.refusal(`POST ${path}/deletion`, { confirm: 'Acme' })).toBe('403 role')
  await anna.call(`POST ${path}/deletion`, { confirm: 'Acme' })
  expect(await anna.refusal(`POST ${path}/invitations`, { emails: ['c@x.example'] })).toBe(
    '409 workspace_deleting',
  )
  await bob.call(`DELETE ${path}/deletion`)
  expect(Workspace.parse(await bob.call(`GET ${path}`)).deleteAt).toBeNull()

  await anna.call(`POST ${path}/deletion`, { confirm: 'Acme' })
  // Exactly the two days; the workspace is gone at that moment and not only after it.
  service.pass(48 * HOUR)
  const again = await service.signIn('bob@acme.example')
  expect((await again.me()).workspaces).toHaveLength(1)
  expect(await again.refusal(`GET ${path}`)).toBe('410 workspace_deleted')
  // The header that chooses a workspace for other routes meets the same refusal as the path does.
  expect(await again.refusal('GET /v1/calendar', undefined, { 'X-Workspace-Id': team })).toBe(
    '410 workspace_deleted',
  )
})
