/*
 * Drives `Learning` together with the real `StoredSets` and `LearnedNotice`, over a fake store
 * that keeps words and settings in plain variables. Tests change those variables between calls to
 * play a sync, a change of person or a store that can't be read. `learn` and `learnedIds` take the
 * place of the service, and fake timers let the notice and the gap between questions run out at
 * once.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { StoreHub } from '../store/hub'
import { LearnedNotice } from './learned-notice'
import { Learning } from './learning'
import { addTo, StoredSets } from './stored-sets'

let words: Array<{ id: string; text: string }>
let settings: Record<string, string>
let personId: string
let isReadable: boolean
let notice: LearnedNotice
let learning: Learning
let sets: StoredSets
const learn = vi.fn()
const learnedIds = vi.fn()

beforeEach(() => {
  vi.useFakeTimers()
  words = []
  settings = {}
  personId = 'ada'
  isReadable = true
  learn.mockReset().mockResolvedValue([{ id: 'w1', term: 'John' }])
  learnedIds.mockReset().mockResolvedValue(['w7'])
  const store = {
    available: true,
    // A getter, so that `Learning` sees a change of person that happens while it waits for the
    // service.
    get personId() {
      return personId
    },
    listWords: () => [...words],
    removeWord(id: string) {
      // `Learning` relies on this error: it keeps the id of a word that can't be removed yet and
      // tries again later.
      if (!words.some((word) => word.id === id)) throw new Error('not found: word')
      words = words.filter((word) => word.id !== id)
    },
    async getSetting(key: string) {
      if (!isReadable) throw new Error('busy')
      return settings[key] ?? null
    },
    async setSetting(key: string, value: string) {
      settings[key] = value
    },
  } as unknown as StoreHub
  const nothing = () => {}
  notice = new LearnedNotice(nothing)
  sets = new StoredSets({ store, pokeSync: nothing })
  learning = new Learning({
    store,
    sets,
    notice,
    learn,
    learnedIds,
    isOnline: () => true,
    isWanted: () => true,
    libraryChanged: nothing,
    pokeSync: nothing,
    log: nothing,
  })
  // Vitest runs a function returned from `beforeEach` after the test.
  return () => vi.useRealTimers()
})

const correct = () =>
  learning.autoLearnFromPostPasteEdit({
    before: 'Dear ',
    pasted: 'Jon',
    after: ' Smith',
    current: 'Dear John Smith',
  })

test('a corrected word is told of for eight seconds; only the edited text leaves the computer', async () => {
  words = [{ id: 'w0', text: 'Ravvel' }]
  await correct()
  expect(learn).toHaveBeenCalledWith({ pasted: 'Jon', edited: 'John', existingWords: ['Ravvel'] })
  expect(notice.toast?.text).toBe('Added “John” to your dictionary')
  expect(settings.learned_words_v1).toBe('["john"]')
  expect(learning.hasLearned('w1')).toBe(true)
  vi.advanceTimersByTime(8000)
  expect(notice.toast).toBeNull()
})

test('a word that is taken back goes as soon as it arrives, however late', async () => {
  await correct()
  // `w1` isn't in the store yet, so its removal fails and the id stays noted. Once the word has
  // arrived, `removeUnwanted` finds it by that id; `Joan` has another and stays.
  await learning.forgetLearned()
  expect(notice.toast).toBeNull()
  expect(settings.dismissed_learned_words_v1).toBe('["john"]')
  words = [
    { id: 'w1', text: 'John' },
    { id: 'w2', text: 'Joan' },
  ]
  learning.removeUnwanted()
  expect(words).toEqual([{ id: 'w2', text: 'Joan' }])
})

test('what one person corrected is nothing to the next', async () => {
  // The person changes while the answer is under way. `Learning` noted `ada` before it asked,
  // finds `bob` afterwards and drops the words.
  learn.mockImplementation(async () => {
    personId = 'bob'
    return [{ id: 'w1', term: 'John' }]
  })
  await correct()
  expect(settings).toEqual({})
  expect(notice.toast).toBeNull()
})

test('a set that can’t be read isn’t written over, and changes at the same time all count', async () => {
  // The number and the empty string are no words and are gone after the next successful change.
  settings.learned_words_v1 = '["ana",7,""]'
  isReadable = false
  await sets.change('learned_words_v1', addTo('lost'))
  isReadable = true
  // Both changes begin before either has written. If they didn't wait for each other, both would
  // start from `ana` alone and one word would be lost.
  await Promise.all(['b', 'c'].map((word) => sets.change('learned_words_v1', addTo(word))))
  expect(settings.learned_words_v1).toBe('["ana","b","c"]')
  // With the three already there this makes 1003, but the set holds no more than 1000.
  await sets.change('learned_words_v1', addTo(...Array.from({ length: 1000 }, (_, n) => `${n}`)))
  expect(JSON.parse(settings.learned_words_v1!)).toHaveLength(1000)
})

test('the cleanup removes learned junk once, and nothing that was added by hand', async () => {
  // `GitHub` is found through its lower-case key. `pgvector` was learned too but isn't junk, and
  // `send` isn't in the learned set, so it counts as added by hand.
  settings.learned_words_v1 = '["github","pgvector"]'
  const junk = { id: '1', text: 'GitHub' }
  const kept = [
    { id: '2', text: 'pgvector' },
    { id: '3', text: 'send' },
  ]
  words = [junk, ...kept]
  await learning.cleanUp()
  expect(words).toEqual(kept)
  expect(settings.learned_words_v1).toBe('["pgvector"]')
  // The same junk again, but the first cleanup has stored its mark in the settings, so this one
  // ends before it looks at the words.
  words = [junk]
  settings.learned_words_v1 = '["github"]'
  await learning.cleanUp()
  expect(words).toEqual([junk])
})

test('the service is asked at most once a minute what it has learned', async () => {
  await learning.refreshAutoIds()
  await learning.refreshAutoIds()
  expect(learnedIds).toHaveBeenCalledOnce()
  expect(learning.hasLearned('w7')).toBe(true)
  // Exactly a minute is enough, as only a shorter gap is skipped. The service now answers `null`,
  // which must leave the ids known so far in place.
  vi.advanceTimersByTime(60_000)
  learnedIds.mockResolvedValue(null)
  await learning.refreshAutoIds()
  expect(learnedIds).toHaveBeenCalledTimes(2)
  expect(learning.hasLearned('w7')).toBe(true)
})
