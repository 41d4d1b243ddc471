import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { join, sep } from 'node:path'
import { setImmediate as otherWork } from 'node:timers/promises'
import type {
  CompetitorChoice,
  CompetitorReport,
  CoreHandle,
  CoreHomeSummary,
  CoreModule,
  CoreTimeSaved,
  DictationRange,
  DictationSums,
} from '@ravvel/contract/core-module'
import type {
  HistoryItem,
  HistoryPage,
  HistoryPageRequest,
  HistorySources,
} from '../../shared/records/history'
import type {
  SnippetRow,
  StyleFormatting,
  StyleKind,
  StyleOptions,
  StyleRow,
  StyleTone,
  Visibility,
  WordRow,
} from '../../shared/records/library'
import { messageOf } from '../message-of'
import { moveHistory, moveRows } from './adoption'
import { type AccountSetting, CoreStore, type HistoryInput } from './core'
import { JsonlStore } from './jsonl'
import { migrateLegacyStore, readStoresMap, type StoresMap, writeStoresMap } from './legacy'
import { DEFAULT_STYLE_FORMATTING } from './style-texts'

export interface StoreHubOptions {
  dataDir: string
  /** Null when there is no core module: then only History works, in a plain file. */
  mod: CoreModule | null
  /** "jsonl" does without the core module. */
  prefer?: string
  /** The workspace picked in the switcher. */
  workspace(): string | null
  /** Who is signed in; the plain file notes it beside each dictation. */
  person?(): string | null
  /** Deletes a recording with all that belongs to it. Only paths within `recordingsDir` are passed. */
  deleteRecording?(path: string): Promise<void>
  recordingsDir?: string
  onWrite?(): void
  /** Dictations are shown again that only the plain file had. */
  onHistoryReturned?(): void
  /** A file stays closed until the application is updated, or the disk has room. Called once. */
  onClosedFile?(why: 'newer' | 'diskFull'): void
  log?(line: string): void
}

/** What a job that takes its time works with: an import, a download, a recording. */
export interface LongJob {
  /** Belongs to the person and the workspace of its beginning, and refuses every call once either has changed. */
  store: CoreStore
  /** Aborts at the same moment, for all else that the job does. */
  signal: AbortSignal
}

const DATABASE = /^(ravvel|(device|person)-[\w-]+)\.db$/
const HISTORY_AT_ONCE = 200
/** Deletions between two moments in which the rest of the application gets its turn. */
const DELETIONS_AT_ONCE = 25

/**
 * The one local data object. Nobody signed in: the device's own database file is current; otherwise the person's,
 * which stays on disk for their return.
 */
export class StoreHub {
  private readonly mod: CoreModule | null
  private readonly map: StoresMap
  private readonly handles = new Map<string, CoreHandle>()
  private current: CoreStore | JsonlStore
  private person: string | null = null
  /** What has begun for this person in this workspace. */
  private jobs = new AbortController()
  private jobsWorkspace: string | null
  private onWrite: () => void
  /** Ends when nothing is left to take out of the plain file. */
  private historyReturned = Promise.resolve()
  private hasToldOfClosedFile = false

  constructor(private readonly options: StoreHubOptions) {
    mkdirSync(options.dataDir, { recursive: true })
    this.mod = options.prefer === 'jsonl' ? null : options.mod
    this.onWrite = options.onWrite ?? (() => {})
    migrateLegacyStore(options.dataDir, (line) => this.log(line))
    this.jobsWorkspace = options.workspace()
    this.map = readStoresMap(this.path('stores.json')) ?? this.mapFromFiles()
    this.current = this.deviceStore()
    this.returnHistory()
  }

  /** Called right after every write, and after an adoption that moved rows. */
  setOnWrite(onWrite: () => void): void {
    this.onWrite = onWrite
  }

  get kind(): 'core' | 'jsonl' {
    return this.current.kind
  }

