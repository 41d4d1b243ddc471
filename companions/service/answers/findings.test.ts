/*
 * Runs tasksIn and decisionsIn over short invented talks and compares what they find with the
 * exact notes expected. A talk is written as one string, cut at its bars into turns, and
 * sentencesIn cuts those into sentences that carry a speaker, the form that both functions take.
 * Who speaks matters as much as the words, because it settles both the owner of a task and how its
 * pronouns are retold for the reader, "You". The tables come in pairs, one of talks that must
 * yield something and one of similar talks that must yield nothing, so a pattern widened for the
 * first can be seen to break the second. No state is shared between cases.
 */
import { expect, it } from 'vitest'
import { decisionsIn, tasksIn } from './findings'
import { sentencesIn } from './sentences'

/** What the reader says, and after a bar what Tom answers. */
const talk = (said: string) =>
  said
    .split(' | ')
    .flatMap((part, at) =>
      sentencesIn(part).map((text) => ({ text, speaker: at % 2 === 0 ? 'You' : 'Tom', source: null })),
    )

/**
 * Puts text and owner into one string, so that a row checks wording, owner, number and order of
 * tasks at once. A task of nobody in particular has the owner null, which the template prints as
 * "(null)"; the rows rely on that.
 */
const tasks = (said: string) => tasksIn(talk(said)).map(({ text, owner }) => `${text} (${owner})`)
/**
 * Decisions have no owner, so their text alone is compared.
 */
const decisions = (said: string) => decisionsIn(talk(said)).map(({ text }) => text)

it.each([
  ['Thanks, I’ll send you my slides tonight.', 'Send them my slides tonight (You)'],
  ['Tomorrow I’ll meet the developers, then we know more.', 'Meet the developers tomorrow (You)'],
  ['On Friday I have to present the plan.', 'Present the plan on Friday (You)'],
  ['As I said last week, I’ll write the report about it.', 'Write the report about it (You)'],
  ['I can’t change the price, but I can ask my manager.', 'Ask my manager (You)'],
  ['She said her radio is broken, so I’ll buy a new one.', 'Buy a new one (You)'],
  ['I’ll let you know as soon as I hear something.', 'Let them know as soon as I hear something (You)'],
  ['I’ll make sure you get the money back.', 'Make sure they get the money back (You)'],
  ['Can you book the room? | Sure, no problem.', 'Book the room (Tom)'],
  ['If you could also send me your number, that would help. | Of course.', 'Send me their number (Tom)'],
  ['Please write down what you need. | I will.', 'Write down what they need (Tom)'],
  ['Lisa, can you draw a first version?', 'Draw a first version (Lisa)'],
  [
    'Tom will take the first week and Ines will take the rest.',
    'Take the first week (Tom)',
    'Take the rest (Ines)',
  ],
  ['Todo: call the bank', 'Call the bank (null)'],
  ['Later Thomas will call the bank.', 'Call the bank (Thomas)'],
  ['Yes. And Mr. Brown will cook on the first evening.', 'Cook on the first evening (Mr. Brown)'],
  ['By next week you’ll make a list of who pays late. | Okay.', 'Make a list of who pays late (Tom)'],
  ['The fair is in May. I’ll clean the car until then.', 'Clean the car until then (You)'],
  ['The fair is in May. I’ll clean the car before then.', 'Clean the car before then (You)'],
  ['We still need to book a hotel.', 'Book a hotel (null)'],
  ['We should ask the neighbours first. | Good idea.', 'Ask the neighbours first (null)'],
  ['Okay. | I’ll send you my report when I’m back.', 'Send me their report when they are back (Tom)'],
  ['To-do: llamar a Marta', 'Llamar a Marta (null)'],
  ['Todo: Angebot schicken', 'Angebot schicken (null)'],
  ['TODO：見積もりを送る', '見積もりを送る (null)'],
  ['Remember to call the bank.', 'Call the bank (null)'],
  ['Hope will call the bank. | Thanks, Hope.', 'Call the bank (Hope)'],
  [
    'Dear Tom, I’ll send you the plan. | Anyway, could you check it?',
    'Send them the plan (You)',
    'Check it (You)',
  ],
  // A promise may only repeat what was asked.
  ['Can you call the hotel? | Yes, I’ll call them tomorrow.', 'Call the hotel tomorrow (Tom)'],
  [
    'Can you send me the bill again? | Sure, I’ll send it right away.',
    'Send me the bill again right away (Tom)',
  ],
  ['We need to book a hotel. | I’ll book one.', 'Book a hotel (Tom)'],
  ['Could you call Jo today? | Yes, I’ll call her tomorrow.', 'Call Jo tomorrow (Tom)'],
  ['Can you call Jo? | Yes. | And Ben? | I’ll call him tonight.', 'Call Jo (Tom)', 'Call him tonight (Tom)'],
  [
    'Could you buy the flowers? I can’t, I’m working that day. | I’ll get them.',
    'Buy the flowers – “I’ll get them” (Tom)',
    'Get them: “Could you buy the flowers?” (Tom)',
  ],
  // What people do at once is a task with a day.
  ['Can you give me an update by Friday? | Sure.', 'Give me an update by Friday (Tom)'],
  ['Would you give me a call tomorrow? | Okay.', 'Give me a call tomorrow (Tom)'],
  [
    'I’ll take two days off, and I’ll give you a quick call.',
    'Take two days off (You)',
    'Give them a quick call (You)',
  ],
  // What an answer means is for the reader to say, unless it is a plain yes or no.
  ['Can you fix the door? | Yes, it’s on my list.', 'Fix the door – “Yes, it’s on my list” (Tom)'],
  ['Could you write the report? | I did that yesterday.', 'Write the report – “I did that yesterday” (Tom)'],
  [
    'Can you call the hotel? | Yes, and I’ll call Anna.',
    'Call the hotel – “Yes, and I’ll call Anna” (Tom)',
    'Call Anna (Tom)',
  ],
  ['The door is broken. True. | I’ll ask them.', 'Ask them: “The door is broken” (Tom)'],
  ['Hi. | Could you send us the contract, please? | Sure.', 'Send them the contract (You)'],
  // All others of a call are one voice.
  ['Hi. | Could you send me your slides? Sure, tonight.', 'Send them their slides (Tom)'],
  [
    'Hi. | Could you send me the contract? I’ll sign it today.',
    'Send them the contract (You)',
    'Sign it today (Tom)',
  ],
  ['Hi. | Ben, can you ask your printer?', 'Ask their printer (Ben)'],
  ['Hi. | Ben, can you ask your printer? | Sure.', 'Ask my printer (You)'],
  ['Please send me the list. | No, that’s perfect.', 'Send me the list – “No, that’s perfect” (Tom)'],
  [
    'I’ll tell the kitchen, and could you order the cake? | Okay.',
    'Tell the kitchen (You)',
    'Order the cake (Tom)',
  ],
])('finds what somebody took on: %s', (said, ...found) => expect(tasks(said)).toEqual(found))

