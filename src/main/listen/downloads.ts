import { mkdir, readdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { ListenChunk, ListenChunkTimings } from '@ravvel/contract/listen'
import {
  type ListenDownloadStatus,
  ListenDownloadStop,
  runListenDownload,
} from '@ravvel/contract/listen-downloads'
import { isSound, readsOnDevice } from '../../shared/listen/ids'
import type { ListenDownloadState } from '../../shared/records/listen'
import { remove, replaceLongFile } from '../files'
import { messageOf } from '../message-of'
import type { DownloadedChunk } from './api'
import type { OfflineItem } from './opening'

/** What is on the disk of a download, as `manifest.json`; the chunks' files lie beside it. */
interface Manifest extends OfflineItem {
  v: 1
  itemId: string
  /** Whose it is; one without an owner comes from a version that kept none. */
  owner?: string
  /** The chunks that the computer reads by itself. */
  device: string[]
  status: ListenDownloadStatus | 'downloading'
  done: number
  /** The chunks to download. */
  total: number
  /** Of all files but the manifest. */
  bytes: number
  updatedAt: number
}

/** A download without its texts, which can be as long as books. */
interface Download extends Pick<Manifest, 'owner' | 'voice' | 'status' | 'done' | 'total' | 'bytes'> {
  chunkIds: Set<string>
}

/** A download that is under way, for the person who was there when it began. */
interface Run {
  itemId: string
  owner: string | null
  stop: AbortController
}

export interface ListenDownloadsDeps {
  root: string
  /** Whose downloads count now; null while nobody is signed in. */
  owner(): string | null
  fetchChunk(chunkId: string, voice: string): Promise<DownloadedChunk>
  /** All chunks of an item. `known` is what an earlier plan held: its voice stays, and its sections never change. */
  plan(itemId: string, known: OfflineItem | null, signal: AbortSignal): Promise<OfflineItem>
  /** Another computer may have deleted the item. */
  isThere(itemId: string): boolean
  /** Hears of each book whose facts are on the disk. */
  found(item: OfflineItem): void
  changed(): void
  log(line: string): void
  now?(): number
  sleep?(ms: number): Promise<void>
}

const ITEM_ID = /^[0-9a-f-]{8,64}$/i
const PUSH_GAP_MS = 400
/** The service still reads a large file: its next sections are downloaded as they come. */
const GROWS_MS = 5000
const GROWS_AT_MOST = 120
/** These may end differently the next time. */
const RESUMED: readonly string[] = ['failed', 'limit', 'signed_out']

/** The items that the person keeps for listening offline. */
export class ListenDownloads {
  private readonly downloads = new Map<string, Download>()
  private readonly running = new Map<string, Run>()
  /** Changes when everything is removed, which ends whatever was to be downloaded after another. */
  private queue = {}
  private lastWrite: Promise<unknown> = Promise.resolve()
  private readonly loaded: Promise<void>
  private isResuming = false
  private lastChange = 0

  constructor(private readonly deps: ListenDownloadsDeps) {
    this.loaded = this.load()
  }

  /** Starts a download or goes on with it; answers how it ended. */
  async download(itemId: string): Promise<ListenDownloadStatus> {
    if (!ITEM_ID.test(itemId)) return 'gone'
    await this.loaded
    if (this.running.has(itemId)) return 'cancelled'
    const run: Run = { itemId, owner: this.deps.owner(), stop: new AbortController() }
    this.running.set(itemId, run)
    this.tell()
    let status: ListenDownloadStatus
    try {
      status = await this.followPlan(run)
    } catch (error) {
      status = error instanceof ListenDownloadStop ? error.reason : (stopOf(run) ?? 'failed')
      this.deps.log(`listen download ${itemId.slice(0, 8)} failed: ${messageOf(error)}`)
      await this.end(run, status).catch(() => {})
    }
    if (this.running.get(itemId) === run) this.running.delete(itemId)
    this.tell()
    return status
  }

  /** What is here already stays. */
  stop(itemId: string): void {
    this.running.get(itemId)?.stop.abort('cancelled')
  }

  async remove(itemId: string): Promise<void> {
    await this.loaded
    if (!ITEM_ID.test(itemId)) return
    this.stop(itemId)
    // From now on, the run that still ends writes nothing.
    this.running.delete(itemId)
    await this.inTurn(async () => {
      this.downloads.delete(itemId)
      await remove(this.folderOf(itemId))
    })
    this.tell()
  }

  async removeAll(): Promise<void> {
    this.queue = {}
    const begun = [...this.running.values()].filter(({ owner }) => owner === this.deps.owner())
    for (const id of new Set([...begun.map(({ itemId }) => itemId), ...this.ids()])) await this.remove(id)
  }

  /** For somebody who doesn't come back. */
  async removeAllOf(person: string): Promise<void> {
    await this.loaded
    for (const [id, { owner }] of [...this.downloads]) if (owner === person) await this.remove(id)
  }

  /** Goes on with what stopped for a reason that may have passed. */
  async resumeAll(): Promise<void> {
    if (this.isResuming) return
    this.isResuming = true
    await this.loaded
    const stopped = this.own().filter(([, { status }]) => RESUMED.includes(status))
    await this.downloadEach(
      stopped.map(([id]) => id),
      (id) => this.downloads.has(id) && this.deps.isThere(id),
    )
    this.isResuming = false
  }

  /** One after the other, until the service gives no more. */
  async downloadEach(itemIds: readonly string[], isWanted = (_id: string) => true): Promise<void> {
    const { queue } = this
    const owner = this.deps.owner()
    for (const id of itemIds) {
      if (owner === null || this.deps.owner() !== owner || this.queue !== queue) return
      if (!isWanted(id)) continue
      const status = await this.download(id)
      if (status === 'limit' || status === 'signed_out') return
    }
  }

  /** The person leaves: their downloads go on when they are back. */
  signOut(): void {
    for (const { stop } of this.running.values()) stop.abort('signed_out')
  }

  stateOf(itemId: string): ListenDownloadState | null {
    const download = this.ownOne(itemId)
    const { status = '', done = 0, total = 0 } = download ?? {}
    const percent = total > 0 ? Math.floor((done / total) * 100) : 0
    if (this.running.has(itemId)) return { state: 'downloading', percent }
    if (!download) return null
    if (status === 'done') return { state: 'downloaded', device: total === 0 }
    return {
      state: 'paused',
      percent,
      reason: status === 'limit' || status === 'signed_out' ? status : 'failed',
    }
  }

  /** The whole item, once all of it is here. */
  async complete(itemId: string): Promise<OfflineItem | null> {
    await this.loaded
    return this.ownOne(itemId)?.status === 'done' ? this.read(itemId) : null
  }

  ids(): string[] {
    return this.own().map(([id]) => id)
  }

  usedBytes(): number {
    return this.own().reduce((sum, [, { bytes }]) => sum + bytes, 0)
  }

  async audio(chunkId: string, voice: string): Promise<Uint8Array | null> {
    return this.file(chunkId, voice, 'mp3')
  }

  async timings(chunkId: string, voice: string): Promise<ListenChunkTimings | null> {
    const json = await this.file(chunkId, voice, 'timings.json')
    return json && parse<ListenChunkTimings>(json)
  }

  /** Downloads what the plan holds, and what it grows by meanwhile. */
  private async followPlan(run: Run): Promise<ListenDownloadStatus> {
    for (let round = 1; ; round++) {
      const manifest = await this.planned(run)
      const result = await this.fetchMissing(manifest, run)
      const isGrowing = result === 'done' && manifest.book?.manifest.processing === true
      if (!isGrowing || round === GROWS_AT_MOST) {
        const status = isGrowing ? 'failed' : result
        await this.end(run, status)
        return status
      }
      await (this.deps.sleep ?? pause)(GROWS_MS)
      run.stop.signal.throwIfAborted()
    }
  }

  /** An earlier plan holds, unless the service was still reading the book then, or has forgotten a chunk since. */
  private async planned(run: Run): Promise<Manifest> {
    const { itemId, owner } = run
    const { signal } = run.stop
    const known = await this.read(itemId)
    if (known && known.status !== 'gone' && !known.book?.manifest.processing)
      return this.save({ ...known, status: 'downloading' }, run)
    const plan = await Promise.race([
      this.deps.plan(itemId, known && heldOf(known), signal),
      new Promise<never>((_, stop) => signal.addEventListener('abort', () => stop(signal.reason))),
    ])
    const chunks = chunksOf(plan)
    const device = chunks.filter(({ language }) => readsOnDevice(language)).map(({ id }) => id)
    const manifest: Manifest = {
      ...plan,
      v: 1,
      itemId,
      owner: owner ?? undefined,
      device,
      status: 'downloading',
      done: known?.done ?? 0,
      total: chunks.length - device.length,
      bytes: known?.bytes ?? 0,
      updatedAt: 0,
    }
    return this.save(manifest, run)
  }

  private async fetchMissing(manifest: Manifest, run: Run): Promise<ListenDownloadStatus> {
    const { itemId, voice } = manifest
    const folder = this.folderOf(itemId)
    const device = new Set(manifest.device)
    const here = new Set(await readdir(folder))
    const { status } = await runListenDownload<DownloadedChunk>({
      chunks: chunksOf(manifest).filter(({ id }) => !device.has(id)),
      has: (id) => here.has(`${id}.${voice}.mp3`),
      fetch: (id) => this.deps.fetchChunk(id, voice),
      save: (id, chunk) => this.saveChunk(run, `${id}.${voice}`, chunk),
      onProgress: ({ done }) => {
        const download = this.downloads.get(itemId)
        if (download) download.done = done
        if (this.now() - this.lastChange >= PUSH_GAP_MS) this.tell()
      },
      signal: run.stop.signal,
      sleep: this.deps.sleep,
    })
    return status === 'cancelled' ? (stopOf(run) ?? status) : status
  }

  /** The timings come first: a chunk counts as here as soon as its sound is. */
  private async saveChunk(run: Run, name: string, { audio, timings }: DownloadedChunk): Promise<number> {
    this.expectWanted(run)
    if (audio.length === 0) throw new Error('the service sent no sound')
    const path = join(this.folderOf(run.itemId), name)
    const json = timings ? JSON.stringify(timings) : ''
    if (json) await replaceLongFile(`${path}.timings.json`, [json])
    await replaceLongFile(`${path}.mp3`, [audio])
    return audio.length + json.length
  }

  /** Notes how a run ended, unless the download was removed meanwhile. */
  private async end(run: Run, status: ListenDownloadStatus): Promise<void> {
    const { itemId } = run
    const manifest = await this.read(itemId)
    const download = this.downloads.get(itemId)
    if (!manifest || !download || this.running.get(itemId) !== run) return
    const { done, total } = download
    await this.save({ ...manifest, status, done, bytes: await this.bytesOf(itemId) }, run)
    this.deps.log(`listen download ${itemId.slice(0, 8)}: ${status} ${done}/${total}`)
  }

  private save(changed: Manifest, run: Run): Promise<Manifest> {
    return this.inTurn(async () => {
      this.expectWanted(run)
      const manifest = { ...changed, updatedAt: this.now() }
      const folder = this.folderOf(manifest.itemId)
      await mkdir(folder, { recursive: true })
      await replaceLongFile(join(folder, 'manifest.json'), [JSON.stringify(manifest)])
      this.downloads.set(manifest.itemId, downloadOf(manifest))
      return manifest
    })
  }

  /** What was removed must not come back. */
  private expectWanted(run: Run): void {
    if (this.running.get(run.itemId) !== run) throw new Error('the download was removed')
  }

  /** No manifest is written while its folder is being deleted. */
  private inTurn<T>(write: () => Promise<T>): Promise<T> {
    const turn = this.lastWrite.then(write)
    this.lastWrite = turn.catch(() => {})
    return turn
  }

  private async read(itemId: string): Promise<Manifest | null> {
    const json = await readFile(join(this.folderOf(itemId), 'manifest.json')).catch(() => null)
    const manifest = json && parse<Manifest>(json)
    return manifest?.v === 1 && manifest.itemId === itemId && namesSounds(manifest) ? manifest : null
  }

  /** One after the other, for the manifest of a book holds its text. */
  private async load(): Promise<void> {
    const names = await readdir(this.deps.root).catch(() => [])
    for (const name of names.filter((it) => ITEM_ID.test(it))) {
      const manifest = await this.read(name)
      if (!manifest) continue
      const wasCut = manifest.status === 'downloading' || manifest.status === 'cancelled'
      this.downloads.set(name, downloadOf({ ...manifest, status: wasCut ? 'failed' : manifest.status }))
      this.deps.found(manifest)
    }
    if (this.downloads.size > 0) this.tell()
  }

  private async file(chunkId: string, voice: string, type: string): Promise<Buffer | null> {
    await this.loaded
    const [id] = this.own().find(([, it]) => it.voice === voice && it.chunkIds.has(chunkId)) ?? []
    return id ? readFile(join(this.folderOf(id), `${chunkId}.${voice}.${type}`)).catch(() => null) : null
  }

  private async bytesOf(itemId: string): Promise<number> {
    const folder = this.folderOf(itemId)
    let bytes = 0
    for (const name of await readdir(folder)) {
      if (name !== 'manifest.json') bytes += (await stat(join(folder, name))).size
    }
    return bytes
  }

  private own(): Array<[string, Download]> {
    const owner = this.deps.owner()
    return [...this.downloads].filter(([, download]) => (download.owner ?? owner) === owner)
  }

  private ownOne(itemId: string): Download | undefined {
    const download = this.downloads.get(itemId)
    return (download?.owner ?? this.deps.owner()) === this.deps.owner() ? download : undefined
  }

  private folderOf = (itemId: string): string => join(this.deps.root, itemId)

  private tell(): void {
    this.lastChange = this.now()
    this.deps.changed()
  }

  private now(): number {
    return this.deps.now?.() ?? Date.now()
  }
}

/** What a new plan can go on with: of a text that the service has forgotten, only the voice. */
const heldOf = (known: Manifest): OfflineItem =>
  known.status === 'gone' ? { voice: known.voice, chunks: [] } : known

const chunksOf = ({ chunks, book }: OfflineItem): ListenChunk[] =>
  book ? book.sections.flatMap((section) => section.chunks) : chunks

/** What a manifest names becomes the names of files, and anybody may have written it. */
const namesSounds = (manifest: Manifest): boolean =>
  chunksOf(manifest)?.every(({ id }) => isSound(id, manifest.voice))

function downloadOf(manifest: Manifest): Download {
  const { owner, voice, status, done, total, bytes } = manifest
  return {
    owner,
    voice,
    status,
    done,
    total,
    bytes,
    chunkIds: new Set(chunksOf(manifest).map(({ id }) => id)),
  }
}

/** Why a run was told to stop; undefined when it wasn't. */
const stopOf = ({ stop: { signal } }: Run): 'cancelled' | 'signed_out' | undefined =>
  signal.aborted ? signal.reason : undefined

function parse<T>(json: Buffer): T | null {
  try {
    return JSON.parse(json.toString())
  } catch {
    return null
  }
}
