/*
 * Drives the connection routes over HTTP, against one service that the tests share. Anna owns the
 * notes and connections, and the stranger shows what another person is refused. Slack is connected
 * and removed in the first test, HubSpot in the second, and the third plays an AI tool in the
 * browser. The tests look at answers, at the pages a browser would get and at what was posted.
 */
import { randomUUID } from 'node:crypto'
import type { ToolConnectionList } from '@ravvel/contract/ai-tools'
import type {
  AutosendResult,
  ConnectionsList,
  NoteShareState,
  SendNoteResult,
  SendTargets,
} from '@ravvel/contract/notes'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Someone } from '../accounts/testing'
import { Meetings } from '../notes/testing'

let meetings: Meetings
let anna: Someone
let stranger: Someone

beforeAll(async () => {
  meetings = await Meetings.start()
  anna = await meetings.service.signIn('anna@example.com')
  stranger = await meetings.service.signIn('stranger@example.com')
})
afterAll(() => meetings.service.close())

const TALK = ['We decided to launch on Friday.']

/**
 * Plays both sides of connecting: the application asks for the address, then the browser opens it.
 * The address already carries ?ticket=, so &team= can be appended, which skips the form and
 * connects at once. The angle brackets in the name show that it is kept as typed.
 */
async function connect(provider: string, headers = {}): Promise<string> {
  const { url } = await anna.call<{ url: string }>(`POST /v1/connections/${provider}/start`, {}, headers)
  return (await fetch(`${url}&team=${encodeURIComponent('Team <1>')}`)).text()
}

it('posts a note where the person picks, once the tool is connected', async () => {
  const { id } = await meetings.written(anna, TALK, { title: 'Launch' })
  const to = { provider: 'slack', targetId: 'C02', targetName: '#product' }
  expect(await anna.refusal('GET /v1/connections/slack/targets')).toBe('409 not_connected')
  expect(await anna.refusal(`POST /v1/notes/${id}/send`, to)).toBe('409 not_connected')
  expect(await connect('slack')).toContain('Slack is connected')

  // The search ignores case: "prod" is found in #product and in no other Slack place.
  const { targets } = await anna.call<SendTargets>('GET /v1/connections/slack/targets?q=PROD')
  expect(targets).toEqual([{ id: 'C02', name: '#product', private: false }])
  const { url, targetName } = await anna.call<SendNoteResult>(`POST /v1/notes/${id}/send`, to)
  expect(targetName).toBe('#product')
  expect(await (await fetch(url!)).text()).toContain('Launch on Friday')
  expect(meetings.posts).toMatchObject([['Slack in #product', expect.stringContaining(`/n/${id}`)]])
  const { connections } = await anna.call<ConnectionsList>('GET /v1/connections')
  expect(connections[0]).toMatchObject({ connected: true, team: 'Team <1>', lastTarget: { id: 'C02' } })

  // The first post ended in /n/ and the id. Once the note is public, the share link has to be the
  // last line instead.
  const { url: link } = await anna.call<NoteShareState>(`PUT /v1/notes/${id}/share`, { visibility: 'public' })
  await anna.call(`POST /v1/notes/${id}/send`, to)
  expect(meetings.posts.at(-1)![1]).toMatch(new RegExp(`\n${link}$`))

  expect(await anna.refusal(`POST /v1/notes/${id}/send`, { ...to, targetId: 'C99' })).toBe('404 not_found')
  // The stranger has no Slack connection either, so 404 rather than 409 shows that the note is
  // checked first.
  expect(await stranger.refusal(`POST /v1/notes/${id}/send`, to)).toBe('404 not_found')
  expect(await anna.refusal('POST /v1/connections/elsewhere/start', {})).toBe('404 not_found')
  await anna.call('DELETE /v1/connections/slack')
  expect(await anna.refusal(`POST /v1/notes/${id}/send`, to)).toBe('409 not_connected')
})