  get available(): boolean {
    return this.core !== null
  }

  /** The signed-in person whose file is current. */
  get personId(): string | null {
    return this.person
  }

  /** The ids that the device gave its rows before anybody signed in; a new account takes them over. */
  localIdentity(): { personId: string; workspaceId: string } | null {
    if (!this.mod || !this.core) return null
    const { personId, workspaceId } = this.open(this.map.device).localIdentity()
    return { personId, workspaceId }
  }

  /** Makes the person's file current. At their first sign-in on this device, the device's file becomes theirs. */
  signIn(personId: string): { handle: CoreHandle; returning: boolean } | null {
    if (!this.mod) return null
    const known = this.fileOf(personId)
    const returning = known !== undefined && existsSync(this.path(known))
    const file = returning ? known : this.map.device
    try {
      this.open(file)
    } catch (error) {
      if (!isDamage(error)) {
        // What they dictate until it opens is theirs: the device's database would give it to the next person.
        this.endJobs()
        this.current = this.plainStore()
        throw error
      }
      this.log(`the person’s database did not open (${messageOf(error)}); started a new one`)
      return { handle: this.newFileFor(personId), returning }
    }
    if (!returning) {
      this.saveMap({ device: newDeviceFile(), people: { ...this.map.people, [personId]: file } })
      this.log('the device database became the person’s; History made before sign-in is adopted')
    }
    return { handle: this.usePersonFile(personId, file), returning }
  }

  /** For a person whose file turned out to hold another person's rows. */
  freshFileFor(personId: string): CoreHandle {
    const handle = this.newFileFor(personId)
    this.log('the person’s database held another person’s rows; started a new one')
    return handle
  }

  /** Moves what this device recorded while nobody was signed in to the person; answers how many rows. */
  async adoptDeviceRows(): Promise<number> {
    await this.historyReturned
    const person = this.person
    if (!this.mod || !person || !this.core || !existsSync(this.path(this.map.device))) return 0
    const moved = await moveRows(this.open(this.map.device), this.core.handle, () => this.person === person)
    if (moved > 0) {
      this.log(`moved ${moved} rows recorded while signed out into the person’s database`)
      this.onWrite()
    }
    return moved
  }

  /** Null without the core module. */
  longJob(): LongJob | null {
    const { signal } = this.jobs
    return this.core && { store: this.core.until(signal), signal }
  }

  /**
   * Deletes all that this computer has stored of a person who is signed out, with the recordings of their dictations.
   * `before` their database goes, it can still tell what else is theirs. Fails while a file is in use.
   */
  async forgetPerson(personId: string, before: (theirs: CoreHandle) => Promise<void>): Promise<void> {
    const file = this.fileOf(personId)
    if (this.mod && file && file !== this.map.device) {
      if (existsSync(this.path(file))) {
        const theirs = this.open(file)
        for (const path of theirs.recordings?.() ?? []) await this.deleteRecording(path)
        await before(theirs)
        theirs.close?.()
        this.handles.delete(file)
      }
      const belongs = (name: string) => name === file || /^[-.]/.test(name.replace(file, ''))
      const names = readdirSync(this.options.dataDir).filter((name) => name.startsWith(file) && belongs(name))
      for (const name of names) rmSync(this.path(name), { force: true })
      const { [personId]: _, ...people } = this.map.people
      this.saveMap({ ...this.map, people })
    }
    await this.historyReturned
    const path = this.path('history.jsonl')
    const plain = this.current.kind === 'jsonl' ? this.current : existsSync(path) && new JsonlStore(path)
    for (const { audioPath } of plain ? plain.forget(personId) : [])
      if (audioPath) await this.deleteRecording(audioPath)
  }

  /** The person may have picked another workspace. */
  followWorkspace(): void {
    if (this.options.workspace() !== this.jobsWorkspace) this.endJobs()
  }

  signOut(): void {
    this.endJobs()
    this.person = null
    this.current = this.deviceStore()
  }

