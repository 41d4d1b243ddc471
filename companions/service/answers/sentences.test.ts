/*
 * Puts sentences together into one text and expects `sentencesIn` to part them again at the same
 * places, whether blanks, nothing or empty lines stood between them.
 */
import { expect, it } from 'vitest'
import { sentencesIn } from './sentences'

// A bar marks each expected end, so a full stop without one, as in "Dr. Jones", must not split.
it.each([
  'We meet at 10 a.m. in the big room.|Bring Dr. Jones and J. Smith.',
  'The U.S. team comes on Dec. 8.|No. 5 is free.|We take plan B.|The rest can wait.',
  'It starts at 9 a.m. Monday.|It ends at 5 p.m.|Please be there.',
  'It was Tom and I.|“Really?” she asked.|“Yes.”|He left...|Then it rained.',
  'see you at nine.|bring cups, plates, etc. and the cake!|is 10 a.m. ok?|well... (...) maybe',
  'Version 2.5 costs $3.50, e.g. for schools.|Is it out?!|It took 9 ms.|Take room 5C.|Yes.',
  'Am 3. Mai kommt Prof. Lang, z. B. um 9.|Im 2. Quartal nicht.|Vom 3. bis 5. Mai geht es.',
  'El Sr. García llega a las 5 p. m. con la Dra. Ruiz.|Mañana, p. ej. a las 9.|Gracias.',
  'Il dott. Rossi non viene.|O godz. 14 przyjdzie prof. Nowak, np. z Ewą.|Het is dhr. De Vries.',
  'Vive en la Av. Colón.|Moro na Av. Paulista.|Mieszkam przy ul. Długiej.|Bahnhofstr. 5 kostet 2 Mio. Euro.|Ve a la pág. 12.',
  '明天见。|你来吗？|“好。”|我等你！',
  '내일 만나요.|회의는 열 시예요.',
  '¿Vienes?|¡Claro!|Nos vemos.',
])('tells where sentences end: %s', (marked) => {
  const sentences = marked.split('|')
  // Full-width marks end a sentence with no blank after them; the Korean row has plain full stops
  // and needs one.
  const gap = /[。？！]/.test(marked) ? '' : ' '
  expect(sentencesIn(sentences.join(gap))).toEqual(sentences)
  // Line breaks end a sentence whatever stands around them, and the outer blanks must not come
  // back.
  expect(sentencesIn(` ${sentences.join('\n\n')}\n`)).toEqual(sentences)
})
