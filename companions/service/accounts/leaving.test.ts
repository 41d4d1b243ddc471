/*
 * Plays random sequences of joining, transferring and deleting between two people at one domain,
 * to find an order that breaks the rules. Each run sets up a team with an open invitation,
 * performs five of eight steps, notes which accounts are due to be deleted and moves the clock on
 * by 48 hours. Then exactly the noted accounts must be gone, and whoever remains must be able to
 * ask for their workspaces without a server error.
 */
import { Session } from '@ravvel/contract/account'
import type { AccountDeletion } from '@ravvel/contract/web'
import type { InvitationsCreated, JoinRequests, Workspace } from '@ravvel/contract/workspaces'
import { expect, test } from 'vitest'
import { randomRuns } from '../../../scripts/random-runs'
import { Someone, TestService } from './testing'

test('an account goes on the day that was named, and every team has an owner, in whatever order people act', async () => {
  const service = await TestService.start()
  let runs = 0
  await randomRuns(30, async (chance) => {
    const done: string[] = []
    /** Much is refused; nothing may fail. */
    const attempt = async <T>(who: Someone, what: string, body?: object) => {
      // Noted before the call, so that a failed expectation prints the steps up to and including
      // the one that broke.
      done.push(`${who.session.person.email}: ${what}`)
      return who.call<T>(what, body).catch(({ status }) => {
        expect(status, done.join('\n')).toBeLessThan(500)
        return undefined
      })
    }

    // The runs share one service, so each needs its own domain, and with it new addresses:
    // acme-1.example, then acme-2.example.
    const domain = `acme-${++runs}.example`
    const anna = await service.signIn(`anna@${domain}`)
    const bob = await service.signIn(`bob@${domain}`)
    const { id } = await anna.call<Workspace>('POST /v1/workspaces', { name: 'Team' })
    const team = `/v1/workspaces/${id}`
    await anna.call(`PATCH ${team}`, { joinRule: 'ask', domain })
    const emails = [bob.session.person.email]
    const { invitations } = await anna.call<InvitationsCreated>(`POST ${team}/invitations`, { emails })

    // Returns a function, so that nothing is sent while the list of steps is being built.
    const deleteAccount = (who: Someone) => () =>
      attempt(who, 'POST /v1/me/deletion', { confirm: who.session.person.email })
    const steps = [
      deleteAccount(anna),
      deleteAccount(bob),
      () => attempt(bob, `POST /v1/invitations/${invitations[0]!.token}/accept`),
      () => attempt(bob, `POST ${team}/join`),
      async () => {
        // Called without attempt, so a refusal here fails the test: Anna remains owner or becomes
        // admin, and may read the requests either way.
        const { requests } = await anna.call<JoinRequests>(`GET ${team}/requests`)
        for (const request of requests) await attempt(anna, `POST ${team}/requests/${request.id}/approve`)
      },
      () => attempt(anna, `POST ${team}/transfer`, { personId: bob.id }),
      () => attempt(anna, `POST ${team}/deletion`, { confirm: 'Team' }),
      () => attempt(anna, `DELETE ${team}/deletion`),
    ]
    // Sorting by a random number shuffles the steps; leaving out the first three then varies which
    // ones run, not just their order.
    const order = steps.map((step) => ({ step, at: chance.next() })).sort((a, b) => a.at - b.at)
    for (const { step } of order.slice(3)) await step()

    const people = [anna, bob]
    // Read before the clock moves, while both accounts can still answer.
    const days = await Promise.all(people.map((who) => who.call<AccountDeletion>('GET /v1/me/deletion')))
    service.pass(48 * 60 * 60_000)
    for (const [index, { session }] of people.entries()) {
      const answer = await service.call('POST /v1/auth/refresh', session).catch(({ reason }) => reason)
      expect(answer === 'account_deleted', done.join('\n')).toBe(days[index]!.deleteAt !== null)
      if (answer === 'account_deleted') continue
      // Any other refusal leaves a plain string in answer, which Session.parse rejects, so it
      // can't pass for a session.
      const who = new Someone(service, Session.parse(answer))
      for (const { id } of (await who.me()).workspaces) await attempt(who, `GET /v1/workspaces/${id}`)
    }
  })
  await service.close()
})
