/*
 * Checks, with vitest, the answers drawn from talks, notes and plain texts, the follow-up mail,
 * and the reading of a period out of a question. Talks are built as lists of spoken sentences and
 * handed to `answer` or `followUp`; plain text goes to `askText`, and `periodIn` gets a question,
 * a moment and a time zone. Tables of cases fix the wording the reader gets, including who is
 * named and which pronoun is used. The shared talks are only read, so the tests do not depend on
 * their order.
 */
import { describe, expect, it } from 'vitest'
import { answer, followUp, type Reading } from './answer'
import { periodIn } from './period'
import type { Sentence } from './sentences'
import { askText } from './text'

/**
 * Gives one sentence per text, all under the same speaker. The calls are spread into one list in
 * speaking order, which matters because a reply such as “Sure.” gets its meaning from the sentence
 * before it.
 */
const said = (speaker: string, ...texts: string[]): Sentence[] =>
  texts.map((text) => ({ text, speaker, source: null }))

/**
 * Tom’s request for the room is accepted by the “Sure” that opens the next sentence, and that
 * sentence also holds a promise of its own. So two sentences give “You” two action items: booking
 * the room and sending the budget.
 */
const TALK = {
  title: 'Launch',
  sentences: [
    ...said('You', 'Good morning.', 'The weather is nice today, isn’t it?'),
    ...said('Tom', 'We decided to launch on the fourth of March.', 'Can you book the room for the meeting?'),
    ...said('You', 'Sure, I will send you the budget by Friday.', 'Anna will prepare the slides.'),
    ...said('Tom', 'The customers asked for a price below forty dollars.', 'I’ll ask my boss about it.'),
    ...said('You', 'What happens if the server breaks on the first day?'),
  ],
}