  close(): void {
    this.endJobs()
    for (const handle of this.handles.values()) {
      try {
        handle.close?.()
      } catch {}
    }
    this.handles.clear()
  }

  add(input: HistoryInput): Promise<HistoryItem> {
    return this.current.add(input)
  }

  list(limit?: number): Promise<HistoryItem[]> {
    return this.current.list(limit)
  }

  page(request: HistoryPageRequest): Promise<HistoryPage> {
    return this.current.page(request)
  }

  /**
   * All of History, newest first, or what was dictated `before` a time. Between two pages the rest of the application
   * gets its turn; when the person or the workspace changes meanwhile, it fails.
   */
  async *historyPages(
    store: CoreStore | JsonlStore = this.longJob()?.store ?? this.current,
    before?: number,
  ): AsyncGenerator<HistoryItem[]> {
    const { signal } = this.jobs
    for (let cursor: string | undefined | null; cursor !== null; ) {
      signal.throwIfAborted()
      const page: HistoryPage = await store.page({ limit: HISTORY_AT_ONCE, cursor, before })
      // A core module that doesn't know `before` answers newer ones, too.
      yield page.items.filter(({ createdAt }) => createdAt < (before ?? Infinity))
      cursor = page.nextCursor
      await otherWork()
    }
  }

  get(id: string): Promise<HistoryItem | null> {
    return this.current.get(id)
  }

  /** One that is gone already, perhaps by another device, is no failure. */
  async delete(id: string): Promise<void> {
    const item = await this.current.get(id)
    if (item) await this.deleteFrom(this.current, [item])
  }

  /** For dictations that were deleted on another device: their recordings never left this one. */
  async deleteLeftRecordings(): Promise<void> {
    for (const path of this.core?.handle.takeLeftRecordings?.() ?? []) await this.deleteRecording(path)
  }

  /** Deletes the dictations of the current workspace; answers how many there were. */
  deleteAllHistory(): Promise<number> {
    this.core?.deleteComing()
    return this.deleteHistory(this.longJob()?.store ?? this.current)
  }

  /** Deletes what was dictated `before` a time, in all of the person's workspaces; answers how many there were. */
  async deleteOldHistory(before: number): Promise<number> {
    const stores = this.longJob()?.store.inEachWorkspace() ?? [this.current]
    let deleted = 0
    for (const store of stores) deleted += await this.deleteHistory(store, before)
    return deleted
  }

  private async deleteHistory(store: CoreStore | JsonlStore, before?: number): Promise<number> {
    let deleted = 0
    for await (const page of this.historyPages(store, before)) {
      for (let from = 0; from < page.length; from += DELETIONS_AT_ONCE) {
        const items = page.slice(from, from + DELETIONS_AT_ONCE)
        await this.deleteFrom(store, items)
        deleted += items.length
        await otherWork()
      }
    }
    return deleted
  }

  words(): Promise<string[]> {
    return this.current.words()
  }

  /** The size of the dictionary; 0 without the core module, which keeps it. */
  wordCount(): number {
    return this.core?.wordCount() ?? 0
  }

  getSetting(key: string): Promise<string | null> {
    return this.current.getSetting(key)
  }

  setSetting(key: string, value: string): Promise<void> {
    return this.current.setSetting(key, value)
  }

  sources(): HistorySources | null {
    return this.core?.sources() ?? null
  }

  publishDeviceProfile(): void {
    this.core?.publishDeviceProfile()
  }

  inspectAccountSetting(key: string): AccountSetting | null {
    return this.core?.inspectAccountSetting(key) ?? null
  }

  setAccountSetting(key: string, value: string): void {
    this.library.setAccountSetting(key, value)
  }

  deleteSettingRow(id: string): void {
    this.core?.deleteSettingRow(id)
  }

  timeSaved(nowMs: number): CoreTimeSaved | null {
    return this.core?.timeSaved(nowMs) ?? null
  }

