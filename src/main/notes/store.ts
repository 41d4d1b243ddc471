import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { setImmediate as otherWork } from 'node:timers/promises'
import type { CoreNoteHead, CoreNoteRow, CorePage, FolderRow, Scope } from '@ravvel/contract/core-module'
import { search } from '@ravvel/contract/search'
import { t } from '../../shared/i18n'
import type { LocalNote, NoteCounts, NoteFolder, NoteKind, NoteScopeCounts } from '../../shared/records/notes'
import { isDiskFull } from '../files'
import { messageOf } from '../message-of'
import { readAll } from '../store/core'
import { openPart, type UnfinishedNote, withNews } from './elsewhere'
import { fromCore, rowChange } from './envelope'
import type { NotesCore } from './notes-core'
import { type NotesContent, NotesFile } from './notes-file'

export interface NotesPageWish {
  query: string
  kind: NoteKind | null
  folderId: string | null
  unfiled: boolean
  cursor: string | null
  limit: number
}

const TYPING_FLUSH_MS = 2000
const SAVE_AGAIN_MS = 5000
/** For how long notes are read before the rest of the application gets its turn. */
const AT_ONCE_MS = 8
const NOTHING: NotesContent = { pending: [], notes: [], folders: [] }

/**
 * The notes of the person who is signed in. Finished ones are rows of their database and sync from there. Until then
 * a note stands in a file, and its row follows at chosen moments. Without a database, the file holds them all.
 */
export class NotesStore {
  log: (line: string) => void = () => {}

  private person: string | null = null
  private file: NotesFile | null = null
  private content: NotesContent = { ...NOTHING }
  private saveAgain: NodeJS.Timeout | undefined
  private readonly typing = new Map<string, NodeJS.Timeout>()
  /** Finished notes that the database refused; it is asked again when it is opened again. */
  private readonly refused = new Set<string>()
  /** Notes as lists need them, by id, for as long as their rows stay the same. */
  private readonly light = new Map<string, LocalNote>()

  constructor(
    private readonly dataDir: string,
    private readonly openCore: () => NotesCore | null = () => null,
  ) {}

  /** The person's database; null while there is none, or another person's is open. */
  core(): NotesCore | null {
    const core = this.person === null ? null : this.openCore()
    return core?.personId === this.person ? core : null
  }

  get personId(): string | null {
    return this.person
  }

  get available(): boolean {
    return this.file !== null
  }

  open(personId: string | null): void {
    if (personId === this.person) return
    if (this.saveAgain) this.attempt('saving the notes', () => this.save())
    for (const timer of this.typing.values()) clearTimeout(timer)
    for (const memory of [this.typing, this.refused, this.light]) memory.clear()
    this.person = personId
    this.file =
      personId === null
        ? null
        : new NotesFile(join(this.dataDir, 'notes'), personId, (line) => this.log(line))
    this.content = this.file?.read() ?? { ...NOTHING }
  }

  /** Takes what only the file has into the database; answers how many notes moved. */
  migrate(): number {
    const core = this.core()
    const { file } = this
    if (!core || !file) return 0
    const settled = this.settle(core)
    const { notes, folders } = this.content
    if (notes.length + folders.length === 0 || !file.exists) return settled

    const moved = new Map<string, string>()
    for (const { id, name } of folders) {
      this.attempt(`migrating folder ${name}`, () => moved.set(id, folderNamed(core, core.scope, name).id))
    }
    const left = notes.map((note) => ({ ...note, folderId: moved.get(note.folderId ?? '') ?? null }))
    const unwritten = left.filter(
      (note) =>
        note.status !== 'done' ||
        !this.attempt(`migrating note ${note.id}`, () => this.writeCore(core, note)),
    )
    const ids = new Set(unwritten.map(({ id }) => id))
    const pending = [...this.content.pending.filter(({ id }) => !ids.has(id)), ...unwritten]
    const kept = file.setAside()
    this.content = { pending, notes: [], folders: [] }
    this.save()
    const count = left.length - unwritten.filter(({ status }) => status === 'done').length
    this.log(`moved ${count} notes into the core; the old file is kept as ${kept}`)
    return count + settled
  }