describe('a question about a talk', () => {
  it.each([
    ['What did we decide?', ['Launch on the fourth of March']],
    ['What was agreed?', ['Launch on the fourth of March']],
    ['Summarize decisions', ['Launch on the fourth of March']],
    [
      'What did I promise to do this week?',
      ['Book the room for the meeting', 'Send them the budget by Friday'],
    ],
    ['List my action items', ['Book the room for the meeting', 'Send them the budget by Friday']],
    ['What did Tom agree to do?', ['Ask their boss about it']],
    ['What did Anna agree to do?', ['Prepare the slides']],
    ['What does Tom have to do?', ['Ask their boss about it']],
    ['¿Qué se comprometió a hacer Anna?', ['Prepare the slides']],
    ['What did Tom say?', ['Decided: launch on the fourth', 'forty dollars', 'Ask their boss about it']],
    ['List the action items', ['(You)', 'Prepare the slides (Anna)', 'Ask their boss about it (Tom)']],
    ['What is still open?', ['Prepare the slides (Anna)', 'What happens if the server breaks']],
    ['What is still open with my customers?', ['Prepare the slides (Anna)']],
    [
      'Draft a follow-up email',
      ['Subject: Follow-up: Launch\n\n', 'I will send you the budget by Friday', 'Tom: ask your boss'],
    ],
    ['Draft a message to the team about launch', ['“Launch”', 'Decided: launch on the fourth']],
    ['What did I miss?', ['forty dollars', 'You were asked to: book the room']],
    ['Make me sound smart', ['“So we launch on the fourth of March.']],
    ['Suggest questions', ['By when can Anna prepare the slides?']],
    ['Write TL;DR', ['Decided: launch on the fourth of March', 'forty dollars']],
    ['Summarize my meetings this week', ['Decided: launch on the fourth of March', 'forty dollars']],
    ['How much do the customers want to pay?', ['Tom: The customers asked for a price below forty dollars.']],
  ])('%s', (question, parts) => {
    const found = answer(question, [TALK])
    for (const part of parts) expect(found.answer).toContain(part)
    // The small talk ends in a question mark, so it could also slip in as an open question; this
    // holds for every row.
    expect(found.answer).not.toContain('weather')
    expect(found.sources.length).toBeGreaterThan(0)
  })

  // These answers are compared whole, so one sentence too many fails. Near misses count as well: a
  // car is mentioned but no decision about it, and Maria and an e-mail occur but no address. “She
  // arrives on Sunday.” names nobody, so the sentence before it has to come along.
  it.each([
    ['Did we decide on the logo?', 'Decided:\n\n- Take the blue logo'],
    ['Did we decide on the hotel?', 'I can’t find a decision about that.'],
    ['Did we decide to sell the car?', 'I can’t find a decision about that.'],
    ['What is the e-mail address of Maria?', 'I can’t find anything about that here.'],
    ['When is the release?', 'You: What if we move the release to Friday? – Tom: That would help.'],
    ['When does Maria arrive?', 'Tom: Maria has a new car. She arrives on Sunday.'],
    ['What do they use?', 'You: What do you use at the moment? – Tom: Mostly paper.'],
    ['Who wrote the e-mail?', 'Tom: Maria wrote the e-mail.'],
    ['What did Maria say?', '- Tom: Maria has a new car.\n- Tom: Maria wrote the e-mail.'],
    ['Do I have to pay the rent?', 'Tom: You don’t need to pay the rent.'],
    ['¿Qué han pedido todos los clientes?', 'Tom: Los clientes han pedido vino.'],
  ])('is answered by what is about it: %s', (question, found) => {
    const sentences = [
      ...said('You', 'What do you use at the moment?'),
      ...said('Tom', 'Mostly paper.', 'We decided to take the blue logo.', 'We agreed to cancel the fair.'),
      ...said('You', 'What if we move the release to Friday?'),
      ...said('Tom', 'That would help.', 'Can you print the notes of the release?'),
      ...said('You', 'I can do that tomorrow.'),
      ...said('Tom', 'You don’t need to pay the rent.', 'Los clientes han pedido vino.'),
      ...said('Tom', 'Maria has a new car.', 'She arrives on Sunday.', 'Maria wrote the e-mail.'),
    ]
    expect(answer(question, [{ title: null, sentences }]).answer).toBe(found)
  })

  // With no blanks to split at, a question must still find its sentence by a shared part, such as
  // 价格 in the last row. “谁负责设计？” is also spoken in the talk itself, and the expected answer is
  // Tom’s reply without that question.
  it.each([
    ['预算是多少？', 'Tom: 新网站的预算是五万元。'],
    ['谁负责设计？', 'Tom: 李明负责设计。'],
    ['家賃はいくらですか？', 'Tom: 倉庫の家賃は月に八十万円です。'],
    ['价格是多少？', 'Tom: 价格定在三百元。'],
  ])('is answered where words have no blanks between them: %s', (question, found) => {
    const sentences = [
      ...said('You', '大家好。', '谁负责设计？'),
      ...said('Tom', '李明负责设计。', '新网站的预算是五万元。', '倉庫の家賃は月に八十万円です。'),
      ...said('Tom', '价格定在三百元。'),
    ]
    expect(answer(question, [{ title: null, sentences }]).answer).toBe(found)
  })

  // The date stands two sentences below the announcement of the fair and doesn’t name it. Monday
  // belongs to the printer and the later “spring” to a menu, so neither may be taken for the
  // answer.
  const FAIR = [
    ...said('Tom', 'Hello everybody.', 'Third, the printer.', 'It breaks on every Monday.'),
    ...said(
      'Tom',
      'Fourth, the fair in spring.',
      'Most of us want to go.',
      'The twelfth of May suits everybody.',
    ),
    ...said('You', 'Now to the spring menu.', 'It costs ten euros.'),
  ]
  const [DATE, TITLE] = ['The twelfth of May suits everybody.', 'Fair in spring']
  // An announcement inside the talk is quoted along with the date, while a matching title is not
  // repeated. In the second row `TALK` brings a rival date, the fourth of March, which must lose.
  it.each<[string, string, Reading[]]>([
    ['what was announced', `Tom: Fourth, the fair in spring. ${DATE}`, [{ title: null, sentences: FAIR }]],
    ['the title of a note', `Tom: ${DATE}`, [{ title: TITLE, sentences: said('Tom', 'Hello.', DATE) }, TALK]],
  ])('is answered by what stands under %s', (_what, found, readings) =>
    expect(answer('When is the fair in spring?', readings).answer).toBe(found),
  )

  it('is answered by a short note whose title has only its main word', () => {
    // No speaker is set here, so the expected answer has no name in front.
    const note = (title: string, text: string) => ({ title, sentences: [{ text, source: null }] })
    const notes = [note('Choir', 'Thursday at eight.'), note('Dentist', 'Tuesday at nine.'), TALK]
    expect(answer('When does the choir sing?', notes).answer).toBe('Thursday at eight.')
    // The same dentist sentence now comes after all of `TALK`. In a reading this long, the title
    // word alone no longer ties a sentence to the question.
    const long = { title: 'Dentist', sentences: [...TALK.sentences, ...notes[1]!.sentences] }
    expect(answer('When does my dentist marry?', [long]).answer).toMatch(/^I can’t find/)
  })

  it.each([
    ['Was haben wir entschieden?', 'Wir haben entschieden, am vierten März zu starten.'],
    ['¿Qué queda pendiente?', 'Queda pendiente el presupuesto.'],
    ['何が決まりましたか？', '三月に公開することが決まりました。'],
  ])('that is offered in other languages is looked up in its own words: %s', (question, found) => {
    // One talk holds greetings in several languages plus the sentence looked for. That sentence
    // comes back whole with its speaker, not reworded as the English decisions are.
    const sentences = said('Tom', 'Guten Morgen.', 'Hace buen tiempo.', 'おはようございます。', found)
    expect(answer(question, [{ title: null, sentences }]).answer).toBe(`Tom: ${found}`)
  })

  it('is drafted as a mail that puts nobody’s words into another’s mouth', () => {
    // Builds a fresh talk on each call, so the sentences pushed further down stay out of the first
    // mail. Only the other speaker’s label differs between the two.
    const talk = (other: string) => [
      {
        title: 'Meeting notes',
        sentences: [
          { text: 'To-do: Getränke bestellen', source: null },
          ...said(
            'You',
            'The server costs forty dollars a month.',
            'We decided to send you our old server, right?',
          ),
          ...said(
            other,
            'I was sick on Monday and Tuesday.',
            'I’ll call you when I’m back.',
            'Please empty the room before we come.',
          ),
        ],
      },
    ]
    const { subject, body: named } = followUp(talk('Tom'))
    expect(subject).toBe('Follow-up on our meeting')
    expect(named).toContain('- The server costs forty dollars a month.')
    expect(named).toContain('- Tom: I was sick on Monday and Tuesday.')
    // The line break right after “server” shows that the closing “, right?” is cut off.
    expect(named).toContain('- Send you our old server\n')
    // A to-do without a speaker falls to “We”.
    expect(named).toContain('- We: Getränke bestellen\n')
    expect(named).toContain('- Tom: call me when you are back')
    expect(named).not.toContain('before we come')
    const unnamed = talk('Speaker 2')
    // A numbered label is no name to quote, so the remark about being sick is dropped. The promise
    // stays, addressed to the reader as “You”.
    expect(followUp(unnamed).body).not.toContain('sick')
    expect(followUp(unnamed).body).toContain('- You: call me when you are back')
    const toSeveral = ['- Call me when they are back', '- Send them the keys']
    // The same label now asks for the keys and also says “Sure.”. The steps then name no one and
    // speak of “they” and “them”.
    unnamed[0]!.sentences.push(...said('Speaker 2', 'Could you send me the keys?', 'Sure.'))
    for (const step of toSeveral) expect(followUp(unnamed).body).toContain(step)
  })

  it('promises nothing in a mail that its person has left open', () => {
    const asked = (answer: string) => [...said('Tom', 'Can you call the printer?'), ...said('You', answer)]
    const mail = (answer: string) => followUp([{ title: null, sentences: asked(answer) }]).body
    expect(mail('Sure.')).toContain('- I will call the printer\n')
    // A reply that accepts nothing leaves the step without an owner and is quoted beside it,
    // without its full stop.
    expect(mail('Ask Clara.')).toContain('- Call the printer – “Ask Clara”\n')
  })

  it('is drafted as a mail to everybody whose voice is known', () => {
    // Tom only says thank you and is still greeted, while “Speaker 4” and “You” are not. Steps
    // tied to the unnamed voice carry no name: its “Sure.” to Mira gives “Call their printer”.
    const sentences = [
      ...said('Jonas', 'I’ll send you the contract.', 'The fair costs forty euros.'),
      ...said('Mira', 'Can you call your printer?'),
      ...said('Speaker 4', 'Sure.', 'I’ll print my plans.'),
      ...said('Tom', 'Thank you.'),
      ...said('You', 'Thank you.'),
    ]
    const { body } = followUp([{ title: null, sentences }])
    expect(body).toContain('Hello Jonas, Mira and Tom,')
    // Compares all list lines at once, so both their order and the absence of further ones are
    // fixed.
    expect(body.split('\n').filter((line) => line.startsWith('- '))).toEqual([
      '- Jonas: The fair costs forty euros.',
      '- Jonas: send me the contract',
      '- Call their printer',
      '- Print their plans',
    ])
  })

  it('is not answered out of thin air', () => {
    // `TALK` does contain “book”, but for a room; one shared word must not pass for an answer.
    expect(answer('Who books the flight to Lisbon?', [TALK])).toEqual({
      answer: 'I can’t find anything about that here.',
      sources: [],
    })
    for (const question of ['What did we decide?', 'Write TL;DR', 'Suggest questions', 'What did I miss?'])
      expect(answer(question, [{ title: null, sentences: [] }])).toMatchObject({ answer: /./, sources: [] })
  })
})

