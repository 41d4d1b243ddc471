/*
 * Lets the application read texts aloud and compares what is heard, marked and stored with the
 * words of the text. Sound comes from the service or, for Czech, from the computer's own voice.
 * The first test starts the application, restarts it without the service and then brings the
 * service back; the tests after it use that second run and its sign-in. They also depend on the
 * page that the one before left open, which is why several end by going back to the list.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ListenChunkTimings } from '@ravvel/contract/listen'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { until } from '../companions/helper/testing'
import type { OpenedListenItem } from '../src/shared/records/listen'
import { type RunningApp, startApp } from './control'
import { SpeakingService } from './service'

const TEXT = `The harbour was quiet in the morning. Two boats came in with the tide, and a third one waited
outside until the bridge was open. Nobody spoke, for everybody was listening to the water.`

/** The service has no voice for it, so that the computer's own reads it. */
const CZECH = `Přístav byl ráno tichý. Dvě lodě připluly s přílivem a třetí čekala venku, dokud se neotevřel most.
Nikdo nemluvil, protože všichni poslouchali vodu.`

let service: SpeakingService
let app: RunningApp
/**
 * Shared by both starts of the application, so the second one finds what the first one downloaded.
 */
const dataDir = mkdtempSync(join(tmpdir(), 'ravvel-listen-'))

beforeAll(async () => {
  service = await SpeakingService.start()
})
afterAll(async () => {
  await app?.quit()
  await service?.close()
  rmSync(dataDir, { recursive: true, force: true })
})

async function open(first: boolean): Promise<void> {
  // The second start gets no settings and has to manage with those in the data folder.
  const settings = first ? { serviceUrl: service.address } : undefined
  // Replaces the shared `app`, so the helpers below speak to whichever application was opened
  // last.
  app = await startApp({ fake: false, dataDir, settings })
  await app.openApp('listen')
}

const ask = <T>(call: string, ...args: unknown[]) =>
  app.eval<T>('app', `ravvel.${call}(...${JSON.stringify(args)})`)

const press = (id: string) => app.eval('app', `document.querySelector('[data-test="${id}"]').click()`)
/**
 * The selector is put between single quotes, so the ones passed in use double quotes.
 */
const shows = (selector: string) => app.waitFor('app', `document.querySelector('${selector}') !== null`)
/** The word that the open text marks, by its place among all words. */
const marked = () =>
  app.eval<number>('app', `Number(document.querySelector('[data-on][data-word]')?.dataset.word ?? -1)`)

/** Plays the last chunk of an item as the page does; answers how far it got, and the word heard there. */
const play = ({ chunks, voice }: OpenedListenItem) =>
  app.eval<{ length: number; at: number; word: string; error?: string }>(
    'app',
    `(async () => {
      const [id, voice] = ${JSON.stringify([chunks.at(-1)!.id, voice])}
      const audio = new Audio('ravvel-listen://chunk/' + id + '?voice=' + voice)
      const heard = new Promise((resolve, reject) => {
        audio.ontimeupdate = () => audio.currentTime > 0.5 && resolve()
        audio.onerror = () => reject(new Error(audio.error.message))
      })
      await audio.play()
      await heard
      audio.pause()
      const { timings } = await ravvel.listen.timings(id, voice)
      const at = audio.currentTime * 1000
      return { length: audio.duration, at, word: timings.words.findLast(({ s }) => s <= at).w }
    })()`,
  )

