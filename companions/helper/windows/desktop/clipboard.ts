import { setTimeout as pause } from 'node:timers/promises'
import type { Clipboard, Contents, Window } from '../../system'
import { koffi } from '../native/koffi'
import type { Thread } from '../native/thread'
import type { Formats, FromDesk, ToDesk } from './desk'

const user32 = koffi.load('user32.dll')
const GetClipboardOwner = user32.func('void *GetClipboardOwner()')
const GetWindowThreadProcessId = user32.func('uint32 GetWindowThreadProcessId(void *window, void *pid)')

const TEXT = '13'

/** What people dictate is no copy of theirs: it stays out of the clipboard's history and of their other computers. */
const UNRECORDED = [
  'ExcludeClipboardContentFromMonitorProcessing',
  'CanIncludeInClipboardHistory',
  'CanUploadToCloudClipboard',
].map((name) => [name, Buffer.alloc(4)] as const)

type Question = { do: 'keep'; only?: string } | { do: 'offer'; formats: Formats; whenAsked: boolean }

export class WindowsClipboard implements Clipboard {
  private offered: Contents | null = null
  private readonly readers = new Set<(pid: number | null) => void>()
  private readonly waiting = new Map<number, (formats?: Formats) => void>()
  private questions = 0

  constructor(private readonly desk: Thread<ToDesk, FromDesk>) {}

  /** Takes what the desk's thread tells of the clipboard. */
  hear(told: { id: number; formats?: Formats } | { readBy: number | null }): void {
    if ('readBy' in told) {
      for (const tell of this.readers) tell(told.readBy)
      return
    }
    this.waiting.get(told.id)?.(told.formats)
    this.waiting.delete(told.id)
  }

  contentsOf(text: string): Contents {
    const lines = `${text.replace(/\r?\n/g, '\r\n')}\0`
    return new Map([[TEXT, Buffer.from(lines, 'utf16le')]])
  }

  async offer(contents: Contents, into?: Window): Promise<void> {
    this.offered = contents
    const formats = [...contents, ...(into ? UNRECORDED : [])] as Formats
    await this.ask({ do: 'offer', formats, whenAsked: into !== undefined })
  }

  offers(contents: Contents): boolean {
    return this.offered === contents && this.isOurs()
  }

  onRead(listener: (pid: number | null) => void): () => void {
    this.readers.add(listener)
    return () => this.readers.delete(listener)
  }

  async keep(): Promise<Contents | null> {
    if (this.offered && this.isOurs()) return this.offered
    const formats = await this.ask({ do: 'keep' })
    if (!formats?.length) return null
    const kept: Contents = new Map(formats.map(([name, data]) => [name, Buffer.from(data)]))
    // The history has it already.
    for (const [name, no] of UNRECORDED.slice(1)) if (!kept.has(name)) kept.set(name, no)
    return kept
  }

  async isTakenOver(ms: number): Promise<boolean> {
    for (const end = performance.now() + ms; this.isOurs(); await pause(5)) {
      if (performance.now() > end) return false
    }
    return true
  }

  async readText(): Promise<string | null> {
    const [text] = (await this.ask({ do: 'keep', only: TEXT })) ?? []
    return text ? Buffer.from(text[1]).toString('utf16le').split('\0', 1)[0]!.replaceAll('\r\n', '\n') : null
  }

  private ask(question: Question) {
    const id = this.questions++
    return new Promise<Formats | undefined>((resolve) => {
      this.waiting.set(id, resolve)
      void this.desk.post({ id, ...question })
    })
  }

  /** Windows knows whose window emptied the clipboard last. */
  private isOurs(): boolean {
    const pid = Buffer.alloc(4)
    const owner = GetClipboardOwner()
    return Boolean(owner) && GetWindowThreadProcessId(owner, pid) !== 0 && pid.readUInt32LE() === process.pid
  }
}
