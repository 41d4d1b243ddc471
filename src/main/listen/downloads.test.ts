/*
 * Exercises downloads through their retries, stops, removals, growing books and damaged manifests,
 * with neither network nor real waiting. `open` builds a `ListenDownloads` over a temporary
 * folder, with callbacks that a test can replace one by one. Tests hold a plan or a fetch at a
 * chosen moment, act on the download meanwhile, and then compare its answer, its state and what
 * lies in the folder.
 */
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ListenBook } from '@ravvel/contract/listen-books'
import { ListenDownloadStop } from '@ravvel/contract/listen-downloads'
import { expect, it, vi } from 'vitest'
import { ListenDownloads, type ListenDownloadsDeps } from './downloads'
import type { OfflineItem } from './opening'
import { chunksOf } from './testing/listen-service'

const ID = '3f1c0a52-7f0e-4a0b-9d51-0c2f6a7f8e11'
const chunks = chunksOf('One. Two. Three. Four. Five. Six.')

/**
 * Overrides come last in the object, so `fetched` stays empty when a test brings its own
 * `fetchChunk`, and the returned `root` is the new temporary folder even when `deps.root` points
 * elsewhere.
 */
function open(deps: Partial<ListenDownloadsDeps> = {}) {
  const waits: number[] = []
  const fetched: string[] = []
  const root = mkdtempSync(join(tmpdir(), 'ravvel-downloads-'))
  const downloads = new ListenDownloads({
    root,
    owner: () => 'anna',
    async fetchChunk(id) {
      fetched.push(id)
      return { audio: Buffer.from('sound'), timings: null }
    },
    plan: async () => ({ voice: 'claire', chunks }),
    isThere: () => true,
    found() {},
    changed() {},
    log() {},
    sleep: async (ms) => void waits.push(ms),
    ...deps,
  })
  return { downloads, waits, fetched, root }
}

it('tries a chunk three times, an empty sound being a failure too', async () => {
  const sound = { audio: Buffer.from('sound'), timings: null }
  // The first try rejects, the second brings zero bytes, which `saveChunk` refuses, and the third
  // gives the usual sound. Two failures mean two waits, and the plan of a single chunk keeps the
  // waits of others out of the list.
  const fetchChunk = vi
    .fn<ListenDownloadsDeps['fetchChunk']>(async () => sound)
    .mockRejectedValueOnce(new Error('no network'))
    .mockResolvedValueOnce({ audio: Buffer.alloc(0), timings: null })
  const plan = async () => ({ voice: 'claire', chunks: chunks.slice(0, 1) })
  const { downloads, waits } = open({ fetchChunk, plan })
  expect([await downloads.download(ID), waits]).toEqual(['done', [500, 1000]])

  const failing = open({ fetchChunk: () => Promise.reject(new Error('no network')), plan })
  expect(await failing.downloads.download(ID)).toBe('failed')
  expect(failing.downloads.stateOf(ID)).toEqual({ state: 'paused', percent: 0, reason: 'failed' })
})

it('keeps what it has when the person stops it, and goes on from there', async () => {
  const fetched: string[] = []
  const { downloads } = open({
    async fetchChunk(id) {
      fetched.push(id)
      if (fetched.length === 3) downloads.stop(ID)
      return { audio: Buffer.from('sound'), timings: null }
    },
  })
  expect(await downloads.download(ID)).toBe('cancelled')
  // Counted from the fetches begun, since a sound on its way at the stop is still kept: three of
  // six chunks would give 50. The stored status is `cancelled`, which `stateOf` shows as `failed`.
  const percent = Math.floor((fetched.length / chunks.length) * 100)
  expect(downloads.stateOf(ID)).toEqual({ state: 'paused', percent, reason: 'failed' })
  expect(await downloads.download(ID)).toBe('done')
  expect(fetched.toSorted()).toEqual(chunks.map(({ id }) => id).sort())
})