it('what was downloaded opens and plays with its words after a restart without a network', async () => {
  await open(true)
  await app.eval(
    'app',
    `ravvel.account.emailStart('anna@example.com')
      .then(({ devCode }) => ravvel.account.emailVerify('anna@example.com', devCode))`,
  )
  const { id } = await ask<{ id: string }>('listen.addLinkOrText', TEXT)
  const czech = await ask<{ id: string }>('listen.addLinkOrText', CZECH)
  const online = await ask<OpenedListenItem>('listen.open', id)
  expect(online.entry.bodyText).toBe(TEXT)
  const heard = await play(online)
  expect(TEXT).toContain(heard.word)

  // The tray follows the page's player.
  await ask('listen.playback', { id, title: online.entry.title, status: 'playing' })
  // What the tray asks of the page is kept in a global of the page, where the test can read it
  // afterwards.
  await app.eval('app', 'ravvel.listen.onControl((what) => { globalThis.told = what })')
  // The tray's menu may follow the player a moment later, so the click is tried until it succeeds.
  await until('the tray', () => app.command('trayMenu', { click: 'listen-pause' }))
  await app.waitFor('app', `globalThis.told === 'pause'`)
  await ask('listen.playback', null)

  await ask('listen.downloadAll')
  await until('the downloads', async () => {
    // `device` tells whose voice it is: false for the English sound of the service, true for the
    // Czech text that the computer reads itself.
    expect(await ask('listen.downloadState', id)).toEqual({ state: 'downloaded', device: false })
    expect(await ask('listen.downloadState', czech.id)).toEqual({ state: 'downloaded', device: true })
  })
  await press(`listen-row-${id}`)
  await shows('[data-test="listen-play"][aria-busy="false"]')
  await press('listen-play')
  // Words are counted from 0, so the fifth has the number 4.
  await until('the fifth word', async () => expect(await marked()).toBeGreaterThanOrEqual(4))
  await app.quit()
  // Killed before the next start, so whatever opens and plays from here on comes from the data
  // folder.
  await service.stop('SIGKILL')

  await open(false)
  const offline = await ask<OpenedListenItem>('listen.open', id)
  expect(offline.chunks).toEqual(online.chunks)
  // "quiet" begins at character 16, and the fifth word, "in", at 22. Listening got at least that
  // far, and the place has to survive the restart.
  expect(offline.entry.positionChars).toBeGreaterThan(TEXT.indexOf('quiet'))
  const again = await play(offline)
  // The same length as online means the stored sound is whole and no other voice stepped in.
  expect([again.length, TEXT.includes(again.word)]).toEqual([heard.length, true])
  const spoken = await play(await ask<OpenedListenItem>('listen.open', czech.id))
  expect(CZECH).toContain(spoken.word)
  // The tests that follow need the service again.
  await service.start()
}, 120_000)

it('the page marks the word that is heard, plays a pressed one, and comes back to the same word', async () => {
  // One text for the service's voices and one for the computer's own: marking has to work with
  // both.
  for (const [text, language] of [
    [TEXT, 'en'],
    [CZECH, 'cs'],
  ]) {
    // The language at the end makes the text differ from the one that the first test added.
    const { id } = await ask<{ id: string }>('listen.addLinkOrText', `${text} ${language}`)
    await app.openApp('listen')
    await shows(`[data-test="listen-row-${id}"]`)
    await press(`listen-row-${id}`)
    await shows('[data-test="listen-play"][aria-busy="false"]')
    await press('listen-play')
    await app.waitFor('app', `document.querySelector('[data-on][data-word]')?.dataset.word >= 4`)
    // The same button pauses. The word is read after that, so it can't move on before it is
    // compared.
    await press('listen-play')
    const word = await marked()
    await press('back')
    await shows(`[data-test="listen-row-${id}"]`)
    await press(`listen-row-${id}`)
    await shows('[data-test="listen-play"][aria-busy="false"]')
    expect(await marked()).toBe(word)

    await app.eval('app', `document.querySelector('[data-word="12"]').click()`)
    await until('the pressed word', async () => expect(await marked()).toBe(12))
    await press('listen-play')
    // Beyond 13, so that the mark has moved on more than once from the pressed word.
    await until('the next words', async () => expect(await marked()).toBeGreaterThan(13))
    await press('back')
  }
})