  /** A disk that is full now may not be in a moment: until then, memory has what the file lacks. */
  save(): void {
    if (!this.file) throw new Error(t('notes.error.signInToKeep'))
    clearTimeout(this.saveAgain)
    this.saveAgain = undefined
    try {
      this.file.write(this.content)
    } catch (error) {
      this.saveAgain = setTimeout(
        () => this.attempt('saving the notes', () => this.save()),
        SAVE_AGAIN_MS,
      ).unref()
      throw error
    }
  }

  /** The unfinished notes, of every workspace. */
  get pending(): readonly LocalNote[] {
    return this.content.pending
  }

  all(workspaceId?: string): LocalNote[] {
    this.migrate()
    const core = this.core()
    const { pending, notes } = this.content
    if (!core) return [...this.withoutPending(notes), ...pending].filter(isIn(workspaceId))
    if (!workspaceId) return [...pending]
    const rows = readAll((page) => core.listNotes(scopeIn(core, workspaceId), page))
    return [...this.withoutPending(rows).map(fromCore), ...pending.filter(isIn(workspaceId))]
  }

  /** The notes of a list, without their transcripts unless they are searched. Unfinished ones come first. */
  async page(workspaceId: string | null, wish: NotesPageWish) {
    this.migrate()
    const core = this.core()
    const query = wish.query.trim()
    const isWanted = wantedBy(workspaceId, { ...wish, query })
    if (!core?.listNotesFiltered || !workspaceId) {
      const notes = wish.cursor ? [] : this.all(workspaceId ?? undefined).filter(isWanted)
      return { notes, nextCursor: null }
    }
    const { items, nextCursor } = this.heads(core, scopeIn(core, workspaceId), { ...wish, query })
    const found = await this.read(core, this.withoutPending(items), query !== '')
    const first = wish.cursor ? [] : this.content.pending.filter(isWanted)
    return { notes: [...first, ...found], nextCursor: nextCursor ?? null }
  }

  /** The notes of a workspace, read a few at a time. `isWhole`: with their transcripts. */
  async list(
    workspaceId: string,
    {
      isWhole = false,
      isWanted = (_note: Pick<CoreNoteHead, 'folderId' | 'startedAt'>): boolean => true,
    } = {},
  ): Promise<LocalNote[]> {
    const core = this.core()
    if (!core?.listNotesFiltered) return this.all(workspaceId).filter(isWanted)
    this.migrate()
    const scope = scopeIn(core, workspaceId)
    const wish = { query: '', kind: null, folderId: null, unfiled: false }
    const heads = readAll((page) =>
      this.heads(core, scope, { ...wish, ...page, cursor: page.cursor ?? null }),
    )
    const finished = await this.read(core, this.withoutPending(heads).filter(isWanted), isWhole)
    return [...this.content.pending.filter(isIn(workspaceId)).filter(isWanted), ...finished]
  }

  /** Whether the note's person recorded another talk in that time, in which others were heard or may yet be. */
  async hasTalked(workspaceIds: Iterable<string>, { id, ownerId, startedAt }: LocalNote, since: number) {
    const isWanted = ({ startedAt: at }: Pick<CoreNoteHead, 'startedAt'>) =>
      at !== null && at >= since && at < startedAt
    for (const workspaceId of workspaceIds) {
      const notes = await this.list(workspaceId, { isWhole: true, isWanted })
      const isTalk = (note: LocalNote) =>
        note.id !== id &&
        note.ownerId === ownerId &&
        note.kind === 'meeting' &&
        (note.status !== 'done' || note.transcript.some(({ speaker }) => speaker === 'Them'))
      if (notes.some(isTalk)) return true
    }
    return false
  }

