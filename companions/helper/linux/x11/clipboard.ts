import { setTimeout as pause } from 'node:timers/promises'
import type { XEvent } from 'x11'
import type { Clipboard, Contents, Window } from '../../system'
import { contentsOf, KEPT_FORMATS, keepOutOfHistories, SECRET } from '../formats'
import type { Keymap } from '../keymap'
import { pasteKeys, type Selection } from '../paste-keys'
import type { Display } from './display'

const ANSWER_MS = 300
/** What somebody has copied is lost when its owner isn't waited for; one that hangs may hold up a text so long. */
const KEEP_MS = 2000
/** The X server takes no more in one request. */
const PIECE_BYTES = 200_000

const REPLACE = 0
const APPEND = 2

/**
 * Owns and reads the desktop's selections. On X11 the owner of the clipboard hands out its contents itself, and so
 * sees who really reads them.
 */
export class XClipboard implements Clipboard {
  readonly contentsOf = contentsOf
  private readonly offered = new Map<Selection, Contents>()
  private readonly readers = new Set<(window: number) => void>()
  /** When each window has last asked us for anything. */
  private readonly asked = new Map<number, number>()
  private conversations = 0

  constructor(
    private readonly display: Display,
    private readonly layout: () => Promise<Keymap>,
  ) {
    display.onEvent((event) => {
      if (event.name === 'SelectionRequest') void this.answer(event)
      else if (event.name === 'SelectionClear') void this.lose(event.selection)
    })
  }

  async offer(contents: Contents, into?: Window): Promise<void> {
    if (into) keepOutOfHistories(contents)
    await this.own(contents, 'CLIPBOARD')
    if (into && pasteKeys(into, await this.layout()).selection === 'PRIMARY') {
      await this.own(contents, 'PRIMARY')
    }
  }

  async quietMs(pid: number): Promise<number> {
    const times = [...this.asked].map(async ([window, at]) =>
      (await this.display.pidOf(window)) === pid ? at : Number.NEGATIVE_INFINITY,
    )
    return performance.now() - Math.max(...(await Promise.all(times)))
  }

  private async own(contents: Contents, selection: Selection): Promise<void> {
    this.asked.clear()
    this.offered.set(selection, contents)
    this.display.send('SetSelectionOwner', this.display.window, await this.display.atom(selection), 0)
    await this.display.sync()
  }

  /** Whether these very contents are still what the desktop would paste. */
  offers(contents: Contents): boolean {
    return this.offered.get('CLIPBOARD') === contents
  }

  /** Waits until another application has copied something; answers whether one did. */
  async isTakenOver(ms: number): Promise<boolean> {
    for (const end = performance.now() + ms; this.offered.has('CLIPBOARD'); await pause(5)) {
      if (performance.now() > end) return false
    }
    return true
  }

  onRead(listener: (pid: number | null) => void): () => void {
    const tell = async (window: number) => {
      const pid = await this.display.pidOf(window)
      if (pid !== null) listener(pid)
    }
    this.readers.add(tell)
    return () => this.readers.delete(tell)
  }

  /** Answers the selection's text, or null when it has none. */
  async readText(selection: Selection = 'CLIPBOARD'): Promise<string | null> {
    const text = await this.read(selection, 'UTF8_STRING')
    return text === null ? null : text.toString('utf8')
  }

  async ownerOf(selection: Selection): Promise<number> {
    return this.display.ask('GetSelectionOwner', await this.display.atom(selection))
  }

  /** Takes over what another application has copied, to offer it again later. Null when the clipboard is empty. */
  async keep(): Promise<Contents | null> {
    const own = this.offered.get('CLIPBOARD')
    if (own) return own
    const formats = await this.read('CLIPBOARD', 'TARGETS', KEEP_MS)
    if (!formats) return null
    const names = await Promise.all(
      Array.from({ length: formats.length >> 2 }, (_, index) =>
        this.display.atomName(formats.readUInt32LE(index * 4)),
      ),
    )
    const kept: Contents = new Map()
    await Promise.all(
      KEPT_FORMATS.filter((format) => names.includes(format)).map(async (format) => {
        const data = await this.read('CLIPBOARD', format, KEEP_MS)
        if (data) kept.set(format, data)
      }),
    )
    return kept.size > 0 ? kept : null
  }

