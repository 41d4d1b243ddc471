/*
 * Checks the path from a language to spoken sound: choosing a voice from a system listing, reading
 * the sound file, and estimating when each word is heard. The last two tests cover failure, where
 * a missing voice must stay distinct from other errors and must not be remembered. The final one
 * runs `DeviceChunks` and `Sounds` together with a replaceable renderer, so it needs no installed
 * voice.
 */
import { expect, it, vi } from 'vitest'
import type { HttpListenApi } from './api'
import { DeviceChunks } from './device-chunks'
import { estimateWords, parseSayVoices, pickSayVoice, readWav, renderDevice } from './device-voice'
import { Sounds } from './sounds'

/**
 * Holds names with spaces, brackets and accents, and one line that is no voice.
 */
const LISTING = `Anna (Enhanced)     de_DE    # Hallo! Ich heiße Anna.
Eddy (German)       de_DE    # Hallo! Ich heiße Eddy.
Amélie              fr_CA    # Bonjour ! Je m’appelle Amélie.
Bad News            en_US    # Hello! My name is Bad News.
Milena              ru_RU    # Здравствуйте! Меня зовут Милена.
no voice here
`

it.each([
  ['de', 'Anna (Enhanced)'],
  ['fr', 'Amélie'],
  ['ru', 'Milena'],
  ['en-GB', 'Bad News'],
  ['cs', null],
])('a Mac reads %s with %s', (language, voice) => {
  // The region needn't match: `en-GB` gets the `en_US` voice, while a language that isn't listed
  // gets null.
  expect(pickSayVoice(parseSayVoices(LISTING), language)).toBe(voice)
})

/** A sound file; its format and its samples in the given order. */
function wavOf(
  order: 'fmt first' | 'data first',
  rate: number,
  samples: number[],
  claimed = samples.length * 2,
) {
  const chunk = (id: string, size: number, body: Buffer) => {
    const head = Buffer.from(`${id}....`)
    // Overwrites the four dots with the size, lowest byte first.
    head.writeUInt32LE(size, 4)
    return Buffer.concat([head, body])
  }
  const format = Buffer.alloc(16)
  // Only the rate is filled in; the other fields of the format stay zero.
  format.writeUInt32LE(rate, 4)
  const parts = [
    chunk('fmt ', 16, format),
    chunk('data', claimed, Buffer.from(new Int16Array(samples).buffer)),
  ]
  if (order === 'data first') parts.reverse()
  // An odd chunk has a byte of padding.
  return Buffer.concat([Buffer.from('RIFF....WAVE'), chunk('LIST', 3, Buffer.alloc(4)), ...parts])
}

it('reads sound files as synthesisers write them', () => {
  // The first file claims 9999 bytes of sound but holds 4, and its two samples must still be read.
  // In the second the sound precedes the format, so the expected rate is 24,000 and not the 8000
  // written there.
  const [one, two] = [
    readWav(wavOf('fmt first', 22_050, [5, -6], 9999)),
    readWav(wavOf('data first', 8000, [5, -6], 4)),
  ]
  expect([one?.rate, [...one!.samples], two?.rate, [...two!.samples]]).toEqual([
    22_050,
    [5, -6],
    24_000,
    [5, -6],
  ])
  expect(readWav(Buffer.from('RIFF but too short'))).toBeNull()
})

it('spreads the words over what is heard, not over the silence around it', () => {
  // At 1000 samples a second each sample lasts 1 ms, so sound is heard from 200 to 800 ms.
  const samples = new Int16Array(1000).fill(1000, 200, 800)
  const words = estimateWords('One two. 三', 'en', { samples, rate: 1000 })
  expect(words.map(({ w, s, cs }) => [w, s, cs])).toEqual([
    ['One', 200, 0],
    ['two', 343, 4],
    ['三', 657, 9],
  ])
  // The last word ends with the sound at 800 ms, not with the file at 1000 ms.
  expect(words.at(-1)!.e).toBe(800)
})

it('has no voice for a language that doesn’t exist, and doesn’t say so of a disk that is full', async () => {
  const id = 'a'.repeat(32)
  expect(await renderDevice('Text', 'qqx', id)).toBeNull()
  // With a temporary directory that doesn't exist the rendering has to fail with its path, where a
  // null would wrongly say that a voice is missing.
  vi.stubEnv('TMPDIR', '/nowhere')
  await expect(renderDevice('Text', 'cs', id)).rejects.toThrow('/nowhere')
})

it('has the sound and its words as soon as a voice was installed', async () => {
  let render: typeof renderDevice = async () => null
  // The wrapper looks up `render` at each call, so the replacement below takes effect; passing the
  // variable itself would fix the first function.
  const device = new DeviceChunks((...chunk) => render(...chunk))
  const id = 'a'.repeat(32)
  device.note('Text', [{ id, index: 0, start: 0, end: 4, words: 1, seconds: 1, language: 'cs' }])
  // Nothing is downloaded, which leaves the device as the source of the sound.
  const downloads = { audio: async () => null, timings: async () => null }
  const sounds = new Sounds({ device, downloads, api: {} as HttpListenApi, log() {} })
  // The same missing voice shows in two ways: `timings` answers with an error status, while
  // `fetch` rejects.
  expect(await sounds.timings(id, 'claire')).toEqual({ status: 'error' })
  await expect(sounds.fetch(id, 'claire')).rejects.toThrow('no voice for Czech')

  const words = [{ w: 'Text', s: 0, e: 900, cs: 0, ce: 4 }]
  const timings = { chunkId: id, voice: 'device-cs', durationMs: 1000, source: 'estimated' as const, words }
  render = async () => ({ wav: Buffer.from('RIFF'), timings })
  // The id is the one that failed before. It succeeds now because `DeviceChunks` drops a failed
  // render instead of keeping its promise.
  expect(await sounds.timings(id, 'claire')).toEqual({ status: 'ok', timings })
  expect(await (await sounds.fetch(id, 'claire')).text()).toBe('RIFF')
})
