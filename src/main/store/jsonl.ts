/*
 * Keeps dictations and settings in memory and records each change as a JSON line at the end of a
 * file. Reads are answered from the maps alone; the constructor fills them by replaying the file
 * from top to bottom, so later lines win. The file is rewritten as a whole only when replay finds
 * deleted dictations or when a person is forgotten, and lines it can't interpret are then carried
 * over byte for byte.
 */
import { randomUUID } from 'node:crypto'
import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type { HistoryItem, HistoryPage } from '../../shared/records/history'
import { replaceFile } from '../files'
import { type HistoryInput, type HistoryRequest, historyPageSize } from './core'

type Line =
  | { op: 'add'; item: HistoryItem; person?: string }
  | { op: 'delete'; id: string }
  | { op: 'setting'; key: string; value: string }

const LINE_FEED = 0x0a

/** History in one text file, a JSON object a line, for when there is no core module. */
export class JsonlStore {
  readonly kind = 'jsonl'
  private readonly items = new Map<string, HistoryItem>()
  /** Whose each dictation is; one of nobody belongs to whoever is here. */
  private readonly owners = new Map<string, string>()
  private readonly settings = new Map<string, string>()
  /** A crash or a full disk can leave half a line, which the next one must not continue. */
  private endsInHalfALine = false

  constructor(
    private readonly path: string,
    private readonly person: () => string | null = () => null,
  ) {
    mkdirSync(dirname(path), { recursive: true })
    if (existsSync(path)) this.replay(readFileSync(path))
  }

  async add(input: HistoryInput): Promise<HistoryItem> {
    const item = { ...input, id: randomUUID(), createdAt: input.createdAt ?? Date.now() } as HistoryItem
    const person = this.person() ?? undefined
    // Written before it is kept: when the append throws, the dictation doesn't show up in memory
    // either.
    this.append({ op: 'add', item, person })
    this.keep(item, person)
    return item
  }

  async list(limit = 500): Promise<HistoryItem[]> {
    return this.newestFirst().slice(0, limit)
  }

  async page({ limit, cursor, query = '', before = Infinity }: HistoryRequest): Promise<HistoryPage> {
    const size = historyPageSize(limit)
    const wanted = query.trim().toLowerCase()
    // The cursor is the place of the last item handed out, and the strict `<` keeps that item from
    // coming twice. With three matches and a size of 2, the second item's place becomes the cursor
    // and the next page holds just the third. An empty query matches everything.
    const candidates = this.newestFirst().filter(
      (item) =>
        item.createdAt < before && (!cursor || place(item) < cursor) && searched(item).includes(wanted),
    )
    const items = candidates.slice(0, size)
    return { items, nextCursor: candidates.length > size ? place(items.at(-1)!) : null }
  }

  async get(id: string): Promise<HistoryItem | null> {
    const item = this.items.get(id)
    return item && this.isShown(item) ? item : null
  }

  async delete(...ids: string[]): Promise<void> {
    // `Map.delete` is true only for an id that was present, so unknown and repeated ids write no
    // line.
    const known = ids.filter((id) => this.items.delete(id))
    if (known.length > 0) this.append(...known.map((id) => ({ op: 'delete', id }) as const))
  }

  /** Takes out what is somebody's own, and answers it. */
  forget(person: string): HistoryItem[] {
    const theirs = [...this.items.values()].filter(({ id }) => this.owners.get(id) === person)
    if (theirs.length === 0) return []
    const ids = new Set(theirs.map(({ id }) => id))
    // Both the add and the delete lines of these ids go; settings and unreadable lines stay.
    // Memory follows only after the file is replaced, so a failure there changes neither.
    const kept = linesOf(readFileSync(this.path)).filter((text) => !ids.has(dictationOf(parsed(text))))
    replaceFile(this.path, Buffer.concat(kept))
    for (const id of ids) this.items.delete(id)
    return theirs
  }

  async words(): Promise<string[]> {
    return []
  }

  async getSetting(key: string): Promise<string | null> {
    return this.settings.get(key) ?? null
  }

  async setSetting(key: string, value: string): Promise<void> {
    this.settings.set(key, value)
    this.append({ op: 'setting', key, value })
  }

  /**
   * Nothing to release: no file stays open between appends.
   */
  close(): void {}

