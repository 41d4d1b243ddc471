import { existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { LocalNote, NoteFolder } from '../../shared/records/notes'
import { insist, replaceFile } from '../files'
import type { UnfinishedNote } from './elsewhere'
import { jsonWithLines, linesIn } from './lines-json'

/** Notes that the database doesn't hold yet. Folders, and whole notes, only from a time without one. */
export interface NotesContent {
  pending: UnfinishedNote[]
  notes: LocalNote[]
  folders: NoteFolder[]
}

type Typed = Record<string, Pick<UnfinishedNote, 'typed' | 'updatedAt' | 'inRow'>>

/**
 * A person's notes on disk. What is typed goes into a small file beside it: after hours of recording, the whole one
 * takes too long for a key press.
 */
export class NotesFile {
  private readonly path: string
  private readonly typedPath: string
  private typed: Typed = {}

  constructor(
    dir: string,
    personId: string,
    private readonly log: (line: string) => void,
  ) {
    const name = personId.replace(/[^\w-]/g, '')
    this.path = join(dir, `${name}.json`)
    this.typedPath = join(dir, `${name}.typed.json`)
  }

  read(): NotesContent {
    const file = this.parse(this.path)
    const isNew = file?.version === 2
    this.typed = (this.parse(this.typedPath) ?? {}) as Typed
    const pending = isNew ? notesIn(file.pending) : []
    return {
      pending: pending.map((note) => this.withTyped(note)),
      notes: isNew ? [] : notesIn(file?.notes),
      folders: isNew ? [] : recordsIn<NoteFolder>(file?.folders),
    }
  }

  write({ pending, notes, folders }: NotesContent): void {
    const ids = new Set(pending.map(({ id }) => id))
    const whole = [...notes.filter(({ id }) => !ids.has(id)), ...pending]
    const content =
      notes.length + folders.length > 0
        ? `{"version":1,"notes":${listJson(whole)},"folders":${JSON.stringify(folders)}}`
        : `{"version":2,"pending":${listJson(pending)}}`
    replaceFile(this.path, content, { flush: false })
    if (Object.keys(this.typed).length === 0) return
    this.typed = {}
    insist(() => rmSync(this.typedPath, { force: true }))
  }

  writeTyped({ id, typed, updatedAt, inRow }: UnfinishedNote): void {
    this.typed[id] = { typed, updatedAt, inRow }
    replaceFile(this.typedPath, JSON.stringify(this.typed), { flush: false })
  }

  /** Puts the file of the first version aside; answers where it is kept. */
  setAside(): string {
    const beside = this.path.replace(/\.json$/, '.v1.json')
    const kept = existsSync(beside) ? this.path.replace(/\.json$/, `.v1-${Date.now()}.json`) : beside
    insist(() => renameSync(this.path, kept))
    return kept
  }

  /** Deletes the notes, with what was put aside of them. */
  delete(): void {
    const [folder, name] = [dirname(this.path), basename(this.path, 'json')]
    if (!existsSync(folder)) return
    for (const file of readdirSync(folder).filter((it) => it.startsWith(name))) rmSync(join(folder, file))
  }

  get exists(): boolean {
    return existsSync(this.path)
  }

  private withTyped(note: LocalNote): LocalNote {
    const later = this.typed[note.id]
    return later && later.updatedAt >= note.updatedAt ? { ...note, ...later } : note
  }

  /** Null when there is none. One that can't be read is put aside: nothing may write over it. */
  private parse(path: string): Record<string, unknown> | null {
    if (!existsSync(path)) return null
    try {
      const value = JSON.parse(readFileSync(path, 'utf8'))
      if (typeof value === 'object' && value !== null) return value
      throw new Error('it holds no record')
    } catch (error) {
      const kept = `${path}.unreadable-${Date.now()}`
      insist(() => renameSync(path, kept))
      this.log(`the notes file could not be read (${error}); it is kept as ${kept}`)
      return null
    }
  }
}

const listJson = (notes: LocalNote[]): string =>
  `[${notes.map((note) => jsonWithLines({ ...note, transcript: [] }, 'transcript', note.transcript)).join(',')}]`

function recordsIn<T extends { id: string }>(value: unknown): T[] {
  return Array.isArray(value) ? value.filter((record) => typeof record?.id === 'string') : []
}

const listIn = <T>(value: T[]): T[] => (Array.isArray(value) ? value : [])

/** A file that was damaged, or written by hand, may lack anything. */
const notesIn = (value: unknown): LocalNote[] =>
  recordsIn<LocalNote>(value).map((note) => ({
    ...note,
    kind: note.kind === 'voice' ? 'voice' : 'meeting',
    title: String(note.title ?? ''),
    typed: String(note.typed ?? ''),
    startedAt: Number(note.startedAt) || 0,
    recordedMs: Number(note.recordedMs) || 0,
    updatedAt: Number(note.updatedAt) || 0,
    chunks: listIn(note.chunks),
    transcript: linesIn(note.transcript),
    ticked: listIn(note.ticked),
    writeup: note.writeup ?? null,
    folderId: note.folderId ?? null,
  }))
