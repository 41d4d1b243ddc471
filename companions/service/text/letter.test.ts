/*
 * Holds asLetter to two tables: texts it must break into greeting, body and farewell, and texts it
 * must hand back unchanged. The patterns of every language are tried on each text, so the language
 * given matters only for commas and for the small letter after a greeting.
 */
import { expect, it } from 'vitest'
import { asLetter } from './letter'

// A row without a language runs as 'en' through the default, whatever it is written in. Only 'pt'
// and 'es' keep the comma inside "Bom dia, João", while 'it' turns "Ciao, Marco" into "Ciao
// Marco".
it.each<[said: string, letter: string, language?: string]>([
  [
    'Hi Tom, I will be late. Best regards, Tom Miller.',
    'Hi Tom,\n\nI will be late.\n\nBest regards,\nTom Miller',
  ],
  ['Let me know if Friday is okay. Thanks.', 'Let me know if Friday is okay.\n\nThanks,'],
  [
    'Hallo zusammen, morgen ist frei. Viele Grüße, Anna Weber.',
    'Hallo zusammen,\n\nmorgen ist frei.\n\nViele Grüße\nAnna Weber',
    'de',
  ],
  ['Cześć Aniu, nie mogę. Pozdrawiam, Tomek.', 'Cześć Aniu,\n\nnie mogę.\n\nPozdrawiam\nTomek', 'pl'],
  ['Hi Tom, I can’t come, thanks Anna.', 'Hi Tom,\n\nI can’t come.\n\nThanks,\nAnna'],
  ['Hi Tom, can you come, thanks, Anna?', 'Hi Tom,\n\nCan you come?\n\nThanks,\nAnna'],
  ['Hi Tom, thank you.', 'Hi Tom,\n\nThank you.'],
  ['Dear Ms. Lee, I can’t. Sincerely, Tom.', 'Dear Ms. Lee,\n\nI can’t.\n\nSincerely,\nTom'],
  ['See you. Thank you and best regards, Tom.', 'See you.\n\nThank you and best regards,\nTom'],
  ['Bis dann. Vielen Dank und viele Grüße Tom.', 'Bis dann.\n\nVielen Dank und viele Grüße\nTom', 'de'],
  ['Bom dia, João, tudo bem?', 'Bom dia, João,\n\nTudo bem?', 'pt'],
  ['Ciao, Marco, vieni?', 'Ciao Marco,\n\nVieni?', 'it'],
  ['Hola Ana, ¿vienes?', 'Hola Ana,\n\n¿Vienes?'],
  ['Hi all, the cake was great. Thanks Anna.', 'Hi all,\n\nThe cake was great. Thanks Anna.'],
  ['Hola a todos, no puedo ir. Saludos, Luis.', 'Hola a todos,\n\nNo puedo ir.\n\nSaludos,\nLuis'],
  [
    'Gentile signora Rossi, non posso. Grazie, Elena.',
    'Gentile signora Rossi,\n\nNon posso.\n\nGrazie,\nElena',
  ],
  ['Chers collègues, la réunion est annulée.', 'Chers collègues,\n\nLa réunion est annulée.'],
  ['Madame, Monsieur, je vous écris.', 'Madame, Monsieur,\n\nJe vous écris.'],
  ['Cari colleghi, la riunione è annullata.', 'Cari colleghi,\n\nLa riunione è annullata.'],
  ['田中さん、お疲れ様です。', '田中さん、\n\nお疲れ様です。'],
])('lays out "%s" as a letter', (said, letter, language) => {
  expect(asLetter(said, language)).toBe(letter)
})

it.each([
  'Hi, I am late, sorry.',
  'I have sent it. Thanks again.',
  'I’m fine, thanks.',
  'Who said thank you? Thanks?',
  'I like it, thanks Anna.',
  'First of all, thank you.',
  'Dear Mr. Jones is late today.',
  'Lieber am Montag, da habe ich mehr Zeit.',
  'Lieber Freitag, da habe ich mehr Zeit.',
  'Ich komme später. Danke, Herr Müller.',
  'Bonjour, je vous écris, merci de répondre.',
  'Caro demais, não vou comprar.',
  'Dziękuję, pozdrawiam Redę.',
  '明天没空。谢谢，明天见。',
  '今日は田中さん、山田さんと会います。',
  '부모님, 동생, 나 이렇게 갔어요.',
  '오늘은 김 선생님, 내일은 박 과장이 발표합니다.',
])('finds no greeting and no farewell in "%s"', (said) => {
  // Capitals are set here too, but only after an empty line, so a text without greeting or
  // farewell stays the same to the letter.
  expect(asLetter(said)).toBe(said)
})