  counts(workspaceId: string | null, folders: readonly NoteFolder[]): NoteCounts | null {
    const count = this.counter(workspaceId)
    if (!count) return null
    const all = count(null, null)
    const meetings = count('meeting', null)
    return {
      all,
      meetings,
      quickNotes: all - meetings,
      unfiled: count(null, ''),
      byFolder: Object.fromEntries(folders.map(({ id }) => [id, count(null, id)])),
    }
  }

  /** `folderId`: null is everywhere, "" is in no folder. */
  scopeCounts(workspaceId: string | null, folderId: string | null): NoteScopeCounts | null {
    const count = this.counter(workspaceId)
    if (!count) return null
    const all = count(null, folderId)
    const meeting = count('meeting', folderId)
    return { all, meeting, voice: all - meeting }
  }

  folders(workspaceId?: string): NoteFolder[] {
    const core = this.core()
    if (!core) return this.content.folders.filter(isIn(workspaceId))
    if (!workspaceId) return []
    return readAll((page) => core.listFolders(scopeIn(core, workspaceId), page)).map(folderOf)
  }

  get(id: string): LocalNote | null {
    this.migrate()
    const pending = this.content.pending.find((note) => note.id === id)
    if (pending) return pending
    const core = this.core()
    if (!core) return this.content.notes.find((note) => note.id === id) ?? null
    const row = rowIn(core, id)
    return row && fromCore(row)
  }

  /**
   * `typing`: one of many small changes, which the database need not hear of at once. A new note that can't be kept
   * isn't there: whoever tries again has one.
   */
  put(note: LocalNote, options?: { typing?: boolean }): LocalNote {
    const { pending, notes } = this.content
    try {
      return this.keepNote(note, options)
    } catch (error) {
      const core = this.core()
      const isNew =
        ![...pending, ...notes].some(({ id }) => id === note.id) && !(core && rowIn(core, note.id))
      if (isNew) {
        this.content.pending = this.withoutId(note.id)
        this.refused.delete(note.id)
      }
      throw isDiskFull(error) ? Object.assign(error, { message: t('bar.toast.diskFull') }) : error
    }
  }

  private keepNote(note: LocalNote, { typing = false } = {}): LocalNote {
    if (!this.file) throw new Error(t('notes.error.signInToKeep'))
    const saved = { ...note, updatedAt: Date.now() }
    const before = this.content.pending.find(({ id }) => id === note.id)
    const core = this.core()
    if (typing && before && saved.status !== 'done') {
      this.keep(saved)
      this.file.writeTyped(saved)
      if (core) this.flushLater(note.id)
    } else if (!core) {
      const { notes } = this.content
      const at = before ? -1 : notes.findIndex(({ id }) => id === note.id)
      if (at >= 0) this.content.notes = notes.with(at, saved)
      else this.keep(saved)
      this.save()
    } else if (saved.status === 'done') {
      return this.finish(core, saved, before !== undefined)
    } else {
      // A finished note may be recorded again.
      const row = before ? null : rowIn(core, note.id)
      this.keep(row ? { ...saved, inRow: openPart(fromCore(row)) } : saved)
      this.save()
      const { status, title, folderId } = saved
      const isSame = before?.status === status && before.title === title && before.folderId === folderId
      // Another computer may have deleted the row, or a full disk refused it.
      if (!isSame || !rowIn(core, note.id)) this.writeUnfinished(core, saved)
    }
    return this.content.pending.find(({ id }) => id === note.id) ?? saved
  }

  /** A finished note leaves the file, unless the database refuses it. */
  private finish(core: NotesCore, note: LocalNote, isInFile: boolean): LocalNote {
    let written: LocalNote | null = null
    const write = () => {
      written = this.writeCore(core, note)
    }
    if (this.attempt(`writing note ${note.id} into the core`, write)) {
      this.content.pending = this.withoutId(note.id)
      if (isInFile) this.save()
    } else {
      this.refused.add(note.id)
      this.keep(note)
      this.save()
    }
    return written ?? note
  }

