/*
 * Tests meeting notes mostly from outside: people sign in to a running service, chunks of sound go
 * in with the words that they stand for, and what the routes answer is compared. One service and
 * the same two people serve nearly all tests, so each works on notes of its own instead of
 * counting on an empty store. The one that moves the clock starts another service. The rules about
 * wording are tested without any service, by giving `withoutEcho` and `writeUp` lines made by
 * hand. In the talks, "> " at the beginning marks the other side.
 */
import { randomUUID } from 'node:crypto'
import { type AskAnswer, EnhanceTemplateId, type Meeting, type Speaker } from '@ravvel/contract/notes'
import { Database } from '@ravvel/database/sqlite'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { Someone } from '../accounts/testing'
import { withoutEcho } from './hearing'
import { Meetings, sound, wav } from './testing'
import { writeUp } from './writeup'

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
 * Each entry is one chunk. The times expected below follow from 2000 ms for each sentence and 1000
 * ms at the end of the chunk: two sentences make 5000, so the second chunk starts there, the third
 * at 10 000, and all ends at 13 000. Another sentence in here shifts these numbers.
 */
const TALK = [
  'Good morning. Can you book the room for Friday?',
  '> We decided to launch on the fourth of March. I will send the budget to Anna.',
  'The customers want a lower price than last year.',
]

