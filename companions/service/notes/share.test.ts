/*
 * Drives a running service from outside, through API calls of signed-in people and plain fetches
 * that stand in for a browser, and checks who may open, ask about, change or receive a note. The
 * tests share one service with its accounts, its mailbox and a clock that they push forward by
 * hand, and nothing is reset between them. Checks on mails therefore look at the newest one or
 * count from a position noted beforehand, and people sign in again after the clock has moved far.
 * Notes come into being either as recorded talk or as synced rows pushed from a device, and are
 * then shared, asked about or removed.
 */
import { randomUUID } from 'node:crypto'
import type {
  AskAcrossAnswer,
  AskAnswer,
  AttendeeSendState,
  FollowUpEmailResponse,
  Meeting,
  NoteShareState,
} from '@ravvel/contract/notes'
import type { InvitationsCreated } from '@ravvel/contract/workspaces'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { Someone } from '../accounts/testing'
import { Meetings } from './testing'

/**
 * Shared by all the tests below. `anna` is replaced with a fresh sign-in by the tests of the
 * guests' mail, so a test should read the variable when it runs and not keep an older value.
 */
let meetings: Meetings
let anna: Someone
let stranger: Someone

beforeAll(async () => {
  meetings = await Meetings.start()
  anna = await meetings.service.signIn('anna@example.com')
  stranger = await meetings.service.signIn('stranger@example.com')
})
afterAll(() => meetings.service.close())

/**
 * A line that begins with "> " is the other voice: the second one comes back with the speaker
 * "Them". The request in the first becomes the task "Book the room for Friday", the second holds
 * the decision and the name that is suggested for its speaker, and the third carries markup that
 * has to reach the page escaped. Many expectations below depend on these exact words.
 */
const TALK = [
  'Can you book the room for Friday?',
  '> Sure. We decided to launch on the fourth of March. My name is Tom.',
  'The <b>customers</b> want a lower price than last year. <script>alert(1)</script>',
]

/**
 * Redirects are not followed, so a test sees the status of the address itself and not that of the
 * page it leads to.
 */
const visit = (address: string, cookie = '') => fetch(address, { headers: { cookie }, redirect: 'manual' })
const seen = async (address: string, cookie?: string) => {
  const response = await visit(address, cookie)
  return { status: response.status, html: await response.text() }
}

/** Signs in on a page that asks for it, as a browser does, and answers its cookie. */
async function signInBrowser(email: string, next: string): Promise<string> {
  // Both steps of signing in post the same form to the same address; the second differs just by
  // its `code` field. With redirects left alone, the `location` and `set-cookie` headers of the
  // reply can still be read.
  const send = (fields: Record<string, string>) =>
    fetch(`${meetings.service.address}/browser`, {
      method: 'POST',
      body: new URLSearchParams({ email, next, ...fields }),
      redirect: 'manual',
    })
  // Without a code, the request makes the service send one by mail, so it has to be finished
  // before the mailbox is read.
  await send({})
  // Each mail is a pair of address and text. The code is taken from the newest one, so no other
  // mail may arrive between the request and this line.
  const code = /\d{6}/.exec(meetings.mails.at(-1)![1])![0]
  const response = await send({ code })
  expect(response.headers.get('location')).toBe(next)
  // A `Cookie` header takes the bare name and value, so the attributes after the first semicolon
  // are cut off.
  return response.headers.get('set-cookie')!.split(';')[0]!
}