  /** Answers the note as it is then; null when it is gone. */
  update(
    id: string,
    change: (note: LocalNote) => LocalNote,
    options?: { typing?: boolean },
  ): LocalNote | null {
    const note = this.get(id)
    return note && this.put(change(note), options)
  }

  /** The same while a note is recorded and sent: that goes on when the disk refuses, and the file follows later. */
  record(id: string, change: (note: LocalNote) => LocalNote): LocalNote | null {
    this.attempt(`keeping note ${id}`, () => this.update(id, change))
    return this.get(id)
  }

  /** The person has left the workspace of an unfinished note: it goes on in another, for them alone. */
  moveUnfinished(id: string, workspaceId: string): void {
    const core = this.core()
    const before = this.get(id)?.workspaceId
    // Sync may have brought the row there already.
    if (core?.moveNote && rowIn(core, id)?.workspaceId === before) {
      this.attempt(`moving note ${id}`, () => core.moveNote!(id, workspaceId))
    }
    const folders = this.folders(workspaceId).map((folder) => folder.id)
    this.record(id, (note) => {
      const folderId = folders.find((folder) => folder === note.folderId) ?? null
      return { ...note, workspaceId, folderId, visibility: 'private' }
    })
  }

  remove(id: string): void {
    const core = this.core()
    this.content.pending = this.withoutId(id)
    this.content.notes = this.content.notes.filter((note) => note.id !== id)
    if (core && rowIn(core, id)) this.attempt(`deleting note ${id}`, () => core.deleteNote(id))
    if (this.file) this.attempt('saving the notes', () => this.save())
  }

  addFolder(workspaceId: string, given: string): NoteFolder {
    const name = folderName(given)
    const core = this.core()
    if (core) return folderNamed(core, scopeIn(core, workspaceId), name)
    const same = this.folders(workspaceId).find(isNamed(name))
    if (same) return same
    const folder = { id: randomUUID(), workspaceId, name }
    this.content.folders = [...this.content.folders, folder]
    this.save()
    return folder
  }

  renameFolder(workspaceId: string, id: string, given: string): NoteFolder {
    const name = folderName(given)
    const folders = this.folders(workspaceId)
    const folder = folders.find((it) => it.id === id)
    if (!folder) throw new Error(t('notes.folder.error.gone'))
    if (folders.some((it) => it.id !== id && isNamed(name)(it))) {
      throw new Error(t('notes.folder.error.exists', { name }))
    }
    if (folder.name === name) return folder
    const core = this.core()
    if (core) {
      if (!core.renameFolder) throw new Error(t('notes.folder.error.renameNeedsUpdate'))
      return folderOf(core.renameFolder(id, name))
    }
    const renamed = { ...folder, name }
    this.content.folders = this.content.folders.map((it) => (it.id === id ? renamed : it))
    this.save()
    return renamed
  }

  /** Its notes stay, in no folder; they leave it first, so that a failure on the way loses none. */
  deleteFolder(workspaceId: string, id: string): void {
    if (!this.folders(workspaceId).some((it) => it.id === id)) throw new Error(t('notes.folder.error.gone'))
    const core = this.core()
    const unfile = (note: LocalNote) =>
      note.folderId === id ? { ...note, folderId: null, updatedAt: Date.now() } : note
    if (core) {
      if (!core.deleteFolder) throw new Error(t('notes.folder.error.deleteNeedsUpdate'))
      const scope = scopeIn(core, workspaceId)
      const rows = readAll((page) =>
        core.listNotesFiltered
          ? core.listNotesFiltered(scope, null, id, null, page)
          : core.listNotes(scope, page),
      )
      for (const row of rows) if (row.folderId === id) core.updateNote(row.id, { folderId: '' })
      core.deleteFolder(id)
    } else {
      this.content.folders = this.content.folders.filter((it) => it.id !== id)
      this.content.notes = this.content.notes.map(unfile)
    }
    this.content.pending = this.content.pending.map(unfile)
    this.save()
  }