describe('a recording', () => {
  it('becomes lines with their speaker and time', async () => {
    const id = await meetings.record(anna, TALK)
    const { transcript, chunks, status, recordedMs } = await anna.call<Meeting>(`GET /v1/notes/${id}`)
    expect(transcript.map(({ speaker, text, startMs }) => [speaker, text, startMs])).toEqual([
      ['You', 'Good morning.', 0],
      ['You', 'Can you book the room for Friday?', 2000],
      ['Them', 'We decided to launch on the fourth of March.', 5000],
      ['Them', 'I will send the budget to Anna.', 7000],
      ['You', 'The customers want a lower price than last year.', 10_000],
    ])
    // The length is that of the chunks, 5000 + 5000 + 3000, pauses included, and not the end of
    // the last line.
    expect({ chunks, status, recordedMs }).toEqual({
      chunks: [0, 1, 2],
      status: 'recording',
      recordedMs: 13_000,
    })
    // Chunk 1 goes out again with other words. The answer still has the two lines of the first
    // time, so a device may repeat a request whose answer it never got.
    const again = await meetings.say(anna, id, 1, 5000, '> Something else.')
    expect(again).toMatchObject({ duplicate: true, silent: { you: true, them: false } })
    expect(again.lines).toHaveLength(2)
  })

  it('keeps a sentence whole that goes on in the next chunk', async () => {
    // Without any talk there is a meeting but no chunk, so that the test can number and time its
    // chunks itself.
    const id = await meetings.record(anna, [])
    const send = (index: number, startMs: number, noiseMs: number, pauseMs: number, text?: string) =>
      meetings.send(anna, { id, index, startMs, sound: sound(noiseMs, pauseMs), text })
    // The noise goes on to the very end of the chunk, so the sentence may not be over. Its half is
    // held back, although the channel counts as not silent.
    expect(await send(0, 0, 3000, 0, 'We decided to.')).toMatchObject({ lines: [], silent: { you: false } })
    // The pause of 1500 ms ends the sentence. It is heard anew as a whole and keeps its start in
    // chunk 0, but belongs to chunk 1, where it ended. Whoever asks for lines after chunk 0 gets
    // it that way.
    const { lines } = await send(1, 3000, 2000, 1500, 'We decided to launch.')
    expect(lines).toMatchObject([{ text: 'We decided to launch.', startMs: 0, chunk: 1 }])
    // Nobody says more, so the end is heard when the meeting is written up.
    expect(await send(2, 6500, 2000, 0)).toMatchObject({ lines: [] })
    // What waits for its end is not in the transcript yet: one line, though two sentences have
    // begun.
    expect((await anna.call<Meeting>(`GET /v1/notes/${id}`)).transcript).toHaveLength(1)
    // These words have to be set before the finish, for only that call hears the rest of chunk 2.
    meetings.hears('See you.')
    const { transcript } = await anna.call<Meeting>(`POST /v1/notes/${id}/finish`, {
      chunkCount: 3,
      typedNotes: '',
      endedAt: meetings.service.now(),
    })
    expect(transcript.map(({ text }) => text)).toEqual(['We decided to launch.', 'See you.'])
  })

  it('is heard in the language that its person chose, written as their device does, or else in the device’s', async () => {
    // Somebody new, because a dictation changes what later meetings of the same person are heard
    // in. Anna would carry it into other tests.
    const lin = await meetings.service.signIn('lin@example.com')
    const heardAs = async (language?: string) => {
      await meetings.record(lin, ['好。'], { language })
      return meetings.locales.at(-1)
    }
    // This has to come before the dictation. Nothing is known of the device yet, so no choice
    // stays undefined and "zh" stays as it is.
    expect([await heardAs(), await heardAs('zh')]).toEqual([undefined, 'zh'])
    const [sessionId, audio] = [randomUUID(), { format: 'wav', sampleRateHz: 16_000 }]
    await lin.call('POST /v1/dictation-sessions', { sessionId, audio, locale: 'zh-Hant-TW' })
    meetings.hears('好。')
    const said = sound(1000)
    await lin.call(`POST /v1/dictation-sessions/${sessionId}/finish?segments=1`, wav(said, said))
    // Now the device's locale fills in where nothing was chosen, and makes "zh" more exact, since
    // both are the same language. "de" is another one, so the choice stands.
    expect([await heardAs(), await heardAs('zh'), await heardAs('de')]).toEqual([
      'zh-Hant-TW',
      'zh-Hant-TW',
      'de',
    ])
  })

  it('asks once for a chunk that is lost, and then does without it', async () => {
    // Chunk 1 never comes. Only the gap between 0 and 2 shows that it is lost.
    const id = await meetings.record(anna, [])
    await meetings.say(anna, id, 0, 0, 'First.')
    await meetings.say(anna, id, 2, 6000, 'Third.')
    // The same request is made twice. Being refused once is what lets the second one through, so
    // the order of the two matters.
    const enhance = () => anna.refusal(`POST /v1/notes/${id}/enhance`, {})
    expect(await enhance()).toBe('409 missing_chunks')
    // Here the answer is a stream of events, so it is read as plain text.
    const response = await fetch(`${meetings.service.address}/v1/notes/${id}/enhance`, {
      method: 'POST',
      headers: anna.headers,
      body: '{}',
    })
    expect(await response.text()).toContain('event: done')
  })

  // An echo needs both: nearly the same words and nearly the same start. The first row differs in
  // one word and starts 200 ms later, so it goes. The third has the very same words, but starts
  // 1800 ms later; though it overlaps the other line by 200 ms, it is an answer. The fourth starts
  // after 100 ms with other words, and stays.
  it.each([
    ['an echo', 'I will send that report tomorrow.', 1200, false],
    ['an answer', 'Will you send it to Anna?', 2800, true],
    ['an answer in the same words', 'I will send the report tomorrow.', 2800, true],
    ['something else at the same time', 'The report will be longer, I think.', 1100, true],
    ['the same, said later', 'I will send the report tomorrow.', 9000, true],
  ])('tells from the loudspeaker in the microphone: %s', (_name, text, startMs, isKept) => {
    const line = (speaker: Speaker, text: string, startMs: number) => ({
      speaker,
      text,
      startMs,
      endMs: startMs + 2000,
      chunk: 0,
    })
    const lines = [line('Them', 'I will send the report tomorrow.', 1000), line('You', text, startMs)]
    // It is the line from the microphone that goes; the other side's stays in any case.
    expect(withoutEcho(lines)).toEqual(isKept ? lines : lines.slice(0, 1))
  })

  // Both chunks start at 0 with the same text, but the microphone's comes first, when there is
  // nothing yet to compare it with. So it is shown at first and taken back once the other side's
  // line is there.
  it('takes a line for an echo only when the other side is understood', async () => {
    const id = await meetings.record(anna, [])
    const text = 'I will send the report.'
    const send = (index: number, speaker: Speaker) =>
      meetings.send(anna, { id, index, startMs: 0, speaker, sound: sound(2000, 1000), text })
    expect((await send(0, 'You')).lines).toMatchObject([{ speaker: 'You', text }])
    await send(1, 'Them')
    const { transcript } = await anna.call<Meeting>(`GET /v1/notes/${id}`)
    expect(transcript).toMatchObject([{ speaker: 'Them', text }])
    // Sent once more, chunk 0 now answers without its line: echoes are looked for again with all
    // that is known by then.
    expect((await send(0, 'You')).lines).toEqual([])
  })

  it('is written up in one piece, too, without what is lost', async () => {
    const id = await meetings.record(anna, TALK)
    // Five chunks are announced and three were sent, so 3 and 4 are missing. The message has to
    // end with their numbers.
    const body = { chunkCount: 5, typedNotes: '', endedAt: meetings.service.now() }
    const finish = () => anna.call<Meeting>(`POST /v1/notes/${id}/finish`, body)
    await expect(finish()).rejects.toMatchObject({
      status: 409,
      reason: 'missing_chunks',
      message: expect.stringMatching(/: 3,4$/),
    })
    // The same body again is accepted, and the note is done with the chunks that there are.
    expect(await finish()).toMatchObject({ status: 'done', chunks: [0, 1, 2] })
  })

  // Strangers get 404 and not 403, as for an id that does not exist, so the answer does not tell
  // them that there is a note.
  it.each([
    ['POST /finish', { chunkCount: 0, typedNotes: '', endedAt: 0 }],
    ['POST /enhance', {}],
    ['GET ', undefined],
    ['DELETE ', undefined],
  ])('is nobody else’s: %s', async (call, body) => {
    const id = await meetings.record(anna, [])
    // "GET " splits into the method and an empty path, which leaves the address of the note
    // itself.
    const [method, path = ''] = call.split(' ')
    expect(await stranger.refusal(`${method} /v1/notes/${id}${path}`, body)).toBe('404 not_found')
  })

  it('is forgotten with its note, unless it still goes on', async () => {
    // The first is written up, the second still records. Both notes are then deleted in the same
    // way, so only the status can make the difference.
    const { id } = await meetings.written(anna, TALK)
    const running = await meetings.record(anna, TALK)
    for (const note of [id, running])
      await meetings.push(anna, 'note', note, {
        kind: 'meeting',
        title: 'Plan',
        deleted_at: meetings.service.now(),
      })
    // The file is read directly, because the routes answer for neither: a deleted note is not
    // found, even while its recording is kept.
    const db = new Database(meetings.service.dataFile)
    const kept = [id, running].map((it) => db.get('SELECT 1 FROM meeting_chunk WHERE meeting_id = ?', it))
    db.close()
    expect(kept).toEqual([undefined, expect.anything()])
  })

  it('is forgotten a day after its note, when nobody ever ended it', async () => {
    // A service of its own, since its clock is moved by more than a day and its table of meetings
    // is compared as a whole.
    const others = await Meetings.start()
    const { service } = others
    const ben = await service.signIn('ben@example.com')
    const [deleted, kept] = [await others.record(ben, TALK), await others.record(ben, TALK)]
    const note = { kind: 'meeting', title: 'Plan' }
    await others.push(ben, 'note', kept, note)
    await others.push(ben, 'note', deleted, { ...note, deleted_at: service.now() })
    // 25 hours, so that the deletion is older than the 24 that a recording is kept after it.
    service.pass(25 * 60 * 60_000)
    // The service looks for such recordings when it starts, so the test need not wait for the
    // hourly look.
    await service.restart()
    const db = new Database(service.dataFile)
    // Both still have the status of a running recording. Only the one whose note was deleted is
    // gone; age alone forgets nothing.
    expect(db.all('SELECT id FROM meeting')).toEqual([{ id: kept }])
    db.close()
    await service.close()
  })

  it('refuses sound that is none', async () => {
    const id = await meetings.record(anna, [])
    const put = (path: string, body: Uint8Array, startMs = '0') =>
      anna.refusal(`PUT /v1/notes/${id}/chunks/${path}`, body, { 'X-Chunk-Start-Ms': startMs })
    expect(await put('0', Buffer.from('no sound'))).toBe('415 unsupported_format')
    // The right first letters are not enough to pass for sound.
    expect(await put('0', Buffer.from('RIFF and nothing else'))).toBe('415 unsupported_format')
    // From here on the request itself is wrong, first in its start and then in its number, which
    // gives 400 instead of 415.
    expect(await put('0', Buffer.alloc(0), 'soon')).toBe('400 bad_request')
    expect(await put('1000', Buffer.alloc(0))).toBe('400 bad_request')
  })
})

