/*
 * Checks that `decodedByLanguage` restores texts written in older encodings and gives null for
 * noise. The samples are encoded by the `iconv` program, which has to be installed where the tests
 * run.
 */
import { execFileSync } from 'node:child_process'
import { expect, it } from 'vitest'
import { decodedByLanguage } from './encoding'

// Only the text is compared, not the encoding chosen, so a koi8-r file may be read as koi8-u.
it.each([
  ['windows-1250', 'Każdej wiosny woda podnosi się tak wysoko, że zakrywa pierwsze przęsło.'],
  ['iso-8859-2', 'Każdej wiosny woda podnosi się tak wysoko, że zakrywa pierwsze przęsło.'],
  ['windows-1251', 'Старый мост стоит на краю деревни. Никто не знает, кто его построил.'],
  ['koi8-r', 'Старый мост стоит на краю деревни. Никто не знает, кто его построил.'],
  ['shift_jis', '村のはずれに古い橋があります。誰が建てたのかは誰も知りません。'],
  ['gb18030', '村子尽头有一座古老的桥。没有人知道是谁建造的。'],
  ['big5', '村子盡頭有一座古老的橋。沒有人知道是誰建造的。'],
  ['euc-kr', '마을 끝에 오래된 다리가 있습니다. 누가 지었는지 아무도 모릅니다.'],
  ['windows-1252', 'Die “alte” Brücke – niemand weiß, wer sie gebaut hat – steht am Ende des Dorfes.'],
  ['windows-1252', 'Käse, Öl, Brötchen'],
])('tells %s by its language', (encoding, written) => {
  const file = execFileSync('iconv', ['-f', 'utf-8', '-t', encoding], { input: written })
  expect(decodedByLanguage(file)).toBe(written)
})

it('finds no text in what is gibberish in every encoding', () => {
  // A fixed start makes the same noise in each run, with bytes from 32 to 255.
  let state = 1
  const noise = Buffer.alloc(3000).map(() => {
    state = (state * 75 + 74) % 65_537
    return 32 + (state % 224)
  })
  expect(decodedByLanguage(Buffer.from(noise))).toBeNull()
})