describe('a shared note', () => {
  it('opens for those who may, and for nobody else', async () => {
    const { id, shareUrl, link } = await meetings.written(anna, TALK, { title: 'Launch <plan>' })
    const share = (patch: object) => anna.call<NoteShareState>(`PUT /v1/notes/${id}/share`, patch)
    // The note has a share address from the start, but it opens nothing until its owner shares it.
    expect((await seen(shareUrl!)).status).toBe(404)

    await share({ visibility: 'public' })
    const { status, html } = await seen(shareUrl!)
    expect(status).toBe(200)
    expect(html).toContain('Launch &lt;plan&gt;')
    expect(html).toContain('<meta name="robots" content="noindex">')
    // The words of the script are still there to read, but as text: the escaped form must be
    // present and the raw tag absent. The title is checked in the same way above.
    expect(html).toContain('&lt;script&gt;alert(1)')
    expect(html).not.toContain('<script>alert')

    await share({ visibility: 'workspace' })
    // Without a cookie the page offers to sign in and does not say 404, as nobody knows yet
    // whether this visitor is one of those who may read it.
    expect((await seen(shareUrl!)).html).toContain('Sign in to see this note')
    const mine = await signInBrowser('anna@example.com', new URL(link!).pathname)
    const theirs = await signInBrowser('stranger@example.com', new URL(link!).pathname)
    // The note has two addresses, the share address and the link that contains its id. Both have
    // to let the owner in and turn the stranger away.
    for (const address of [shareUrl!, link!]) {
      expect((await seen(address, mine)).html).toContain('fourth of March')
      expect((await seen(address, theirs)).status).toBe(404)
    }
    // The same link with a random id in it leads to no note. A stranger must get the same status
    // and the same page for both, or the reply would tell that the note exists.
    const unknown = await seen(link!.replace(id, randomUUID()), theirs)
    expect(await seen(link!, theirs)).toEqual(unknown)
    expect((await seen(link!)).html).toContain('Sign in to see this note')

    await share({ visibility: 'public' })
    // A new link ends the old one at once, while the note stays public: the old address answers
    // 404 and the new one 200.
    const { url } = await anna.call<NoteShareState>(`POST /v1/notes/${id}/share/rotate`)
    expect([(await seen(shareUrl!)).status, (await seen(url)).status]).toEqual([404, 200])
  })

  it('answers its visitors only as far as its owner lets it', async () => {
    const { id, shareUrl } = await meetings.written(anna, TALK)
    const share = (patch: object) => anna.call(`PUT /v1/notes/${id}/share`, patch)
    // Visitors ask at the path of the share page with `/ask` after it. The calls go through the
    // service itself and not through a signed-in person.
    const ask = `POST ${new URL(shareUrl!).pathname}/ask`
    const question = { question: 'What did you decide?' }
    expect(await meetings.service.refusal(ask, question)).toBe('404 not_found')
    await share({ visibility: 'public' })
    const { answer, sources } = await meetings.service.call<AskAnswer>(ask, question)
    expect(answer).toContain('Launch on the fourth of March')
    expect(sources).toHaveLength(1)
    // The transcript serves both as text on the page and as a source of answers. With it hidden,
    // the same answer still comes, but without the quotation that would reveal what was said.
    await share({ showTranscript: false })
    expect((await seen(shareUrl!)).html).not.toContain('Transcript')
    // The write-up has to do.
    expect(await meetings.service.call(ask, question)).toEqual({ answer, sources: [] })
    expect(await meetings.service.call(ask, { question: 'List the action items' })).toMatchObject({
      answer: 'Action items:\n\n- Book the room for Friday',
    })
    // A note with its chat turned off refuses a question just as a note that is not shared does,
    // although its page is still public.
    await share({ allowChat: false })
    expect(await meetings.service.refusal(ask, question)).toBe('404 not_found')
  })

  it('is changed by its owner alone', async () => {
    const { id } = await meetings.written(anna, TALK)
    // Somebody who cannot read the note is told that there is none, not that it belongs to
    // somebody else. A colleague who can read it gets `403 not_owner` instead, in a later test.
    expect(await stranger.refusal(`PUT /v1/notes/${id}/share`, { visibility: 'public' })).toBe(
      '404 not_found',
    )
    expect(await stranger.refusal(`PUT /v1/notes/${id}/speakers/s1`, { name: 'Me' })).toBe('404 not_found')
    expect(await stranger.refusal(`POST /v1/notes/${id}/ask`, { question: 'What?' })).toBe('404 not_found')
  })
})

it('answers from what was typed, too', async () => {
  // The last line says little without its heading, so the answer puts the heading before it:
  // "Party: At the lake". What was typed has no time in the recording, and so the answers below
  // come with no sources.
  const typedNotes = '- The budget is forty thousand\n## Party\n- At the lake'
  const { id } = await meetings.written(anna, TALK, { typedNotes })
  const answers = {
    'What is the budget?': 'The budget is forty thousand',
    'Where is the party?': 'Party: At the lake',
  }
  for (const [question, answer] of Object.entries(answers))
    expect(await anna.call(`POST /v1/notes/${id}/ask`, { question })).toEqual({ answer, sources: [] })
})