// With Anna as the only speaker, "You" is not among the voices, so "you" can't mean the reader and
// becomes "them". In the table above, where the reader takes part, the same word from Tom becomes
// "me".
it('tells a reader who wasn’t there of others alone', () => {
  const said = { speaker: 'Anna', text: 'I’ll send you my slides when I’m back.', source: null }
  expect(tasksIn([said])[0]!.text).toBe('Send them their slides when they are back')
})

it.each([
  'I never said I’ll pay for that.',
  'I don’t know if I can finish it by Friday.',
  'When could you start?',
  'How would you handle a shop that loses money?',
  'Do you know what I should write about the costs?',
  'Where do I have to send the number?',
  'The neighbour told me I should call a plumber.',
  'He was like, can you finish this by yesterday?',
  'It says I have to update my browser.',
  'If you go down to seven, we will sign the contract and I’ll send it today.',
  'I could send it, but I won’t.',
  'I’m not sure Helen will sign it.',
  'The only person I can ask is Jane.',
  'The form we have to fill in is on the server.',
  'You have to open four files and then you have to check every row.',
  'Our customers pay late and I have to pay my people.',
  'Every Monday somebody has to copy the numbers.',
  'Can you send files from your accounting system?',
  'You don’t have to pay for it.',
  'I’ll share my screen. I’ll make it short.',
  'You will find the answer in your mail tomorrow.',
  'Can you pick up the kids? | No, I’m in Vienna.',
  'Could you call him? | I can’t, I have no time.',
  'We should cancel the fair. | I don’t think so.',
  'We should sell the car.',
  'Maybe I’ll buy a new one.',
  'Maybe Anna will send it.',
  'Nobody will pay for that.',
  'It’s at noon, and lunch will take an hour.',
  'Visitors will buy their tickets online.',
  'I don’t think he cares, and I have to pay the bill.',
  'May I send it tomorrow?',
  'Nice to meet you. Happy to send you more. Delivery will take two weeks.',
  'Price: pay by card',
  'Task-based lists help.',
  'See you on Monday. Monday will take longer.',
  'Hopefully, I’ll send it on Monday.',
  'Todo: está listo para el lunes.',
  'And you will take a day off this week?',
  'Anna, could you book the room? | I can’t, sorry.',
  'Hi. | Could you book the room? No, I’m away.',
  'Hi. | Ruth, could you bring your camera? I’d love to, but it’s broken.',
  'Could you tell him? | I could, but he never listens.',
  'Could you write the report? | Already done.',
  'I’ll send the offer to Anna. | Please don’t.',
  'Hi. | Ben, could you write the report? It’s done.',
  'Just give me a second. Can you give me your address? | Sure. Could you introduce yourself?',
  'I’ll give you a quick overview. Phase Two will take three weeks.',
])('makes no task of %s', (said) => expect(tasks(said)).toEqual([]))