it('posts the notes of a folder by itself, each once', async () => {
  const { id } = await meetings.written(anna, TALK, { title: 'Launch' })
  const folder = randomUUID()
  const autosend = () => anna.call<AutosendResult>(`POST /v1/notes/${id}/autosend`, {})
  const to = { provider: 'hubspot', targetId: 'deal:201', targetName: 'Miller Bakery, 20 seats' }
  await connect('hubspot')
  expect(await anna.refusal(`PUT /v1/folders/${folder}/send`, to)).toBe('404 not_found')
  await meetings.push(anna, 'folder', folder, { name: 'Sales' })
  await meetings.push(anna, 'note', id, { kind: 'meeting', title: 'Launch', folder_id: folder })
  // The folder has no destination yet, so nothing is sent and the note doesn't count as posted.
  expect(await autosend()).toEqual({ status: 'none' })
  await anna.call(`PUT /v1/folders/${folder}/send`, to)
  expect(await anna.call(`GET /v1/folders/${folder}/send`)).toEqual({ send: to })
  expect(await autosend()).toMatchObject({ status: 'sent', provider: 'hubspot', targetName: to.targetName })
  expect(await autosend()).toEqual({ status: 'already' })
  await anna.call(`DELETE /v1/folders/${folder}/send`)
  // The destination is looked up before earlier posts, hence "none" and not "already".
  expect(await autosend()).toEqual({ status: 'none' })

  // Another workspace's connection goes without this one's places.
  await anna.call(`PUT /v1/folders/${folder}/send`, to)
  const team = await anna.call<{ id: string }>('POST /v1/workspaces', { name: 'Team' })
  // The header picks the workspace. Disconnecting in the new team leaves the destination alone, as
  // the folder lies in Anna's own workspace. The second pass, without the header, disconnects
  // there and takes the destination with it.
  for (const [headers, send] of [
    [{ 'X-Workspace-Id': team.id }, to],
    [{}, null],
  ] as const) {
    await connect('hubspot', headers)
    await anna.call('DELETE /v1/connections/hubspot', undefined, headers)
    expect(await anna.call(`GET /v1/folders/${folder}/send`)).toEqual({ send })
  }
})

it('plays an AI tool that connects, which goes with its person’s other sign-ins', async () => {
  const { service } = meetings
  const { url } = await anna.call<{ url: string }>('POST /v1/web/handoff', { next: '/account' })
  // Keeps the name and value of the cookie and drops its attributes, as a request sends it back.
  const cookie = (await fetch(url)).headers.get('set-cookie')!.split(';')[0]!
  const allow = async (scopes: string[], headers: Record<string, string> = {}) => {
    const body = new URLSearchParams({ client: 'Claude <1>' })
    for (const scope of scopes) body.append('scope', scope)
    return (await fetch(`${service.address}/mcp`, { method: 'POST', body, headers })).text()
  }
  expect(await allow(['notes:read'])).toContain('Sign in to connect')
  // A scope outside READABLE is dropped, which here leaves an empty choice.
  expect(await allow(['notes:write'], { cookie })).toContain('Nothing was allowed')
  expect(await allow(['notes:read', 'dictations:read'], { cookie })).toContain(
    'Claude &lt;1&gt; is connected',
  )

  const list = async (who: Someone) =>
    (await who.call<ToolConnectionList>('GET /v1/tools/connections')).connections
  const [tool] = await list(anna)
  expect(tool).toMatchObject({ connectedAs: 'anna@example.com', summary: 'can read notes and dictations' })
  expect(await stranger.refusal(`DELETE /v1/tools/connections/${tool!.id}`)).toBe('404 not_found')
  // A new sign-in is needed to look at the list, since the old one has ended as well.
  await anna.call('POST /v1/auth/sign-out-everywhere')
  expect(await list(await service.signIn('anna@example.com'))).toEqual([])
})