it('calls a voice by the name that the person gives it', async () => {
  const { id, speakers } = await meetings.written(anna, TALK)
  // The voice keeps the id `s1` and the label "Speaker 2" whatever it is called. "Tom" is
  // suggested because the speaker says so in the talk; it is no name until the person sets it.
  expect(speakers).toMatchObject([{ id: 's1', label: 'Speaker 2', suggestions: ['Tom'] }])
  const named = await anna.call<Meeting>(`PUT /v1/notes/${id}/speakers/s1`, { name: 'Tom' })
  expect(named.speakers).toMatchObject([{ label: 'Speaker 2', name: 'Tom' }])
  // In a transcript line the name takes the place of the label, while `speaker` goes on telling
  // which side spoke. The owner of the task and the end of the write-up's line have to follow the
  // name too.
  expect(named.transcript[1]).toMatchObject({ speaker: 'Them', label: 'Tom' })
  expect(named.writeup!.actionItems).toMatchObject([{ owner: 'Tom' }])
  expect(named.enhancedLines!.at(-1)!.text).toBe('Book the room for Friday (Tom)')
  // A null name takes the name away, and the task goes back to "Speaker 2".
  const cleared = await anna.call<Meeting>(`PUT /v1/notes/${id}/speakers/s1`, { name: null })
  expect(cleared.writeup!.actionItems).toMatchObject([{ owner: 'Speaker 2' }])
  expect(await anna.refusal(`PUT /v1/notes/${id}/speakers/s7`, { name: 'Eve' })).toBe('404 not_found')
  // A voice may also be tied to an account, but the stranger shares no workspace with Anna and so
  // cannot be chosen.
  expect(await anna.refusal(`PUT /v1/notes/${id}/speakers/s1`, { personId: stranger.id })).toBe(
    '403 not_member',
  )
})

// A farewell counts when the talk ends with it. The third case has the word "goodbye" in the
// middle of a story, the fourth has a real "Bye" after which people return to the budget, and the
// last has no words at all.
it.each([
  ['You: Thanks everybody.\nThem: Bye bye.', true],
  ['You: Great, see you next week!\nThem: Have a nice day.\nYou: You too.', true],
  ['Them: I said goodbye to my old phone and now I have to learn how the new one works.', false],
  ['You: Bye for now, Tom.\nThem: So.\nYou: Where were we?\nThem: At the budget.\nYou: Right.', false],
  ['', false],
])('hears whether people took leave: %s', async (tailWords, ended) => {
  // Nothing is recorded for the meeting, so the answer can rest on `tailWords` alone.
  const id = await meetings.record(anna, [])
  expect(await anna.call(`POST /v1/notes/${id}/did-end`, { tailWords })).toMatchObject({ ended })
})

it('writes to the others afterwards', async () => {
  const { id } = await meetings.written(anna, TALK, { title: 'Launch' })
  const { subject, body } = await anna.call<FollowUpEmailResponse>(`POST /v1/notes/${id}/follow-up-email`, {})
  expect(subject).toBe('Follow-up: Launch')
  // As long as no guests are known, the mail speaks to one reader, and the task that was asked of
  // the other voice is that reader's: "You".
  expect(body).toContain('- You: book the room for Friday')

  const attendees = [{ name: 'Anna', self: true }, { name: 'Tom' }, { name: 'Eve' }]
  // A device keeps all this as JSON in the `transcript` column, and it is read just when `v` is 1.
  // Of the three attendees the one marked `self` is left out, which makes two others. "You" would
  // then not tell which of them is meant, so the task is listed without it.
  const transcript = JSON.stringify({ v: 1, calendarEvent: { attendees } })
  await meetings.push(anna, 'note', id, { kind: 'meeting', title: 'Launch', transcript })
  const toBoth = await anna.call<FollowUpEmailResponse>(`POST /v1/notes/${id}/follow-up-email`, {})
  expect(toBoth.body).toContain('- Book the room for Friday')
})