  /** Notes that were finished while the database was away. */
  private settle(core: NotesCore): number {
    const finished = this.content.pending.filter(
      ({ id, status }) => status === 'done' && !this.refused.has(id),
    )
    if (finished.length === 0) return 0
    let settled = 0
    for (const note of finished) {
      if (this.attempt(`writing note ${note.id} into the core`, () => this.writeCore(core, note))) {
        this.content.pending = this.withoutId(note.id)
        settled++
      } else this.refused.add(note.id)
    }
    if (settled > 0) this.attempt('saving the notes', () => this.save())
    return settled
  }

  /** Those of them that were deleted, here or on another computer. */
  deleted(ids: string[]): string[] {
    const gone = this.core()?.deletedNotes?.(ids) ?? []
    return gone.filter((id) => !this.content.pending.some((note) => note.id === id))
  }

  /**
   * Takes in what other computers changed in the notes that are still in the making here. One that was deleted there is
   * made no further, unless it is being recorded.
   */
  takeIn(): void {
    const core = this.core()
    if (!core) return
    const { pending } = this.content
    const made = pending.filter(({ status }) => status !== 'recording' && status !== 'paused')
    const gone = new Set(core.deletedNotes?.(made.map(({ id }) => id)))
    const fresh = pending.filter(({ id }) => !gone.has(id)).map((note) => withRow(core, note))
    if (gone.size === 0 && fresh.every((note, index) => note === pending[index])) return
    this.content.pending = fresh
    this.attempt('saving the notes', () => this.save())
  }

  /** The note stays in the file, and remembers what its row has of it, also over a restart. */
  private writeUnfinished(core: NotesCore, note: LocalNote): void {
    this.attempt(`writing note ${note.id} into the core`, () => {
      const written = this.writeCore(core, note)
      const known = { ...written, inRow: openPart(written) }
      this.keep(known)
      // The file lacks what has come from elsewhere.
      if (written === note) this.file?.writeTyped(known)
      else this.save()
    })
  }

  /** Answers the note as the row has it now: with what has been changed there meanwhile. */
  private writeCore(core: NotesCore, given: UnfinishedNote): UnfinishedNote {
    const note = withRow(core, given)
    const { id, workspaceId, ownerId, kind, startedAt, endedAt, visibility } = note
    const change = { ...rowChange(note), ...(endedAt && { endedAt }) }
    if (rowIn(core, id)) {
      core.updateNote(id, { ...change, ...(visibility && visibility !== 'people' && { visibility }) })
    } else {
      core.addNote({ workspaceId, ownerId }, { ...change, kind, ...(startedAt && { startedAt }) }, id)
      if (visibility === 'shared') core.updateNote(id, { visibility })
    }
    return note
  }

  private heads(core: NotesCore, scope: Scope, wish: NotesPageWish): CorePage<CoreNoteHead> {
    const { kind, unfiled, folderId, query, cursor } = wish
    const limit = Math.min(Math.max(wish.limit || 50, 1), 500)
    const list = core.listNoteHeads ?? core.listNotesFiltered!
    return list(scope, kind, unfiled ? '' : folderId, query || null, { limit, cursor })
  }

  /** Transcripts are read only for notes that changed since the last time, a few at once. */
  private async read(core: NotesCore, heads: CoreNoteHead[], isWhole: boolean): Promise<LocalNote[]> {
    const notes: LocalNote[] = []
    let since = performance.now()
    for (const head of heads) {
      const kept = this.light.get(head.id)
      if (!isWhole && kept?.updatedAt === head.updatedAt) {
        notes.push(kept)
        continue
      }
      const row = rowIn(core, head.id)
      if (!row) continue
      const note = fromCore(row)
      const light = { ...note, transcript: note.transcript.slice(0, 1) }
      if (this.core()?.personId === core.personId) this.light.set(head.id, light)
      notes.push(isWhole ? note : light)
      if (performance.now() - since < AT_ONCE_MS) continue
      await otherWork()
      since = performance.now()
    }
    return notes
  }