  /** Lets the desktop's clipboard manager keep what we offer when we are gone; answers what nobody keeps. */
  async handOver(): Promise<Contents | null> {
    const contents = this.offered.get('CLIPBOARD')
    if (!contents?.size) return null
    return (await this.read('CLIPBOARD_MANAGER', 'SAVE_TARGETS')) ? null : contents
  }

  private async answer(event: XEvent): Promise<void> {
    const { display } = this
    this.asked.set(event.requestor, performance.now())
    const [selection, format, targets, atomType] = await Promise.all([
      display.atomName(event.selection),
      display.atomName(event.target),
      display.atom('TARGETS'),
      display.atom('ATOM'),
    ])
    const contents = this.offered.get(selection as Selection)
    const data = contents?.get(format)
    const property = event.property || event.target
    let answered = property
    if (contents && event.target === targets) {
      const atoms = await Promise.all([...contents.keys()].map((name) => display.atom(name)))
      display.send('ChangeProperty', REPLACE, event.requestor, property, atomType, 32, [targets, ...atoms])
    } else if (data) {
      const type = format === 'TEXT' ? await display.atom('UTF8_STRING') : event.target
      for (let at = 0; at === 0 || at < data.length; at += PIECE_BYTES) {
        const piece = data.subarray(at, at + PIECE_BYTES)
        display.send('ChangeProperty', at === 0 ? REPLACE : APPEND, event.requestor, property, type, 8, piece)
      }
    } else {
      answered = 0
    }
    const { requestor, selection: from, target, time } = event
    const notice = { name: 'SelectionNotify', requestor, selection: from, target, time, property: answered }
    display.send('SendEvent', requestor, 0, 0, notice)
    if (data && format !== SECRET) for (const tell of this.readers) tell(event.requestor)
  }

  private async lose(selection: number): Promise<void> {
    const name = (await this.display.atomName(selection)) as Selection
    const owner = await this.ownerOf(name)
    if (owner !== this.display.window) this.offered.delete(name)
  }

  /** Asks a selection's owner for one format. Large data comes in pieces, each announced by a changed property. */
  private async read(
    selection: Selection | 'CLIPBOARD_MANAGER',
    format: string,
    patience = ANSWER_MS,
  ): Promise<Buffer | null> {
    const { display } = this
    const [from, target, property, incremental] = await Promise.all([
      display.atom(selection),
      display.atom(format),
      display.atom(`RAVVEL_${this.conversations++ % 16}`),
      display.atom('INCR'),
    ])
    const take = () =>
      display.ask<{ type: number; data: Buffer }>(
        'GetProperty',
        1,
        display.window,
        property,
        0,
        0,
        0x3fff_ffff,
      )
    return new Promise((resolve) => {
      const pieces: Buffer[] = []
      let isAnswered = false
      const finish = (data: Buffer | null) => {
        clearTimeout(late)
        stopHearing()
        resolve(data)
      }
      let late: NodeJS.Timeout
      const waitOn = () => {
        clearTimeout(late)
        late = setTimeout(() => finish(null), patience)
      }
      waitOn()
      const stopHearing = display.onEvent((event) => {
        if (event.name === 'SelectionNotify' && event.selection === from && event.target === target) {
          if (event.property === 0) return finish(null)
          // The first piece may come together with the news that there are any.
          isAnswered = true
          waitOn()
          void take().then(({ type, data }) => {
            if (type !== incremental) finish(data)
          })
        } else if (
          isAnswered &&
          event.name === 'PropertyNotify' &&
          event.atom === property &&
          event.state === 0
        ) {
          waitOn()
          void take().then(({ data }) => {
            if (data.length === 0) finish(Buffer.concat(pieces))
            else pieces.push(data)
          })
        }
      })
      display.send('ConvertSelection', display.window, from, target, property, 0)
    })
  }
}