it('keeps from a team what somebody made there, and shares only after they took it home', async () => {
  const { service } = meetings
  const [carl, dora] = [await service.signIn('carl@example.com'), await service.signIn('dora@example.com')]
  const team = await dora.call<{ id: string }>('POST /v1/workspaces', { name: 'Team' })
  const invited = { emails: ['carl@example.com'] }
  const { invitations } = await dora.call<InvitationsCreated>(
    `POST /v1/workspaces/${team.id}/invitations`,
    invited,
  )
  await carl.call(`POST /v1/invitations/${invitations[0]!.token}/accept`)
  const id = randomUUID()
  const inTeam = { 'X-Workspace-Id': team.id }
  // The note exists on the service but has no synced row yet. It counts for Carl all the same, as
  // his own meetings without a row are added to what he may read, and for Dora it does not. The
  // start is taken from the clock of the service, which may be far from the real one.
  await carl.call('POST /v1/notes', { id, startedAt: service.now() }, inTeam)
  const asked = { question: 'What was decided?' }
  expect(await carl.call('POST /v1/notes/ask', asked, inTeam)).toMatchObject({ notesTotal: 1 })
  expect(await dora.call('POST /v1/notes/ask', asked, inTeam)).toMatchObject({ notesTotal: 0 })
  await meetings.push(carl, 'note', id, { kind: 'meeting', title: 'Plan', body_text: '' }, team.id)
  await carl.call(`POST /v1/workspaces/${team.id}/leave`, { confirm: 'Team' })
  // Carl has left the team by now, so sharing with his workspace must not reach his former
  // colleagues. Dora is refused through the API and, signed in, on the page as well.
  const { url } = await carl.call<NoteShareState>(`PUT /v1/notes/${id}/share`, { visibility: 'workspace' })
  expect(await dora.refusal(`GET /v1/notes/${id}`)).toBe('404 not_found')
  const cookie = await signInBrowser('dora@example.com', new URL(url).pathname)
  expect((await seen(url, cookie)).status).toBe(404)
})

it('closes to strangers what somebody leaves behind in a team', async () => {
  const { service } = meetings
  const [finn, gwen] = [await service.signIn('finn@example.com'), await service.signIn('gwen@example.com')]
  const team = await gwen.call<{ id: string }>('POST /v1/workspaces', { name: 'Team' })
  const emails = ['finn@example.com']
  const { invitations } = await gwen.call<InvitationsCreated>(`POST /v1/workspaces/${team.id}/invitations`, {
    emails,
  })
  await finn.call(`POST /v1/invitations/${invitations[0]!.token}/accept`)
  const [left, taken] = [randomUUID(), randomUUID()]
  const note = { kind: 'meeting', title: 'Plan', body_text: 'The fair costs forty euros.' }
  // The two notes differ in one point: this one is shared with the team, and the next is not. That
  // decides which of them stays behind when Finn is removed.
  await meetings.push(finn, 'note', left, { ...note, visibility: 'shared' }, team.id)
  await meetings.push(finn, 'note', taken, note, team.id)
  const share = { visibility: 'public' }
  const links = [left, taken].map((id) => finn.call<NoteShareState>(`PUT /v1/notes/${id}/share`, share))
  // `Promise.all` keeps the order of the ids, so the first link belongs to the note that stays
  // with the team and the second to the one that Finn takes along.
  const [ofTeam, own] = await Promise.all(links)
  await gwen.call(`DELETE /v1/workspaces/${team.id}/members/${finn.id}`, { confirm: 'finn@example.com' })
  // Both were public a moment ago. What stays with the team is narrowed to the workspace, so a
  // visitor has to sign in, while Finn's own note remains open to everybody.
  expect((await seen(ofTeam!.url)).html).toContain('Sign in to see this note')
  expect((await seen(own!.url)).html).toContain('forty euros')
  expect(await gwen.call(`GET /v1/notes/${left}/share`)).toMatchObject({ visibility: 'workspace' })
})

