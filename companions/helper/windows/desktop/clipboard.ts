import { setTimeout as pause } from 'node:timers/promises'
import type { Clipboard, Contents, Window } from '../../system'
import { koffi } from '../native/koffi'
import { tidyUp } from '../native/memory'
import type { Thread } from '../native/thread'
import { type Formats, type FromDesk, isLarge, type ToDesk } from './desk'
import { isResponding, keyboardOf, pidOf } from './windows'

const user32 = koffi.load('user32.dll')
const GetClipboardOwner = user32.func('void *GetClipboardOwner()')

const TEXT = '13'

/** What people dictate is no copy of theirs: it stays out of the clipboard's history and of their other computers. */
const UNRECORDED = [
  'ExcludeClipboardContentFromMonitorProcessing',
  'CanIncludeInClipboardHistory',
  'CanUploadToCloudClipboard',
].map((name): [string, Buffer] => [name, Buffer.alloc(4)])

/** Other programs have the clipboard open for a moment, and some for longer. */
const BUSY_MS = 1000
const TRY_AGAIN_MS = 5
const LOOK_AGAIN_MS = 100
/** By then, nobody needs the old copy that was given back. */
const TIDY_UP_MS = 1000

/** The number of no program. */
const SOMEBODY = 0

type Question = { do: 'keep'; only?: string } | { do: 'offer'; formats: Formats; promised: Formats }
type ReadListener = Parameters<Clipboard['onRead']>[0]

export class WindowsClipboard implements Clipboard {
  /** Windows has it, too, and pictures are large. */
  private offered: WeakRef<Contents> | null = null
  /** The window that is to paste it, while Windows hasn't handed it out yet. */
  private promisedTo: Window | null = null
  private readonly readers = new Set<ReadListener>()
  private readonly waiting = new Map<number, (formats?: Formats) => void>()
  private questions = 0
  private lastAnswer: Promise<unknown> = Promise.resolve()

  constructor(private readonly desk: Thread<ToDesk, FromDesk>) {}

  /** Takes what the desk's thread tells of the clipboard. */
  hear(told: { id: number; formats?: Formats } | { readBy: number | null }): void {
    if ('readBy' in told) return void this.handOut(told.readBy)
    this.waiting.get(told.id)?.(told.formats)
    this.waiting.delete(told.id)
  }

  contentsOf(text: string): Contents {
    const lines = `${text.replace(/\r?\n/g, '\r\n')}\0`
    return new Map([[TEXT, Buffer.from(lines, 'utf16le')], ...UNRECORDED])
  }

  async offer(contents: Contents, into?: Window): Promise<void> {
    const isPromised = ([name]: [string, Buffer]) => into !== undefined && name === TEXT
    const promised = [...contents].filter(isPromised)
    const formats = [...contents].filter((format) => !isPromised(format))
    await this.ask({ do: 'offer', formats, promised })
    this.offered = new WeakRef(contents)
    this.promisedTo = into ?? null
    if (formats.some(isLarge)) setTimeout(tidyUp, TIDY_UP_MS)
  }

  offers(contents: Contents): boolean {
    return this.offered?.deref() === contents && this.isOurs()
  }

  onRead(listener: ReadListener): () => void {
    this.readers.add(listener)
    // Whoever came before the window was told to paste did something else with it.
    if (!this.promisedTo) queueMicrotask(() => listener(SOMEBODY, true))
    return () => this.readers.delete(listener)
  }

  private async handOut(reader: number | null): Promise<void> {
    const window = this.promisedTo
    this.promisedTo = null
    if (!window) return
    // Who opens the clipboard without a window may be anybody, but no program that hangs.
    while (reader === null && this.readers.size > 0 && !(await isResponding(window)))
      await pause(LOOK_AGAIN_MS)
    // A page within a program's window belongs to a process of its own.
    const isFocused = reader !== null && reader === pidOf(keyboardOf(window).focus)
    const pid = isFocused && window.app ? window.app.pid : reader
    for (const tell of this.readers) tell(pid, true)
  }

  async ownerAnswers(): Promise<boolean> {
    const owner = GetClipboardOwner()
    return !owner || isResponding({ id: Number(owner) })
  }

  async keep(): Promise<Contents | null> {
    const own = this.offered?.deref()
    if (own && this.isOurs()) return own
    const formats = await this.ask({ do: 'keep' })
    if (formats.length === 0) return null
    const kept: Contents = new Map(
      formats.map(([name, { buffer, byteOffset, length }]) => [
        name,
        Buffer.from(buffer, byteOffset, length),
      ]),
    )
    // The history has it already.
    for (const [name, no] of UNRECORDED.slice(1)) if (!kept.has(name)) kept.set(name, Buffer.from(no))
    return kept
  }

  async isTakenOver(ms: number): Promise<boolean> {
    for (const end = performance.now() + ms; this.isOurs(); await pause(5)) {
      if (performance.now() > end) return false
    }
    return true
  }

  async readText(): Promise<string | null> {
    const [text] = await this.ask({ do: 'keep', only: TEXT })
    return text ? Buffer.from(text[1]).toString('utf16le').split('\0', 1)[0]!.replaceAll('\r\n', '\n') : null
  }

  /** One question after the other: an old copy that waits to come back must not overtake the text that is pasted next. */
  private ask(question: Question): Promise<Formats> {
    const answer = this.lastAnswer.then(() => this.askUntilFree(question))
    this.lastAnswer = answer.catch(() => {})
    return answer
  }

  private async askUntilFree(question: Question): Promise<Formats> {
    for (const end = performance.now() + BUSY_MS; ; await pause(TRY_AGAIN_MS)) {
      const id = this.questions++
      const formats = await new Promise<Formats | undefined>((resolve) => {
        this.waiting.set(id, resolve)
        void this.desk.post({ id, ...question })
      })
      if (formats) return formats
      if (performance.now() > end) throw new Error('another program keeps the clipboard to itself')
    }
  }

  /** Windows knows whose window emptied the clipboard last. */
  private isOurs(): boolean {
    const owner = GetClipboardOwner()
    return Boolean(owner) && pidOf(owner) === process.pid
  }
}