it('keeps nothing of what was removed or stopped before its text was cut, and ends what was to follow', async () => {
  const answers: Array<() => void> = []
  const plan = () =>
    new Promise<OfflineItem>((resolve) => answers.push(() => resolve({ voice: 'claire', chunks })))
  let owner = 'anna'
  const { downloads, root, fetched } = open({ plan, owner: () => owner })
  const others = [ID.replace('3', '4'), ID.replace('3', '5')]
  const all = downloads.downloadEach([ID, ...others])
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  // No manifest exists yet, so `removeAll` finds this item among the running downloads. It also
  // replaces the queue object, which ends `downloadEach` before the two other ids; a plan for
  // either would make `answers` longer than expected below.
  await downloads.removeAll()
  answers[0]!()
  await all
  const one = downloads.download(ID)
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  downloads.stop(ID)
  // The run ends although its plan hasn't answered, because `planned` races the plan against the
  // abort signal.
  expect(await one).toBe('cancelled')
  answers[1]!()
  expect([answers.length, fetched, readdirSync(root)]).toEqual([2, [], []])

  // Whose it is stands from the beginning.
  const annas = downloads.download(ID)
  await vi.waitFor(() => expect(answers).toHaveLength(3))
  owner = 'ben'
  answers[2]!()
  await annas
  expect(downloads.ids()).toEqual([])
  owner = 'anna'
  expect(downloads.ids()).toEqual([ID])
})

it('follows a book that the service is still reading to its end', async () => {
  const sections = ['One. Two.', 'Three. Four.'].map((text, index) => ({
    ...{ index, start: index * 9, text },
    chunks: chunksOf(text),
  }))
  const planned: number[] = []
  const { downloads, waits, fetched } = open({
    async plan(_id, known): Promise<OfflineItem> {
      planned.push(known?.book?.sections.length ?? 0)
      const isWhole = planned.length === 3
      const manifest = { id: ID, ...(!isWhole && { processing: true }) } as ListenBook
      return { voice: 'claire', chunks: [], book: { manifest, sections: sections.slice(0, isWhole ? 2 : 1) } }
    },
  })
  expect(await downloads.download(ID)).toBe('done')
  // Round one knows no section and fetches two chunks, round two finds nothing new, and round
  // three brings the second section with two more. Three rounds have two waits between them.
  expect([planned, waits.length, fetched.length]).toEqual([[0, 1, 1], 2, 4])
  expect((await downloads.complete(ID))?.book?.sections).toEqual(sections)
})

it('plans anew what the service has forgotten, and leaves foreign folders alone', async () => {
  const plan = vi.fn(async () => ({ voice: 'claire', chunks }))
  const gone = new ListenDownloadStop('gone')
  const fetchChunk = vi.fn<ListenDownloadsDeps['fetchChunk']>(() => Promise.reject(gone))
  const { downloads, root } = open({ plan, fetchChunk })
  expect(await downloads.download(ID)).toBe('gone')
  fetchChunk.mockResolvedValue({ audio: Buffer.from('sound'), timings: null })
  // A stored `gone` makes `planned` ask for a new plan, where the manifest would otherwise have
  // been used again; hence two calls.
  expect([await downloads.download(ID), plan.mock.calls.length]).toEqual(['done', 2])
  expect(await downloads.download('../outside')).toBe('gone')
  await downloads.remove('../outside')

  const manifest = join(root, ID, 'manifest.json')
  const kept = { v: 1, itemId: ID, voice: 'claire', chunks: [{ ...chunks[0], id: '../../outside' }] }
  const foreign = [kept, { ...kept, chunks, voice: '../outside' }, { ...kept, chunks: undefined }]
  const damaged = ['{"v":2}', 'no json', `{"v":1,"itemId":"another"}`]
  for (const content of [...damaged, ...foreign.map((it) => JSON.stringify(it))]) {
    writeFileSync(manifest, content)
    const again = open({ root }).downloads
    // `complete` waits for the loading and so has to come before `ids`, which doesn't wait. The
    // content serves as the message, to tell which manifest failed the check.
    expect([await again.complete(ID), again.ids()], content).toEqual([null, []])
  }
})
