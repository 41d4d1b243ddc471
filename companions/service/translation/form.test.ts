/*
 * Runs inForm against a model that is only a table: a sentence found there gets the listed answer,
 * another comes back in capitals. Capitals in a result therefore show what went through the model,
 * and old spelling what was kept or put back. The cases go from layout to numbers to the person's
 * words, and end with texts that must fail as a whole.
 */
import { expect, it } from 'vitest'
import { inForm } from './form'

/** What a model answers; anything else in capitals. */
const MODEL: Record<string, string> = {
  'Hi Tom,': 'Hola Tom,',
  'Dear Dr. Reed,': 'Estimado Dr. Rid,',
  'Call Tom': 'Llama a Tom.',
  'See you at 5 p.m. on May 1st.': 'Bis zum ersten Mai um 17 Uhr.',
  'It costs 10,500 dollars.': '费用为1.05万美元。',
  'It costs 3.50 euros.': 'Cuesta 3,50 euros.',
  'It is from the 18th century.': 'Es del siglo XVIII.',
  'Come at 5 o’clock.': 'Ven a las cinco.',
  'Come at XQ1 o’clock.': 'Ven a las XQ1.',
  'Komm um halb 4.': 'Come at half past three.',
  'Bring 3 chairs.': 'Trae sillas.',
  'Say nothing.': '',
  'Ask Ravvel.': 'Pregunta a Ravel.',
  'Ask Siobhan.': 'Pregunta a Chivon.',
  '王伟用Ravvel。': 'Wang Wei uses Ravel.',
  '王伟用XQ1。': 'Wang Wei uses XQ1.',
  'Ask XQ1.': 'Pregunta a XQ1.',
  'Write to tom@example.com.': 'Escribe a tom@example.com.',
  'Open Example.com.': 'Abre Ejemplo.com.',
  'Open XQ1.': 'Abre XQ1.',
}
const translated = (text: string, to = 'es', words: string[] = []) =>
  inForm(text, { to, words }, async (sentence) => MODEL[sentence] ?? sentence.toUpperCase())

// “Rid” lacks the name Reed, so the greeting falls back to “Hola Reed,”. “Ejemplo.com” lacks the
// address, so the sentence is asked again as “Open XQ1.” and the code swapped back.
it.each([
  ['paragraphs and lines', 'We won. Thank you.\n\nBye.\nNow.', 'WE WON. THANK YOU.\n\nBYE.\nNOW.'],
  ['a list', 'Today:\n- [ ] Call Tom\n- [ ] Eat\n\n1. Go', 'TODAY:\n- [ ] Llama a Tom\n- [ ] EAT\n\n1. GO'],
  ['a letter', 'Hi Tom,\n\nWe won.\n\nThanks,\nAnna Reed', 'Hola Tom,\n\nWE WON.\n\nTHANKS,\nAnna Reed'],
  ['whom a letter greets', 'Dear Dr. Reed,\n\nWe won.', 'Hola Reed,\n\nWE WON.'],
  ['titles', 'Mr. Reed won. Yes.', 'MR. REED WON. YES.'],
  [
    'addresses',
    'Write to tom@example.com. Open Example.com.',
    'Escribe a tom@example.com. Abre Example.com.',
  ],
  ['blanks between sentences', '我们赢了。谢谢。', '我们赢了。 谢谢。'],
  ['what nobody can say', '🙂\n42', '🙂\n42'],
])('keeps %s', async (_, text, other) => {
  expect(await translated(text)).toBe(other)
})

// Only the digits 1 to 9 count, in whatever order: 10,500 and 1.05万 both give 1 and 5, and 17
// counts as 5. “cinco” has no digit, so XQ1 stands in for the 5 on a second try.
it.each([
  ['See you at 5 p.m. on May 1st.', 'de', 'Bis zum ersten Mai um 17 Uhr.'],
  ['It costs 3.50 euros.', 'es', 'Cuesta 3,50 euros.'],
  ['Come at 5 o’clock.', 'es', 'Ven a las 5.'],
  ['Komm um halb 4.', 'en', 'Come at half past three.'],
  ['It is from the 18th century.', 'es', 'Es del siglo XVIII.'],
  ['It costs 10,500 dollars.', 'zh-Hans', '费用为1.05万美元。'],
  ['It costs 10,500 dollars. It costs 10,500 dollars.', 'zh-Hans', '费用为1.05万美元。费用为1.05万美元。'],
])('takes the numbers of “%s” in %s for the same', async (text, to, other) => {
  expect(await translated(text, to)).toBe(other)
})

it.each([
  ['Ask Ravvel. Ask Siobhan.', 'es', 'Pregunta a Ravvel. Pregunta a Siobhan.'],
  ['王伟用Ravvel。', 'en', 'Wang Wei uses Ravvel.'],
])(
  'writes the person’s words in “%s” as they do, if need be with a code in their place',
  async (text, to, other) => {
    // Only what follows the arrow counts. 王伟 has no Latin letter and “unsaid” isn't in the text,
    // so the answer needs neither.
    expect(await translated(text, to, ['Ravvel', 'shove on → Siobhan', '王伟', 'unsaid'])).toBe(other)
  },
)

it.each(['Bring 3 chairs. We won.', 'We won. Say nothing.', 'We won. Say Siobhan.'])(
  'translates nothing of “%s”, where something would be lost',
  async (text) => {
    // “Hola.” drops the code too, so the second try fails as well; capitals would have kept XQ1.
    const forgetful = async (sentence: string) => MODEL[sentence] ?? 'Hola.'
    await expect(inForm(text, { to: 'es', words: ['Siobhan'] }, forgetful)).rejects.toThrow('lost')
  },
)