describe('a write-up', () => {
  // The headings alone show which shape a write-up took, whatever its sentences are.
  const headings = (lines: { kind: string; text: string }[]) =>
    lines.filter(({ kind }) => kind === 'heading').map(({ text }) => text)

  it('begins with what was typed, and names who does what', async () => {
    const { writeup, enhancedLines, status } = await meetings.written(anna, TALK, {
      typedNotes: '- **launch** date',
    })
    expect(status).toBe('done')
    // The typed point leads, without its asterisks, and what was said about it follows one level
    // below, each with where it came from.
    expect(enhancedLines!.slice(1, 3)).toEqual([
      { kind: 'bullet', text: 'launch date', from: 'typed' },
      { kind: 'subbullet', text: 'We decided to launch on the fourth of March.', from: 'transcript' },
    ])
    expect(writeup).toMatchObject({
      decisions: ['Launch on the fourth of March'],
      actionItems: [
        {
          text: 'Book the room for Friday – “We decided to launch on the fourth of March”',
          owner: 'Speaker 2',
        },
        { text: 'Send the budget to Anna', owner: 'Speaker 2' },
      ],
    })
  })

  it('arrives line by line, and then whole', async () => {
    const id = await meetings.record(anna, TALK)
    const response = await fetch(`${meetings.service.address}/v1/notes/${id}/enhance`, {
      method: 'POST',
      headers: anna.headers,
      body: JSON.stringify({ template: 'executive' }),
    })
    // Each match holds the whole event, its name and its data, hence the skipped places below.
    const events = [...(await response.text()).matchAll(/^event: (\w+)\ndata: (.*)$/gm)]
    const lines = events.filter(([, name]) => name === 'line').map(([, , data]) => JSON.parse(data!))
    const done = JSON.parse(events.at(-1)![2]!)
    // The lines that came one by one have to equal those of the last event, or what a person
    // watched arriving would change at the end.
    expect(done).toMatchObject({ enhancedLines: lines, meeting: { status: 'done', template: 'executive' } })
    expect(headings(lines)).toEqual(['Bottom line', 'Decisions', 'Action items'])
  })

  /** Each sentence is a line; "> " begins what Tom says. */
  const upOf = (talk: string[], typed = '') =>
    writeUp({
      transcript: talk.map((said, at) => ({
        speaker: said.startsWith('> ') ? 'Them' : 'You',
        label: said.startsWith('> ') ? 'Tom' : 'You',
        startMs: at * 1000,
        endMs: at * 1000 + 900,
        text: said.replace(/^> /, ''),
        chunk: 0,
      })),
      typed,
      title: null,
      template: 'auto',
      attendees: [],
    })

  it('leaves out the marks of typed lists and code, and keeps days and lines as they are', () => {
    const typed =
      'Prices\n\n```sql\nselect *\n\n  from price -- todo: all\n```\n\n1. Customers\n3. Mai: Messe'
    const { lines, writeup } = upOf([], typed)
    expect(lines.map(({ kind, text }) => `${kind}: ${text}`)).toEqual([
      'heading: Notes',
      'bullet: Prices',
      'text: select *',
      'text:   from price -- todo: all',
      'bullet: Customers',
      'bullet: 3. Mai: Messe',
    ])
    expect(writeup.title).toBe('Prices')
  })

  // The milk is typed and said, yet listed once. "Sure." makes it Tom's, though the typed line
  // names nobody.
  it('lists once what was typed and said, with whose it is', () => {
    const { writeup } = upOf(['Please buy some milk.', '> Sure.'], 'Please buy some milk.\nTodo: call Ben')
    expect(writeup.title).toBe('Please buy some milk')
    expect(writeup.actionItems).toMatchObject([{ text: 'Call Ben' }, { text: 'Buy some milk', owner: 'Tom' }])
  })

  it.each([
    ['我们决定三月四日上线。', '> 新网站的预算是五万元。'],
    ['So können wir das nicht verschicken.', '> Wir legen den Start auf den 3. Mai und sagen es allen.'],
  ])('keeps what was said in other languages: %s', (...talk) => {
    // No English phrase matches here, so each sentence has to come out as a key point, word for
    // word. Only the mark of the speaker is taken off.
    const texts = upOf(talk).lines.map(({ text }) => text)
    expect(texts).toEqual(['Key points', ...talk.map((said) => said.replace('> ', ''))])
  })

  // " | " parts what was said one after the other. Somebody's correction of their own words is
  // added as a further sentence, as in "Pay nine euros. My bad, nineteen". An objection or answer
  // is quoted after a dash. "Okay." in between does not part a sentence from its correction. A
  // question about something else adds nothing, and a plain yes only settles whose task it is.
  it.each([
    [
      'I’ll send you the contract on Tuesday. | No, sorry, Wednesday.',
      /Tuesday\. No, sorry, Wednesday \(You\)$/,
    ],
    ['We’ll go with the red one. | No wait, the blue one.', /red one\. No wait, the blue one$/],
    ['> We’ll ship on the third of May. | Okay. | > Sorry, the fourth.', /third of May\. Sorry, the fourth$/],
    ['Let’s move it to room four. | No. | Room five.', /four\. No\. Room five$/],
    ['> I’ll call you at one. | > At two, I mean.', /^Call them at one\. At two, I mean \(Tom\)$/],
    ['The rent is nine hundred euros. | Nineteen hundred, I mean.', /hundred euros\. Nineteen hundred/],
    ['We agreed to pay nine euros. | My bad, nineteen.', /^Pay nine euros\. My bad, nineteen$/],
    ['> We agreed on the fifth of May. | > Excuse me, the sixth.', /fifth of May\. Excuse me, the sixth$/],
    ['Let’s meet on Friday. | No, wait, I’m in Rome on Friday.', /^Meet on Friday – “No, wait, I’m in Rome/],
    [
      'Let’s meet on Friday. | > Friday doesn’t work for me.',
      /^Meet on Friday – “Friday doesn’t work for me”$/,
    ],
    [
      'Let’s cancel the fair. | Are you all right with that? | > Hm. | > People love it.',
      / – “People love it”$/,
    ],
    ['Let’s meet on Friday. | > I’ll be in Rome.', /^Meet on Friday – “I’ll be in Rome”$/],
    ['Can you call Ben tomorrow? | > No, not tomorrow. On Friday.', / – “No, not tomorrow” \(Tom\)$/],
    ['Could you book the train? | > Ask Ben.', /^Book the train – “Ask Ben” \(Tom\)$/],
    ['I’ll bring the lamp on Friday. | > Friday is too late.', / – “Friday is too late” \(You\)$/],
    ['I’ll bring the lamp on Friday. | > How was your trip?', /^Bring the lamp on Friday \(You\)$/],
    ['Could you book the train? | > Yes, I’ll do that.', /^Book the train \(Tom\)$/],
  ])('tells no half of what was said: %s', (talk, found) => {
    // Headings are dropped by way of the empty list; the bullets remain.
    const texts = upOf(talk.split(' | ')).lines.flatMap(({ kind, text }) => (kind === 'bullet' ? text : []))
    // Exactly one bullet: a correction that also stood on its own line would fail, just as one
    // that was lost.
    expect(texts).toEqual([expect.stringMatching(found)])
  })

  // "I" means nothing without a name, so that sentence gets one. The price is true whoever says
  // it, and stays bare.
  it('says who spoke of themselves', () => {
    const { lines } = upOf(['The trip costs forty dollars.', '> I was in Rome on Monday.'])
    expect(lines.map(({ text }) => text)).toEqual([
      'Key points',
      'The trip costs forty dollars.',
      'Tom: I was in Rome on Monday.',
    ])
  })

  it('is a stand-up’s only when much of the talk is about work done and blocked', () => {
    const work = [
      'Yesterday I wrote the tests.',
      '> I fixed the export yesterday.',
      'I’m blocked by the server.',
    ]
    // Neither of these is work done, though the second has the word "fixed" in it. They belong
    // under what was discussed, not among the things finished.
    const news = 'The customer in Leeds signed the contract.'
    const change = 'The date of the fair is not fixed.'
    const texts = upOf([...work, news, change]).lines.map(({ text }) => text)
    // A text that is not there has the index -1, which is never greater, so this also fails when
    // the line is lost.
    expect(texts.indexOf(`You: ${news}`)).toBeGreaterThan(texts.indexOf('Discussed'))
    expect(texts.indexOf(`You: ${change}`)).toBeGreaterThan(texts.indexOf('Discussed'))

    // The same three sentences among forty others are too few to make it a stand-up.
    const trips = Array.from({ length: 40 }, (_, at) => `The bus to hotel ${at} leaves in the evening.`)
    expect(headings(upOf([...work, ...trips]).lines)).toEqual(['Key points'])
    // "Yesterday" in each line is not enough either, nor are the tickets of a concert.
    const weather = ['Yesterday it rained.', 'Yesterday was cold.', 'It snowed in Rome yesterday.']
    expect(headings(upOf(weather).lines)).toEqual(['Key points'])
    const concert = ['We have four tickets.', 'The tickets cost sixty euros.', 'One ticket is for Tom.']
    expect(headings(upOf(concert).lines)).toEqual(['Key points'])
  })

  // Signs and website come up in three of six sentences each, and name the meeting. "Takes" and
  // "week" are in all four of theirs, but are no topic, so the general title stays.
  it.each([
    [
      'Signs and website',
      'The signs are too small.|We need the signs by May.|Who pays for the signs?|Look at the website.|Our website is old.|The website can wait.',
    ],
    [
      'Meeting notes',
      'It takes forty minutes.|That takes forty, too.|He takes forty of them.|She takes the bus.',
    ],
    ['Meeting notes', 'The first week was fine.|This week is better.|The week was long.|A week is enough.'],
  ])('has the title “%s” only where that was the topic', (title, talk) =>
    expect(upOf(talk.split('|')).writeup.title).toBe(title),
  )

  it('looks different for each kind of meeting', () => {
    const talk = [
      'Yesterday I finished the login page.',
      'I feel tired because of the workload.',
      'Your feedback about the page helped me.',
      'The customer needs an import for invoices.',
      'We are blocked by the old server.',
      'The price is forty dollars for each person.',
    ]
    const transcript = talk.map((text, at) => ({
      speaker: 'You' as const,
      startMs: at * 1000,
      endMs: at * 1000 + 900,
      text,
      chunk: 0,
    }))
    // The same talk goes through each template, so that only the template can change the headings.
    // "auto" is left out because it stands for no shape of its own. The expected list follows the
    // order of the options: a new one needs its row at the same place.
    const shapes = EnhanceTemplateId.options
      .filter((template) => template !== 'auto')
      .map((template) =>
        headings(writeUp({ transcript, typed: '', title: null, template, attendees: [] }).lines).join(', '),
      )
    expect(shapes).toEqual([
      'Key points',
      'Check-in, Feedback, Discussed',
      'Requirements, Budget and timing, Discussed',
      'Done, Blockers, Discussed',
      'Bottom line, Risks',
    ])
  })
})

