/*
 * Connects a person's workspace to work apps, which this service plays with fixed lists of places.
 * The start route gives the application an address with a ticket, the browser opens it, and the
 * page there stores the connection for the person and workspace of the ticket. Other routes list,
 * search and remove connections. posts.ts relies on connected to refuse a missing connection and
 * on WORK_APPS for names and places.
 */
import { ConnectionProvider, ConnectionsList, SendTargets } from '@ravvel/contract/notes'
import { url } from '@ravvel/contract/values'
import * as z from 'zod'
import { escaped, plainPage } from '../plain-page'
import { refuse } from '../refusal'
import type { SignedIn } from '../router'
import type { Area, Service } from '../service'
import { newTicket, ticketFor, useTicket } from './tickets'

type Target = SendTargets['targets'][number]

interface WorkApp {
  name: string
  targets: Target[]
  /** Where a post stands, as people say it. */
  place(target: string): string
}

/**
 * Makes an entry for a list of targets; the place method of an app is something else and words a
 * position. The extra facts are spread last, so private: true wins over the default.
 */
const place = (id: string, name: string, more: Partial<Target> = {}): Target => ({
  id,
  name,
  private: false,
  ...more,
})

/** The work apps as this service plays them, each with a few places to post to. */
export const WORK_APPS: Record<ConnectionProvider, WorkApp> = {
  slack: {
    name: 'Slack',
    targets: [
      place('C01', '#general'),
      place('C02', '#product'),
      place('C03', '#sales'),
      place('C04', '#leadership', { private: true }),
    ],
    place: (target) => `in ${target}`,
  },
  notion: {
    name: 'Notion',
    targets: [
      place('page-1', 'Meeting notes'),
      place('page-2', 'Product wiki'),
      place('page-3', 'Weekly reviews'),
    ],
    place: (target) => `under ${target}`,
  },
  hubspot: {
    name: 'HubSpot',
    targets: [
      place('contact:101', 'Grace Miller (grace@example.com)', { kind: 'contact' }),
      place('contact:102', 'Omar Haddad (omar@example.com)', { kind: 'contact' }),
      place('deal:201', 'Miller Bakery, 20 seats', { kind: 'deal' }),
      place('deal:202', 'Haddad Logistics renewal', { kind: 'deal' }),
    ],
    place: (target) => `with ${target}`,
  },
}

/**
 * Both target fields are null until the first post, which fills them together.
 */
export interface Connection {
  team: string
  target_id: string | null
  target_name: string | null
}

/** The connections of a person in a workspace, and where they can post. */
export const workApps: Area = (service) => {
  const { db, migrate, route, address } = service
  migrate('connections', [
    `CREATE TABLE connection (
      person_id TEXT NOT NULL REFERENCES person ON DELETE CASCADE,
      workspace_id TEXT NOT NULL,
      provider TEXT NOT NULL,
      team TEXT NOT NULL,
      -- The place last posted to.
      target_id TEXT,
      target_name TEXT,
      PRIMARY KEY (person_id, workspace_id, provider)
    );`,
  ])

  route('GET /v1/connections', { answer: ConnectionsList }, ({ caller }) => ({
    connections: ConnectionProvider.options.map((provider) => {
      // Providers without a connection are listed too, with connected false, so the answer has one
      // entry for each provider of the contract.
      const found = connectionOf(service, caller, provider)
      return {
        provider,
        connected: found !== undefined,
        team: found?.team ?? null,
        lastTarget: found?.target_id ? { id: found.target_id, name: found.target_name ?? '' } : null,
      }
    }),
  }))

  route('POST /v1/connections/:provider/start', { answer: z.object({ url }) }, ({ params, caller }) => {
    const provider = providerIn(params.provider)
    // The provider is also the purpose of the ticket, so one for Slack opens nothing at
    // /connect/hubspot.
    return { url: `${address()}/connect/${provider}?ticket=${newTicket(service, caller, provider)}` }
  })

  route('DELETE /v1/connections/:provider', {}, ({ params, caller }) => {
    // Removing a connection that isn't there passes without complaint. Removing a real one also
    // sets off the trigger in posts.ts, which clears the destinations of folders in this
    // workspace.
    db.run(
      'DELETE FROM connection WHERE person_id = ? AND workspace_id = ? AND provider = ?',
      caller.person.id,
      caller.workspaceId,
      providerIn(params.provider),
    )
  })

  route('GET /v1/connections/:provider/targets', { answer: SendTargets }, ({ params, query, caller }) => {
    const provider = providerIn(params.provider)
    connected(service, caller, provider)
    // Without a search this is the empty string, which each name includes, so the whole list comes
    // back.
    const wanted = (query.get('q') ?? '').trim().toLowerCase()
    return { targets: WORK_APPS[provider].targets.filter(({ name }) => name.toLowerCase().includes(wanted)) }
  })

  // The browser comes here twice: first with the ticket alone, which shows the form, then with a
  // team as well, which connects. The ticket is checked both times, so a form left open until it
  // expires leads to the page that says the link has ended.
  route('GET /connect/:provider', { auth: 'anyone' }, ({ params, query }) => {
    const provider = providerIn(params.provider)
    const { name } = WORK_APPS[provider]
    const token = query.get('ticket') ?? ''
    const ticket = ticketFor(service, token, provider)
    if (!ticket) return plainPage('This link has ended', '<p>Connect again from Ravvel.</p>')
    const team = query.get('team')?.trim().slice(0, 80)
    // The form has no action or method, so the browser sends it back to this address by GET and
    // replaces the query with the fields. The hidden field is what carries the ticket over.
    if (!team)
      return plainPage(
        `Connect ${name}`,
        `<p>This service plays ${name}: choose a workspace of yours.</p>
<form>
  <input type="hidden" name="ticket" value="${escaped(token)}">
  <label>Workspace <input name="team" value="My team" maxlength="80" required autofocus></label>
  <button>Allow Ravvel to post</button>
</form>`,
      )
    // Spent here and not when the form is shown, or the second visit would find no ticket.
    useTicket(service, token)
    // Connecting again changes the team in place and so keeps the target last posted to.
    db.run(
      `INSERT INTO connection (person_id, workspace_id, provider, team) VALUES (?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET team = excluded.team`,
      ticket.person_id,
      ticket.workspace_id,
      provider,
      team,
    )
    return plainPage(`${name} is connected`, '<p>Go back to Ravvel and choose where to post.</p>')
  })
}

/**
 * Turns the free text of a path into a provider of the contract; an unknown name is refused before
 * it reaches WORK_APPS or the database.
 */
const providerIn = (name: string): ConnectionProvider =>
  ConnectionProvider.safeParse(name).data ?? refuse('not_found', 'There is no such tool')

type Who = Pick<SignedIn, 'person' | 'workspaceId'>

const connectionOf = ({ db }: Service, { person, workspaceId }: Who, provider: ConnectionProvider) =>
  db.get<Connection>(
    'SELECT * FROM connection WHERE person_id = ? AND workspace_id = ? AND provider = ?',
    person.id,
    workspaceId,
    provider,
  )

/**
 * Serves as a check as well as a lookup: callers that ignore the result still rely on it to throw.
 * The reason tells this conflict from others.
 */
export const connected = (service: Service, caller: Who, provider: ConnectionProvider): Connection =>
  connectionOf(service, caller, provider) ??
  refuse('conflict', `${WORK_APPS[provider].name} isn’t connected`, { reason: 'not_connected' })
