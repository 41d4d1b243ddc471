/*
 * Checks what a notes service makes of a language model's replies: the write-up, answers to
 * questions and the follow-up mail. The played model returns a fixed reply picked by the name of
 * the requested schema, so the data here decides what it claims and which line it cites. Both
 * tests share one service, one model and one account, and the second closes the model, so it has
 * to stay last.
 */
import type { AskAcrossAnswer, AskAnswer, FollowUpEmailResponse } from '@ravvel/contract/notes'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { Someone } from '../accounts/testing'
import { type Asked, playModel } from '../language-model/testing'
import { Meetings } from './testing'

/**
 * Sources count these lines from 1 in the write-up, and from 2 where the typed note stands before
 * them.
 */
const TALK = [
  '> Der Saal ist am Samstag frei.',
  'Dann feiern wir im Saal.',
  '> Wer bestellt die vierzig Stühle?',
  'Das mache ich.',
]
const ITEMS = [
  {
    kind: 'decision',
    text: 'Im Saal feiern',
    owner: null,
    sources: [{ line: 2, words: 'feiern wir im Saal' }],
  },
  {
    kind: 'task',
    text: '40 Stühle bestellen',
    owner: 'You',
    sources: [
      { line: 3, words: 'die vierzig Stühle' },
      { line: 4, words: 'Das mache ich' },
    ],
  },
  {
    kind: 'point',
    text: 'Der Saal ist am Samstag frei.',
    owner: null,
    sources: [{ line: 1, words: 'am Samstag frei' }],
  },
]
const MAIL = {
  subject: 'Unser Fest',
  greeting: 'Hallo,\n\ndanke für das Gespräch.',
  parts: [
    {
      heading: 'Wer macht was:',
      points: [
        { text: 'Ich bestelle 40 Stühle.', sources: [{ line: 4, words: 'die vierzig Stühle' }] },
        { text: 'Ich bestelle 50 Stühle.', sources: [{ line: 4, words: 'die vierzig Stühle' }] },
      ],
    },
  ],
  closing: 'Viele Grüße',
}
const ANSWERS: Record<string, object> = {
  notes: { topic: 'Fest im Saal', items: ITEMS },
  mail: MAIL,
  // The typed note comes first.
  answer: { points: [{ text: 'Am Samstag.', sources: [{ line: 2, words: 'am Samstag frei' }] }] },
}

let server: Awaited<ReturnType<typeof playModel>>
let meetings: Meetings
let anna: Someone
const jobOf = ({ response_format }: Asked) => response_format.json_schema.name

beforeAll(async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  server = await playModel((asked) => ANSWERS[jobOf(asked)]!)
  meetings = await Meetings.start({ languageModel: server.model })
  anna = await meetings.service.signIn('anna@example.com')
})
afterAll(async () => {
  server.close()
  await meetings.service.close()
})

it('writes up, answers and mails what was said in any language, with the named language model', async () => {
  const { id, writeup } = await meetings.written(anna, TALK, { typedNotes: 'Torte!' })
  expect(writeup).toMatchObject({
    title: 'Torte!',
    decisions: ['Im Saal feiern'],
    actionItems: [{ text: '40 Stühle bestellen', owner: 'You', from: 'transcript' }],
  })
  // The decision and the task have lists of their own, so only the typed line and the plain point
  // are left as bullets.
  const lines = writeup!.sections.flatMap(({ bullets }) => bullets)
  expect(lines).toEqual([
    { text: 'Torte!', from: 'typed' },
    { text: 'Der Saal ist am Samstag frei.', from: 'transcript' },
  ])
  // An English question about German talk shares no word with the line it is answered from. The
  // quote is the whole line, although the model cites only "am Samstag frei".
  const question = 'When can we have the hall?'
  const answer: AskAnswer = await anna.call(`POST /v1/notes/${id}/ask`, { question })
  expect(answer).toMatchObject({
    answer: 'Am Samstag.',
    sources: [{ quote: 'Der Saal ist am Samstag frei.' }],
  })
  const across: AskAcrossAnswer = await anna.call('POST /v1/notes/ask', { question })
  // One note is read because Anna has no other yet; the next test adds one.
  expect(across).toMatchObject({ answer: 'Am Samstag.', sources: [{ noteId: id }], notesRead: 1 })
  const mail: FollowUpEmailResponse = await anna.call(`POST /v1/notes/${id}/follow-up-email`, {})
  expect(mail).toEqual({
    subject: 'Unser Fest',
    body: 'Hallo,\n\ndanke für das Gespräch.\n\nWer macht was:\n- Ich bestelle 40 Stühle.\n\nViele Grüße',
  })
})

it('leaves all of that to the rules when the model is gone', async () => {
  server.close()
  const { id, writeup } = await meetings.written(anna, ['We decided to meet on Monday.'])
  expect(writeup!.decisions).toEqual(['Meet on Monday'])
  const answer: AskAnswer = await anna.call(`POST /v1/notes/${id}/ask`, { question: 'When do we meet?' })
  expect(answer.answer).toContain('Monday')
  const { body }: FollowUpEmailResponse = await anna.call(`POST /v1/notes/${id}/follow-up-email`, {})
  expect(body).toContain('Meet on Monday')
})