  /** Counts rows, and the unfinished notes that have none yet. */
  private counter(workspaceId: string | null) {
    const core = this.core()
    if (!core?.countNotes || !workspaceId) return null
    const scope = scopeIn(core, workspaceId)
    const missing = this.content.pending.filter((note) => isIn(workspaceId)(note) && !rowIn(core, note.id))
    return (kind: NoteKind | null, folderId: string | null): number =>
      core.countNotes!(scope, kind, folderId) +
      missing.filter(
        (note) =>
          (!kind || note.kind === kind) && (folderId ?? note.folderId ?? '') === (note.folderId ?? ''),
      ).length
  }

  private flushLater(id: string): void {
    if (this.typing.has(id)) return
    const flush = () => {
      this.typing.delete(id)
      const core = this.core()
      const note = this.content.pending.find((it) => it.id === id)
      if (core && note) this.writeUnfinished(core, note)
    }
    this.typing.set(id, setTimeout(flush, TYPING_FLUSH_MS).unref())
  }

  private keep(note: UnfinishedNote): void {
    const { pending } = this.content
    const at = pending.findIndex(({ id }) => id === note.id)
    this.content.pending = at < 0 ? [...pending, note] : pending.with(at, note)
  }

  private withoutId(id: string): LocalNote[] {
    return this.content.pending.filter((note) => note.id !== id)
  }

  private withoutPending<T extends { id: string }>(notes: T[]): T[] {
    const ids = new Set(this.content.pending.map(({ id }) => id))
    return notes.filter(({ id }) => !ids.has(id))
  }

  /** Answers whether it worked; what failed is logged. */
  private attempt(what: string, work: () => unknown): boolean {
    try {
      work()
      return true
    } catch (error) {
      this.log(`${what}: ${messageOf(error)}`)
      return false
    }
  }
}

const scopeIn = (core: NotesCore, workspaceId: string): Scope => ({ ...core.scope, workspaceId })

const folderOf = ({ id, workspaceId, name }: FolderRow): NoteFolder => ({ id, workspaceId, name })

const isIn = (workspaceId: string | undefined) => (record: { workspaceId: string }) =>
  !workspaceId || record.workspaceId === workspaceId

const isNamed = (name: string) => (folder: { name: string }) =>
  folder.name.toLowerCase() === name.toLowerCase()

function rowIn(core: NotesCore, id: string): CoreNoteRow | null {
  try {
    return core.getNote(id)
  } catch {
    return null
  }
}

function withRow(core: NotesCore, note: UnfinishedNote): UnfinishedNote {
  const row = note.inRow && rowIn(core, note.id)
  return row ? withNews(note, fromCore(row)) : note
}

function folderName(given: string): string {
  const name = given.trim().slice(0, 80)
  if (!name) throw new Error(t('notes.folder.error.empty'))
  return name
}

function folderNamed(core: NotesCore, scope: Scope, given: string): NoteFolder {
  const name = folderName(given)
  const same = readAll((page) => core.listFolders(scope, page)).find(isNamed(name))
  return folderOf(same ?? core.addFolder(scope, name, 'private'))
}

function wantedBy(workspaceId: string | null, wish: NotesPageWish) {
  const terms = search.terms(wish.query)
  return (note: LocalNote): boolean =>
    isIn(workspaceId ?? undefined)(note) &&
    (!wish.kind || note.kind === wish.kind) &&
    (wish.unfiled ? !note.folderId : !wish.folderId || note.folderId === wish.folderId) &&
    search.matches([note.title, note.typed].map(search.prepare), terms)
}