  homeSummary(nowMs: number): CoreHomeSummary | null {
    return this.core?.homeSummary(nowMs) ?? null
  }

  /** What the newest dictations add up to by application and style; null when the core module can't tell. */
  sumDictations(range: DictationRange): DictationSums[] | null {
    return this.core?.sumDictations(range) ?? null
  }

  /** The store that Listen and notes work through; its `handle` has the note calls. */
  listen(): CoreStore | null {
    return this.core?.hasListen ? this.core : null
  }

  get hasCompetitorImport(): boolean {
    return this.core?.hasCompetitorImport ?? false
  }

  importCompetitor(choice: CompetitorChoice): AsyncGenerator<CompetitorReport> {
    return (this.longJob()?.store ?? this.library).importCompetitor(choice)
  }

  me(): string {
    return this.core?.me() ?? ''
  }

  listWords(): WordRow[] {
    return this.core?.listWords() ?? []
  }

  addWord(text: string, visibility: Visibility): WordRow {
    return this.library.addWord(text, visibility)
  }

  editWord(id: string, text: string, visibility: Visibility): WordRow {
    return this.library.editWord(id, text, visibility)
  }

  removeWord(id: string): void {
    this.library.removeWord(id)
  }

  listSnippets(): SnippetRow[] {
    return this.core?.listSnippets() ?? []
  }

  snippetsForDictation(): SnippetRow[] {
    return this.core?.snippetsForDictation() ?? []
  }

  addSnippet(phrase: string, expansion: string, visibility: Visibility): SnippetRow {
    return this.library.addSnippet(phrase, expansion, visibility)
  }

  editSnippet(id: string, phrase: string, expansion: string, visibility: Visibility): SnippetRow {
    return this.library.editSnippet(id, phrase, expansion, visibility)
  }

  removeSnippet(id: string): void {
    this.library.removeSnippet(id)
  }

  listStyles(): StyleRow[] {
    return this.core?.listStyles() ?? []
  }

  setStyle(kind: StyleKind, tone: StyleTone, picked?: StyleOptions): StyleRow {
    return this.library.setStyle(kind, tone, picked)
  }

  getStyleFormatting(): StyleFormatting {
    return this.core?.getStyleFormatting() ?? { ...DEFAULT_STYLE_FORMATTING }
  }

  setStyleFormatting(formatting: StyleFormatting): StyleFormatting {
    return this.library.setStyleFormatting(formatting)
  }

  /** Deletes dictations, then their recordings. */
  private async deleteFrom(store: CoreStore | JsonlStore, items: HistoryItem[]): Promise<void> {
    await store.delete(...items.map(({ id }) => id))
    for (const { audioPath } of items) if (audioPath) await this.deleteRecording(audioPath)
  }

  private async deleteRecording(path: string): Promise<void> {
    const { recordingsDir, deleteRecording } = this.options
    if (recordingsDir && isWithin(recordingsDir, path)) await deleteRecording?.(path)
  }

  private get core(): CoreStore | null {
    return this.current.kind === 'core' ? this.current : null
  }

  private get library(): CoreStore {
    if (!this.core) throw new Error('the Library needs the core store, which is not present')
    return this.core
  }

  /** Without a map that can be read, each database still knows whose it is. */
  private mapFromFiles(): StoresMap {
    const map: StoresMap = { device: 'ravvel.db', people: {} }
    if (!this.mod) return map
    const files = readdirSync(this.options.dataDir).filter((name) => DATABASE.test(name))
    const oldestFirst = files.toSorted((a, b) => this.changedAt(a) - this.changedAt(b))
    for (const file of oldestFirst) {
      try {
        const { account } = this.open(file).localIdentity()
        if (account) map.people[account] = file
        else map.device = file
      } catch {
        // It says so when somebody needs it.
      }
    }
    const owned = Object.values(map.people)
    return owned.includes(map.device) ? { ...map, device: newDeviceFile() } : map
  }

