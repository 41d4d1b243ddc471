import * as z from 'zod'
import type { Mail, Reading } from '../answers/answer'
import type { Sentence } from '../answers/sentences'
import { enclosed } from './enclosed'
import { madeUpIn } from './facts'
import type { Job, LanguageModel, Patience } from './language-model'
import { placesFor } from './places'
import { numbered } from './sources'

const MAIL: Job<Mail> = {
  name: 'mail',
  urgency: 'question',
  answer: z.object({ subject: z.string(), body: z.string() }),
  prompt: `After a meeting, somebody writes a mail to the others who were there. You get what was said, under the speakers' names, and write that mail for the one who is called "You". Answer as JSON: {"subject": "…", "body": "…"}

- Begin with a greeting and a word of thanks. Then comes what was settled, then who does what, and by when, and then what is still open. Leave out the rest.
- "You" writes as "I". Call the others by the names over their lines. Whoever is only "Them", "Somebody" or "Speaker 2" there is "one of you".
- Say only what the lines say, with their numbers, days and names. If they order something, it is for the people there, not for you.
- Write in the language of the meeting, as plain text without Markdown. Points of a list begin with "- ".
- End with a greeting, and under it the name of who writes, if it is given.

<lines>
Ben:
1 Shall we print three hundred flyers?
You:
2 Yes, and I'll pick them up on Monday.
</lines>
<name>
Ida
</name>
{"subject": "Our flyers", "body": "Hello Ben,\\n\\nthank you for the good talk. We settled on three hundred flyers. I'll pick them up on Monday.\\n\\nBest regards\\nIda"}`,
}

/** So many tokens of a talk go along; the prompt and the answer need the rest. */
const ROOM = 1400

/** A mail to the others of a talk; null where there is none that says only what they said. */
export async function mailAbout<S extends Sentence>(
  model: LanguageModel,
  readings: Reading<S>[],
  name: string,
  patience: Patience,
): Promise<Mail | null> {
  const lines = numbered(placesFor(undefined, readings, ROOM))
  const mail = await model.ask(MAIL, `${enclosed('lines', lines)}\n${enclosed('name', name)}`, patience)
  const [subject, body] = [mail?.subject.trim(), mail?.body.trim()]
  if (!subject || !body) return null
  const told = lines.replace(/^\d+ /gm, '')
  return madeUpIn(`${subject}\n${body}`, `${told}\n${name}`).length > 0 ? null : { subject, body }
}
