import { expect, it } from 'vitest'
import { asLetter } from './letter'

it.each([
  [
    'Hi Tom, I will be late. Best regards, Tom Miller.',
    'Hi Tom,\n\nI will be late.\n\nBest regards,\nTom Miller',
  ],
  ['Let me know if Friday is okay. Thanks.', 'Let me know if Friday is okay.\n\nThanks,'],
  [
    'Hallo zusammen, morgen ist frei. Viele Grüße, Anna Weber.',
    'Hallo zusammen,\n\nMorgen ist frei.\n\nViele Grüße,\nAnna Weber',
  ],
  ['Hola a todos, no puedo ir. Saludos, Luis.', 'Hola a todos,\n\nNo puedo ir.\n\nSaludos,\nLuis'],
  [
    'Gentile signora Rossi, non posso. Grazie, Elena.',
    'Gentile signora Rossi,\n\nNon posso.\n\nGrazie,\nElena',
  ],
  ['Chers collègues, la réunion est annulée.', 'Chers collègues,\n\nLa réunion est annulée.'],
  ['Cari colleghi, la riunione è annullata.', 'Cari colleghi,\n\nLa riunione è annullata.'],
  ['田中さん、お疲れ様です。', '田中さん、\n\nお疲れ様です。'],
])('lays out "%s" as a letter', (said, letter) => {
  expect(asLetter(said)).toBe(letter)
})

it.each([
  'Hi, I am late, sorry.',
  'I have sent it. Thanks again.',
  'I’m fine, thanks.',
  'Dear Mr. Jones is late today.',
  'Lieber am Montag, da habe ich mehr Zeit.',
  'Lieber Freitag, da habe ich mehr Zeit.',
  'Ich komme später. Danke, Herr Müller.',
  'Bonjour, je vous écris, merci de répondre.',
  'Caro demais, não vou comprar.',
  'Dziękuję, pozdrawiam Redę.',
  '明天没空。谢谢，明天见。',
  '今日は田中さん、山田さんと会います。',
])('finds no greeting and no farewell in "%s"', (said) => {
  expect(asLetter(said)).toBe(said)
})