it('tells colleagues in their own words what is shared with them', async () => {
  const { service } = meetings
  const team = await anna.call<{ id: string }>('POST /v1/workspaces', { name: 'Team' })
  const bob = await service.signIn('bob@example.com')
  const { invitations } = await anna.call<{ invitations: { token: string }[] }>(
    `POST /v1/workspaces/${team.id}/invitations`,
    { emails: ['bob@example.com'] },
  )
  await bob.call(`POST /v1/invitations/${invitations[0]!.token}/accept`)
  const id = randomUUID()
  const note = { kind: 'voice', title: 'Plan', body_text: '**Call** the printer', folder_id: null }
  await meetings.push(anna, 'note', id, { ...note, visibility: 'private' }, team.id)
  const inTeam = { 'X-Workspace-Id': team.id }
  const ask = () =>
    bob.call<AskAcrossAnswer>('POST /v1/notes/ask', { question: 'What about the printer?' }, inTeam)
  expect(await ask()).toMatchObject({ notesTotal: 0 })
  // As long as the note is private, Bob is told that there is none. Once it is shared with the
  // team he can see it, and his attempt to change its link is refused with 403, because it is
  // Anna's.
  expect(await bob.refusal(`GET /v1/notes/${id}/share`)).toBe('404 not_found')

  await meetings.push(anna, 'note', id, { ...note, visibility: 'shared' }, team.id)
  expect(await ask()).toMatchObject({ notesTotal: 1, sources: [{ noteId: id, quote: expect.any(String) }] })
  expect(await bob.refusal(`PUT /v1/notes/${id}/share`, { visibility: 'public' })).toBe('403 not_owner')
  const { url, visibility } = await bob.call<NoteShareState>(`GET /v1/notes/${id}/share`)
  // Sharing with the team and sharing by link are two settings. The row says "shared" here, while
  // the link still opens nothing until Anna makes it public.
  expect(visibility).toBe('private')
  await anna.call(`PUT /v1/notes/${id}/share`, { visibility: 'public' })
  expect((await seen(url)).html).toContain('<strong>Call</strong> the printer')

  const talk = 'I will send the budget to Tom.'
  const transcript = JSON.stringify({
    v: 1,
    lines: [{ speaker: 'You', startMs: 0, endMs: 1, text: talk, chunk: 0 }],
  })
  await meetings.push(anna, 'note', id, { ...note, transcript, visibility: 'shared' }, team.id)
  const promised = { question: 'What did I promise to do?' }
  // The same question in English and in German has to find the same promise, and the answer starts
  // in English for both.
  for (const question of [promised.question, 'Was habe ich diese Woche zugesagt?'])
    expect(await anna.call('POST /v1/notes/ask', { question }, inTeam)).toMatchObject({
      answer: expect.stringMatching(/^You took these on:/),
      sources: [{ quote: talk }],
    })
  const { answer } = await bob.call<AskAcrossAnswer>('POST /v1/notes/ask', promised, inTeam)
  // For Bob, the "I" in Anna's sentence is Anna. The task is therefore told without "I" and with
  // her name behind it; she goes by "anna", the part of her address before the @, as she has given
  // no name.
  expect(answer).toBe('Action items:\n\n- Send the budget to Tom (anna)')

  await meetings.push(anna, 'note', id, { ...note, deleted_at: service.now() }, team.id)
  expect((await seen(url)).status).toBe(404)
})