  private changedAt(file: string): number {
    return statSync(this.path(file)).mtimeMs
  }

  private deviceStore(): CoreStore | JsonlStore {
    if (this.mod) {
      try {
        return this.coreStore(this.map.device, () => null)
      } catch (error) {
        this.log(`the core store did not open (${messageOf(error)}); using history.jsonl`)
        if (isDamage(error)) this.leaveDamagedDeviceFile()
      }
    }
    return this.plainStore()
  }

  private plainStore(): JsonlStore {
    return new JsonlStore(this.path('history.jsonl'), this.options.person)
  }

  /** From the next start on, there is a whole database again. */
  private leaveDamagedDeviceFile(): void {
    try {
      this.saveMap({ ...this.map, device: newDeviceFile() })
    } catch (error) {
      this.log(`a new device database has to wait: ${messageOf(error)}`)
    }
  }

  private endJobs(): void {
    this.jobs.abort(new Error('ended: another person or workspace has taken its place'))
    this.jobs = new AbortController()
    this.jobsWorkspace = this.options.workspace()
  }

  private usePersonFile(personId: string, file: string): CoreHandle {
    const store = this.coreStore(file, this.options.workspace)
    this.endJobs()
    this.current = store
    this.person = personId
    this.returnHistory()
    return store.handle
  }

  /** Dictations that only the plain file took, because no database was there, join the others. */
  private returnHistory(): void {
    const path = this.path('history.jsonl')
    if (!this.core || !existsSync(path)) return
    this.historyReturned = this.historyReturned
      .then(() => {
        const { person } = this
        const current = () => (this.person === person ? this.core?.handle : undefined)
        return moveHistory(new JsonlStore(path, () => person), current)
      })
      .then((moved) => {
        if (moved === 0) return
        this.log(`moved ${moved} dictations from history.jsonl into the database`)
        this.onWrite()
        this.options.onHistoryReturned?.()
      })
      .catch((error) => this.log(`moving history.jsonl into the database failed: ${messageOf(error)}`))
  }

  private coreStore(file: string, workspace: () => string | null): CoreStore {
    return new CoreStore({ handle: this.open(file), workspace, onWrite: () => this.onWrite() })
  }

  private newFileFor(personId: string): CoreHandle {
    const file = `person-${randomUUID()}.db`
    this.open(file)
    this.saveMap({ ...this.map, people: { ...this.map.people, [personId]: file } })
    return this.usePersonFile(personId, file)
  }

  private open(file: string): CoreHandle {
    let handle = this.handles.get(file)
    if (!handle) {
      handle = this.opened(this.path(file))
      this.handles.set(file, handle)
    }
    return handle
  }

  private opened(path: string): CoreHandle {
    try {
      return this.mod!.Store.open(path)
    } catch (error) {
      const [why] = /^newer|^the disk is full/.exec(messageOf(error)) ?? []
      if (why && !this.hasToldOfClosedFile) {
        this.hasToldOfClosedFile = true
        this.options.onClosedFile?.(why === 'newer' ? 'newer' : 'diskFull')
      }
      throw error
    }
  }

  private fileOf(personId: string): string | undefined {
    return Object.hasOwn(this.map.people, personId) ? this.map.people[personId] : undefined
  }

  private saveMap(map: StoresMap): void {
    writeStoresMap(this.path('stores.json'), map)
    Object.assign(this.map, map)
  }

  private path(name: string): string {
    return join(this.options.dataDir, name)
  }

  private log(line: string): void {
    this.options.log?.(line)
  }
}

const newDeviceFile = (): string => `device-${randomUUID()}.db`

const isDamage = (error: unknown): boolean => /^damaged/.test(messageOf(error))

function isWithin(folder: string, path: string): boolean {
  return join(path).startsWith(join(folder, sep))
}