describe('a question about a text', () => {
  const text =
    'Bees see colours that people can’t. In 1973, Karl von Frisch received a prize for reading the dance of the bees.\n\nA bee dances to show where flowers are. You should plant flowers.'

  it.each([
    undefined,
    'What is the main point?',
    'What should I remember?',
    'Explain it simply',
    'Who received a prize?',
  ])('cites its passages: %s', (question) => {
    const { answer, sources, kind } = askText({ text, offset: 1000, question })
    expect(kind).toBe(question ? 'answer' : 'summary')
    expect(answer).toMatch(/Frisch|A bee dances/)
    expect(sources.length).toBeGreaterThan(0)
    // Positions count from `offset`: the first character of this text is reported as 1000. Taking
    // the offset off again must give exactly the quoted passage.
    for (const { start, end, quote } of sources) expect(text.slice(start - 1000, end - 1000)).toBe(quote)
  })

  // Two sentences say “was built”, but only one tells when. The year is a number too, yet must not
  // be offered as a phone number.
  it.each([
    ['When was the lighthouse built?', /^The lighthouse was built in 1890\.$/],
    ['What are the main points?', /1890/],
    ['What is the phone number of the lighthouse?', /^I can’t find/],
  ])('%s', (question, found) => {
    const text =
      'Many people love the lighthouse. The lighthouse was built of white stone. The lighthouse was built in 1890.'
    expect(askText({ text, question }).answer).toMatch(found)
  })

  it('stays quick with a whole book', () => {
    const book = 'The bees dance in the evening sun and 12 of them find the flowers. '.repeat(8000)
    const began = process.cpuUsage()
    askText({ text: book, question: 'When do the bees dance?' })
    // 450,000 characters without a single full stop, so nothing here ends a sentence.
    askText({ text: 'a, '.repeat(150_000) })
    // `cpuUsage` counts microseconds, so dividing by 1000 gives milliseconds: the limit is five
    // seconds of computing time for both calls, not of waiting time.
    expect(process.cpuUsage(began).user / 1000).toBeLessThan(5000)
  })
})