it('begins with exactly the word that is gone to, spoken or not, also when play is pressed at once', async () => {
  const text = Array.from(
    { length: 80 },
    (_, n) => `Boat ${n} came in with the morning tide, and the crew of it went home.`,
  )
  const { id } = await ask<{ id: string }>('listen.addLinkOrText', text.join(' '))
  const { chunks, voice, entry } = await ask<OpenedListenItem>('listen.open', id)
  /** Where the sound begins that is heard next, and when its word is. */
  const heardFrom = async (act: string, wanted: string) => {
    // Forgets the sound heard before, or the next line would be content with the old one.
    await app.eval('app', `globalThis.heard = null; ${act}`)
    await app.waitFor('app', 'globalThis.heard?.played.length > 0')
    // The start of the first stretch that was really played, in milliseconds. The current time
    // would already have moved on.
    const from = await app.eval<number>('app', 'heard.played.start(0) * 1000')
    // Finds the first place where the text occurs, so `wanted` has to be long enough to occur
    // nowhere earlier.
    const at = entry.bodyText.indexOf(wanted)
    // The last chunk that begins at or before the word is the one that contains it.
    const chunk = chunks.findLast(({ start }) => start <= at)!
    const { timings } = await ask<{ timings: ListenChunkTimings }>('listen.timings', chunk.id, voice)
    await press('listen-play')
    // The timings count characters from the start of their chunk, so that start is added before
    // comparing with the place in the whole text.
    return [Math.round(from), timings.words.find(({ cs }) => chunk.start + cs === at)!.s]
  }
  // The page's player needn't be in the document, so it is caught when it is told to play. This
  // has to be in place before the first `heardFrom`.
  await app.eval(
    'app',
    `(() => {
      const { play } = HTMLMediaElement.prototype
      HTMLMediaElement.prototype.play = function () {
        globalThis.heard = this
        return play.call(this)
      }
    })()`,
  )
  const open = async () => {
    await shows(`[data-test="listen-row-${id}"]`)
    await press(`listen-row-${id}`)
    await shows('[data-word]')
  }
  // Run in the same call as the click on a word, so the page has no time to prepare the sound in
  // between.
  const playNow = `document.querySelector('[data-test="listen-play"]').click()`
  await open()
  // The sentences are alike but for the number. Ending with "Boat 34" picks the "came" that
  // belongs to boat 33.
  const [pressed, word] = await heardFrom(
    `[...document.querySelectorAll('[data-word]')].find((it) => it.textContent === '33').nextElementSibling.click(); ${playNow}`,
    'came in with the morning tide, and the crew of it went home. Boat 34',
  )
  expect(pressed).toBe(word)
  await press('back')

  // Another computer left it here.
  await ask('listen.progress', id, entry.bodyText.indexOf('home. Boat 18'), false)
  await open()
  // Play is pressed without choosing a word, so the place must come from the saved progress: the
  // "home." that ends the sentence of boat 17.
  const [resumed, left] = await heardFrom(playNow, 'home. Boat 18')
  expect(resumed).toBe(left)

  // Other voices arrive: what was heard stays as it was, and the rest is marked as they say it.
  const voices = service.gainVoices()
  service.learn({ en: ['▁The▁children▁went▁down▁to▁the▁beach', '▁in▁the▁morning▁and▁looked▁for▁shells.'] })
  // Going on before this file exists could test the old voices once more.
  await until('the new voices', () => expect(existsSync(join(voices, 'proved.json'))).toBe(true))
  // 33 and 18 lie where something was heard before the voices changed, and 70 is a place not gone
  // to yet.
  for (const boat of [33, 70, 18]) {
    const go = `[...document.querySelectorAll('[data-word]')].find((it) => it.textContent === '${boat}').click()`
    const [from, said] = await heardFrom(`${go}; ${playNow}`, `${boat} came in`)
    expect(from, `boat ${boat}`).toBe(said)
  }
  await press('back')
})

it('sound that can’t be had says why, and plays from the same word once it can', async () => {
  const text = Array.from({ length: 30 }, (_, n) => `Boat ${n} came in with the morning tide and left again.`)
  const { id } = await ask<{ id: string }>('listen.addLinkOrText', text.join('\n\n'))
  await shows(`[data-test="listen-row-${id}"]`)
  await press(`listen-row-${id}`)
  await shows('[data-test="listen-play"][aria-busy="false"]')
  // Stopped after the item is ready, so it is the sound that fails and not the opening.
  await service.stop('SIGKILL')
  // The eighth word from the end is the "in" of the last sentence. It is far from the beginning,
  // whose sound may be there already, and leaves seven words for the mark to move on to.
  const word = await app.eval<number>(
    'app',
    `(() => {
      const word = [...document.querySelectorAll('[data-word]')].at(-8)
      word.click()
      return Number(word.dataset.word)
    })()`,
  )
  await shows('[data-test="listen-play-error"]')
  await service.start()
  await press('listen-play-retry')
  // Counted from the word chosen while the service was gone: the retry has to go on there and not
  // at the beginning.
  await until('the next words', async () => expect(await marked()).toBeGreaterThan(word + 1))
  expect(await app.eval('app', `document.querySelector('[data-test="listen-play-error"]')`)).toBe(null)
})

it('a PDF that is opened with the application and can’t be read says so', async () => {
  const path = join(dataDir, 'broken.pdf')
  // Begins like a PDF but has no content, so it is the reading that fails and not the recognition
  // of the type.
  writeFileSync(path, '%PDF-1.7 and nothing else')
  await app.inMain(`electron.app.emit('open-file', { preventDefault() {} }, ${JSON.stringify(path)})`)
  const shown = `document.querySelector('[data-test="listen-list-error"]')?.textContent`
  // `waitFor` answers with the value it waited for, here the text of the message.
  expect(await app.waitFor('app', shown)).toMatch(/PDF/)
})