// An id can be taken in two ways, by a recording or by a synced note, and each alone has to keep
// strangers off by both ways in.
it.each(['recorded', 'synced'] as const)('a note that is only %s stays its owner’s', async (kept) => {
  const id = randomUUID()
  const columns = { kind: 'meeting', title: 'Plans', body_text: 'We decided to sell the house.' }
  if (kept === 'recorded') await anna.call('POST /v1/notes', { id, startedAt: meetings.service.now() })
  else await meetings.push(anna, 'note', id, columns)

  expect(await stranger.refusal('POST /v1/notes', { id, startedAt: 1 })).toBe('409 not_owner')
  await expect(meetings.push(stranger, 'note', id, columns)).rejects.toThrow('not_owner')
  expect(await stranger.refusal(`GET /v1/notes/${id}`)).toBe('404 not_found')
  // This works for the synced note as well, which was never recorded: its first opening gives it a
  // row that can hold how it is shared.
  expect(await anna.refusal(`PUT /v1/notes/${id}/share`, { visibility: 'private' })).toBe('accepted')
  // After the stranger's attempts the owner can still write to the note.
  await meetings.push(anna, 'note', id, columns)
})

it('answers while the meeting goes on, and for a note whose recording is lost', async () => {
  const ask = (id: string, body: object) => anna.call<AskAnswer>(`POST /v1/notes/${id}/ask`, body)
  const live = await meetings.record(anna, TALK)
  // What was said last comes first among the sources: 10 000 before 5000.
  expect(await ask(live, { question: 'What did I miss?' })).toMatchObject({
    answer: expect.stringContaining('lower price'),
    sources: [
      { startMs: 10_000, quote: 'The customers want a lower price than last year.' },
      { startMs: 5000 },
    ],
  })
  // These notes come with the question and were never sent before. The answer is taken from them,
  // without a source, since nobody said it.
  const typedNotes = 'The printer is in room twelve'
  const { answer, sources } = await ask(live, { question: 'Where is the printer?', typedNotes })
  expect([answer, sources]).toEqual([typedNotes, []])

  // No chunk ever arrived here. The device sends the words that it has along with the question,
  // and the task is found in them.
  const lost = await meetings.record(anna, [])
  const context = 'Launch\n\nTranscript:\nYou: I will call the printer.\nThem: Thank you.'
  const found = await ask(lost, { question: 'List my action items', typedNotes: context })
  expect(found.answer).toContain('Call the printer')
})