it.each([
  ['what happened today', '2026-03-04T23:00Z', '2026-03-05T23:00Z'],
  ['yesterday', '2026-03-03T23:00Z', '2026-03-04T23:00Z'],
  ['this week', '2026-03-01T23:00Z', '2026-03-08T23:00Z'],
  ['last month', '2026-01-31T23:00Z', '2026-02-28T23:00Z'],
  ['Last year', '2024-12-31T23:00Z', '2025-12-31T23:00Z'],
  ['this year', '2025-12-31T23:00Z', '2026-12-31T23:00Z'],
  ['on Monday', '2026-03-01T23:00Z', '2026-03-02T23:00Z'],
  // Clocks go forward on the 29th.
  ['in March', '2026-02-28T23:00Z', '2026-03-31T22:00Z'],
])('reads “%s” by the asker’s own clock', (question, from, to) => {
  // In Berlin it is already 00:30 on Thursday, 5 March, so “today” begins at 23:00 UTC on the 4th,
  // half an hour earlier. A period ends at the midnight that starts the next one, weeks begin on
  // Monday, and “on Monday” means the one just past, 2 March.
  const now = Date.parse('2026-03-04T23:30Z')
  expect(periodIn(question, now, 'Europe/Berlin')).toMatchObject({
    from: Date.parse(from),
    to: Date.parse(to),
  })
})