describe('the guests’ mail', () => {
  // Three kinds of guest: one with a name, one with just an address in mixed case, and the owner
  // herself. She gets no mail, which leaves a count of 2, and the second address is used in lower
  // case.
  const guests = [
    { email: 'tom@example.com', name: 'Tom' },
    { email: 'Eve@example.com' },
    { email: 'anna@example.com' },
  ]
  const finished = async (talk = TALK) => {
    // Time passes here, and with it her last sign-in.
    anna = await meetings.service.signIn('anna@example.com')
    const id = await meetings.record(anna, talk)
    // `chunkCount` tells how many pieces of talk the recording has. A test that adds a piece after
    // the first finish has to call this again with the higher number.
    const finish = (chunkCount = talk.length) =>
      anna.call(`POST /v1/notes/${id}/finish`, {
        chunkCount,
        typedNotes: '',
        endedAt: meetings.service.now(),
        attendees: guests,
      })
    await finish()
    const state = (path = '', method = 'GET') =>
      anna.call<AttendeeSendState>(`${method} /v1/notes/${id}/attendee-send${path}`)
    return { id, state, finish }
  }

  it('goes out in time, with a link for each that can be turned off', async () => {
    const { id, state, finish } = await finished()
    expect(await state()).toMatchObject({
      status: 'scheduled',
      recipients: ['Tom', 'eve@example.com'],
      count: 2,
    })
    // Sign-in codes land in the same mailbox, so the mails of this test are those after this
    // position.
    const before = meetings.mails.length
    meetings.service.pass(9 * 60_000)
    expect(await state()).toMatchObject({ status: 'scheduled' })
    await meetings.say(anna, id, TALK.length, 60_000, 'One more thing.')
    // Eleven minutes have passed in all, which is enough for the mail to go out in the other
    // tests. Here new talk came in after nine, and that holds it back.
    meetings.service.pass(2 * 60_000)
    // The meeting goes on.
    expect(await state()).toMatchObject({ status: 'scheduled' })
    await finish(TALK.length + 1)
    // The mail goes with the second finish, and no further time has to pass. From then on the
    // guest without a name is missing from `recipients`, but is still counted.
    expect(await state()).toMatchObject({ status: 'sent', recipients: ['Tom'], count: 2, linksOn: true })
    const mails = meetings.mails.slice(before)
    expect(mails.map(([address]) => address)).toEqual(['tom@example.com', 'eve@example.com'])
    const link = /http\S+/.exec(mails[0]![1])![0]
    expect((await seen(link)).html).toContain('fourth of March')
    expect(await state('/links-off', 'POST')).toMatchObject({ status: 'sent', linksOn: false })
    expect((await seen(link)).status).toBe(404)
  })

  it('tells whose the tasks are as its readers know each other', async () => {
    const { id, state } = await finished([
      'Could you send me the list by Friday?',
      '> Sure. Please call my boss.',
      'I’ll call him tonight.',
      '> My key is at the office. I’ll ask them.',
    ])
    const { body } = await anna.call<FollowUpEmailResponse>(`POST /v1/notes/${id}/follow-up-email`, {})
    // Anna sends this mail herself, so "me" and "I" stay as she said them. The service's own mail
    // below names her instead, and turns the guest's "my boss" into "their boss".
    expect(body).toContain('- Send me the list by Friday\n- I will call')
    meetings.service.pass(11 * 60_000)
    await state()
    const [, mail] = meetings.mails.at(-1)!
    expect(mail).toContain(
      '- Send anna the list by Friday\n- Call their boss tonight (anna)\n- Ask them: “My key is at the office”\n',
    )
    // The link from the mail takes questions as a share page does, and no cookie is sent. On this
    // page the list goes to "them" and no longer to "anna", whereas her own task still has her
    // name behind it.
    const response = await fetch(`${/http\S+/.exec(mail)![0]}/ask`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ question: 'What do I have to do?' }),
    })
    const { answer } = (await response.json()) as AskAnswer
    expect(answer).toMatch(
      /^Action items:\n\n- Send them the list by Friday\n- Call their boss tonight \(anna\)/,
    )
  })

  it.each([
    ['is made private', 'PUT share', { visibility: 'private' }],
    ['gets a new link', 'POST share/rotate', {}],
  ])('has links that end when the note %s, but not before it has gone', async (_what, call, body) => {
    const { id, state } = await finished()
    // The table gives method and path in one string: "POST share/rotate" is split at its space.
    const [method, path] = call.split(' ')
    const close = () => anna.call(`${method} /v1/notes/${id}/${path}`, body)
    const share = (visibility: string) => anna.call(`PUT /v1/notes/${id}/share`, { visibility })
    await share('public')
    // Closing the note before the mail has gone does not touch the links that the mail will bring:
    // after eleven minutes it is sent and they work.
    await close()
    await share('private')
    meetings.service.pass(11 * 60_000)
    expect(await state()).toMatchObject({ status: 'sent', linksOn: true })
    const link = /http\S+/.exec(meetings.mails.at(-1)![1])![0]
    // One that nobody else sees stays open for its guests.
    await share('private')
    expect((await seen(link)).status).toBe(200)

    await share('public')
    // The same step as before, but now the mail is out, and closing a note that was public ends
    // the links of its guests too.
    await close()
    expect(await state()).toMatchObject({ linksOn: false })
    expect((await seen(link)).status).toBe(404)
  })

  it('never goes when it was called off', async () => {
    const { state } = await finished()
    expect(await state('/cancel', 'POST')).toMatchObject({ status: 'cancelled', count: 0 })
    // Counted after the cancellation, so that any mail sent in the eleven minutes that follow
    // would show.
    const before = meetings.mails.length
    meetings.service.pass(11 * 60_000)
    expect(await state()).toMatchObject({ status: 'cancelled', sentAt: null })
    expect(meetings.mails).toHaveLength(before)
  })

  it('is taken back when the person wants none, and not planned again until they do', async () => {
    const planned = await finished()
    const id = randomUUID()
    // The setting is a synced row whose value is a string. The id stays the same, so each push
    // changes the one setting and does not add another.
    const wish = (value: boolean) =>
      meetings.push(anna, 'setting', id, {
        device_id: null,
        key: 'send_notes_to_attendees',
        value: String(value),
      })
    await wish(false)
    expect(await planned.state()).toMatchObject({ status: 'cancelled', count: 0 })
    // A plan that existed is "cancelled", while a note finished with the setting off never had one
    // and says "none". Turning the setting on again works for notes finished from then on.
    const unplanned = await finished()
    expect(await unplanned.state()).toMatchObject({ status: 'none' })
    await wish(true)
    expect(await (await finished()).state()).toMatchObject({ status: 'scheduled' })
  })
})