// Each talk must give exactly one decision, without the words that led to it. "We decided not to
// sell the house" stays whole, since "not to sell the house" would lose its sense alone. "The car
// broke down" is here because a bare "broke" marks a story and blocks a decision, while "broke
// down" must not.
it.each([
  ['So we decided to launch in March, and I’ll tell Anna.', 'Launch in March'],
  ['We’ve agreed to pay the deposit on the first of May.', 'Pay the deposit on the first of May'],
  ['Then it’s decided, we take the small stand.', 'We take the small stand'],
  ['We decided not to sell the house.', 'We decided not to sell the house'],
  ['Seven for the signs. So we’ll go with the signs.', 'Go with the signs'],
  ['Then let’s move it to Friday. | Okay.', 'Move it to Friday'],
  ['Let’s talk again next Tuesday.', 'Talk again next Tuesday'],
  ['We agreed to sign on Monday. | No objections.', 'Sign on Monday'],
  ['We looked at the costs. We decided to wait for May.', 'Wait for May'],
  ['Sales were low last month, so we decided to cut the price.', 'Cut the price'],
  ['The car broke down, so we decided to rent one.', 'Rent one'],
])('finds what was decided: %s', (said, found) => expect(decisions(said)).toEqual([found]))

// Neighbouring sentences count, too. "That was a mistake" takes back the decision before it, and
// "The oven broke" turns the agreement after it into a story. "Let’s go with that" matches a
// pattern but names no subject, so nothing is left to write down.
it.each([
  'Last year we decided to cancel the fair.',
  'We decided to cancel the fair. That was a mistake.',
  'We decided against it when we started.',
  'Why did we decide to cancel it?',
  'We haven’t decided about the promotion yet.',
  'Not everybody agreed on the hotel.',
  'They decided to close half of the shops.',
  'I thought we agreed to sell it.',
  'Tom said we decided to sell it.',
  'If it rains, we’ll cancel the party.',
  'We’ll start at nine, we decided that on the phone.',
  'Let’s move on to the next point. We’ll keep that in mind.',
  'Let’s cancel the trip. | No, wait.',
  'The oven broke. We agreed to close for a week.',
  'We agreed to close for a week, and I cried.',
  'Decision-making takes time.',
  'Let’s go with that.',
])('makes no decision of %s', (said) => expect(decisions(said)).toEqual([]))

/** "Ben: …" says who speaks; "Somebody" is a voice that nobody knows. */
const among = (said: string) =>
  said.split(' | ').flatMap((part) => {
    // The speaker's part can't hold a colon, so the first one ends it and later ones stay in the
    // words. A part without a speaker in front would lose its text, as both defaults are empty.
    const [, speaker = '', words = ''] = /^([\w ]+): (.*)$/.exec(part) ?? []
    // All sentences of a turn keep its speaker, so a request and what the same voice adds to it
    // are not taken for a question and its answer.
    return sentencesIn(words).map((text) => ({ text, speaker, source: null }))
  })

// Whoever agrees owns a request, so Cleo's "Sure" makes the call hers, though Ben speaks as well.
// Without agreement an owner is named only if a single other known voice is left: Ben gets the
// bank because "Somebody" isn't counted, but with both Cleo and the reader left the plan stays
// with null. In the last row "Somebody" must remain the owner until request and promise are
// merged, as merging compares owner and speaker; only then does it become null.
it.each([
  ['You: Can you call the hotel? | Cleo: Sure. | Ben: Thanks.', 'Call the hotel (Cleo)'],
  ['Ben: Could you send me the keys? | Cleo: Of course. | You: Fine.', 'Send them the keys (Cleo)'],
  [
    'Ben: Could you send me the plan? Yes, the one from May. | Cleo: Hm. | You: Hello.',
    'Send them the plan – “Hello” (null)',
  ],
  [
    'You: Can you call the bank? | Ben: It is closed today. | Somebody: Hm.',
    'Call the bank – “It is closed today” (Ben)',
  ],
  ['You: Hello. | Ben: Hello. | Somebody: I will call the bank.', 'Call the bank (null)'],
  [
    'You: Can you call the bank? | Somebody: Yes, I will call them tomorrow. | Ben: Hello.',
    'Call the bank tomorrow (null)',
  ],
])('knows among several voices who took it on: %s', (said, found) =>
  expect(tasksIn(among(said)).map(({ text, owner }) => `${text} (${owner})`)).toEqual([found]),
)