  private newestFirst(): HistoryItem[] {
    return [...this.items.values()]
      .filter((item) => this.isShown(item))
      .map((item) => ({ item, place: place(item) }))
      .sort((a, b) => (a.place < b.place ? 1 : -1))
      .map(({ item }) => item)
  }

  private keep(item: HistoryItem, person?: string): void {
    this.items.set(item.id, item)
    if (person) this.owners.set(item.id, person)
  }

  /**
   * Asks for the person at each read, so a change of person takes effect without reopening the
   * store.
   */
  private isShown({ id }: HistoryItem): boolean {
    const owner = this.owners.get(id)
    return owner === undefined || owner === this.person()
  }

  private append(...lines: Line[]): void {
    const text = lines.map((line) => `${JSON.stringify(line)}\n`).join('')
    const separator = this.endsInHalfALine ? '\n' : ''
    // Set before the write and cleared after it, so an append that throws leaves it set and the
    // next one begins with a line feed.
    this.endsInHalfALine = true
    appendFileSync(this.path, separator + text, { mode: 0o600, flush: true })
    this.endsInHalfALine = false
  }

  private replay(file: Buffer): void {
    const lines = linesOf(file).map((text) => ({ text, line: parsed(text) }))
    const deleted = new Set<string>()
    for (const { line } of lines) {
      if (line?.op === 'add') {
        this.keep(line.item, line.person)
        deleted.delete(line.item.id)
      } else if (line?.op === 'delete') {
        // Counts only when an earlier line added the dictation; a delete line for an unknown id
        // therefore stays in the file.
        if (this.items.delete(line.id)) deleted.add(line.id)
      } else if (line) {
        this.settings.set(line.key, line.value)
      }
    }
    const kept = lines.filter(({ line }) => !deleted.has(dictationOf(line))).map(({ text }) => text)
    // Without deletions the file isn't touched. After a failed rewrite the old bytes are still on
    // disk, so the check of the last byte must look at those.
    const content = deleted.size > 0 && this.rewrite(kept) ? Buffer.concat(kept) : file
    this.endsInHalfALine = content.length > 0 && content.at(-1) !== LINE_FEED
  }

  /** A full disk keeps the deleted lines until a later start. */
  private rewrite(lines: Buffer[]): boolean {
    try {
      replaceFile(this.path, Buffer.concat(lines))
      return true
    } catch {
      return false
    }
  }
}

/** The lines with their ends, as bytes: half a line may end within a letter and must stay as it is. */
function linesOf(file: Buffer): Buffer[] {
  const lines: Buffer[] = []
  for (let start = 0; start < file.length; ) {
    // Searching bytes is sound because UTF-8 never uses 0x0a within a longer letter. `a\nb` gives
    // `a\n` and `b`.
    const end = file.indexOf(LINE_FEED, start)
    const next = end === -1 ? file.length : end + 1
    lines.push(file.subarray(start, next))
    start = next
  }
  return lines
}

/**
 * Half a line fails to parse and gives null; a last line that lacks only its line feed still
 * counts.
 */
function parsed(text: Buffer): Line | null {
  try {
    const line = JSON.parse(text.toString())
    return isLine(line) ? line : null
  } catch {
    return null
  }
}

function isLine(line: Partial<Record<string, unknown>> | null): line is Line {
  const item = line?.item as Partial<HistoryItem> | undefined
  switch (line?.op) {
    case 'add':
      // A line without a person passes, as `person` is optional; the other fields are needed for
      // sorting and searching.
      return (
        [item?.id, item?.formatted, item?.raw, line.person ?? ''].every(isText) &&
        typeof item?.createdAt === 'number'
      )
    case 'delete':
      return isText(line.id)
    case 'setting':
      return isText(line.key) && isText(line.value)
    default:
      return false
  }
}

function isText(value: unknown): value is string {
  return typeof value === 'string'
}

function dictationOf(line: Line | null): string {
  return line?.op === 'add' ? line.item.id : line?.op === 'delete' ? line.id : ''
}

/** Sorts as text by time, then by id, and serves as the cursor. */
function place(item: HistoryItem): string {
  // Padding makes text order equal to number order: unpadded, `999` would sort after `1000`.
  return `${String(item.createdAt).padStart(16, '0')}_${item.id}`
}

function searched(item: HistoryItem): string {
  return `${item.formatted} ${item.raw} ${item.appName ?? ''}`.toLowerCase()
}