it('is in the account’s export, and goes with its note and its owner', async () => {
  const { service } = meetings
  const eve = await service.signIn('eve@example.com')
  const { id, shareUrl } = await meetings.written(eve, TALK, { title: 'Launch' })
  await eve.call(`PUT /v1/notes/${id}/share`, { visibility: 'public' })
  const kept = await eve.call<{ meetings: Meeting[] }>('GET /v1/me/export')
  // `arrayContaining([])` accepts any array, so this checks that the export has a transcript and
  // not what is in it.
  expect(kept.meetings).toMatchObject([{ id, transcript: expect.arrayContaining([]), title: 'Launch' }])

  const { id: second, shareUrl: other } = await meetings.written(eve, TALK)
  await eve.call(`DELETE /v1/notes/${second}`)
  expect(await eve.refusal(`GET /v1/notes/${second}`)).toBe('404 not_found')
  expect((await seen(other!)).status).toBe(404)

  // The first note is still open after the second was deleted. The 404 at the end therefore comes
  // from the deletion of the account.
  expect((await seen(shareUrl!)).status).toBe(200)
  await eve.call('POST /v1/me/deletion', { confirm: 'eve@example.com' })
  service.pass(40 * 24 * 60 * 60_000)
  expect((await seen(shareUrl!)).status).toBe(404)
})

it('still answers colleagues when the account of who shared it is gone', async () => {
  const { service } = meetings
  const carl = await service.signIn('carl@example.com')
  const team = await carl.call<{ id: string }>('POST /v1/workspaces', { name: 'Team' })
  const hugo = await service.signIn('hugo@example.com')
  const emails = ['hugo@example.com']
  const { invitations } = await carl.call<InvitationsCreated>(`POST /v1/workspaces/${team.id}/invitations`, {
    emails,
  })
  await hugo.call(`POST /v1/invitations/${invitations[0]!.token}/accept`)
  const id = randomUUID()
  const note = {
    kind: 'meeting',
    title: 'Plan',
    body_text: 'The fair costs forty euros.',
    visibility: 'shared',
  }
  await meetings.push(hugo, 'note', id, note, team.id)
  await hugo.call('POST /v1/me/deletion', { confirm: 'hugo@example.com' })
  service.pass(48 * 60 * 60_000)
  // Two days have passed, so Carl signs in anew before he asks.
  const colleague = await service.signIn('carl@example.com')
  const question = { question: 'What does the fair cost?' }
  // The empty string asks across all the notes of the workspace, and the other asks about this one
  // note. Both have to find the answer although Hugo's account was deleted, because his note was
  // shared with the team.
  for (const call of ['', `/${id}`])
    expect(
      await colleague.call(`POST /v1/notes${call}/ask`, question, { 'X-Workspace-Id': team.id }),
    ).toMatchObject({ answer: 'The fair costs forty euros.' })
})
