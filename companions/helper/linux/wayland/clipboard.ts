/*
 * Reads and sets the clipboard and the marked text by the data-control protocol, or through X
 * where the compositor lacks it. Events keep two maps up to date: what others have copied, as
 * offers to read from, and what we have copied ourselves, as sources that the compositor asks for
 * data. The bytes go through pipes, while the connection carries only formats and file
 * descriptors. What we own stays readable just as long as this process answers for it.
 */
import { closeSync } from 'node:fs'
import { Socket } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import type { Clipboard, Contents, Window } from '../../system'
import { contentsOf, KEPT_FORMATS, keepOutOfHistories, SECRET, TEXT_FORMATS } from '../formats'
import type { Keymap } from '../keymap'
import { pasteKeys, type Selection } from '../paste-keys'
import type { XDesktop } from '../x11/desktop'
import type { WaylandConnection } from './connection'
import { makePipe } from './native'

const READ_MS = 300
const KEEP_MS = 2000
/** Clipboard managers read at once what is copied. Who reads later has been told to paste. */
const MANAGERS_MS = 20
/** How long GNOME may take to fetch from X what is copied there. Told to paste before, a window gets the copy before. */
const FETCH_MS = 300

/** Both are the same protocol; the second is its older name. */
const FACES = ['ext_data_control_manager_v1', 'zwlr_data_control_manager_v1']
const CREATE_SOURCE = 0
const GET_DEVICE = 1
/**
 * The device has a request of its own for each selection.
 */
const SET: Record<Selection, number> = { CLIPBOARD: 0, PRIMARY: 2 }
const OFFER_FORMAT = 0
const DESTROY_SOURCE = 1
const RECEIVE = 0
const DESTROY_OFFER = 1

interface Offer {
  id: number
  formats: string[]
}

/** Sees and sets what is copied, without a window of its own. */
export class WaylandClipboard implements Clipboard {
  readonly contentsOf = contentsOf
  /**
   * Has an entry only while the selection is ours; the compositor's cancelling removes it.
   */
  private readonly offered = new Map<Selection, { source: number; contents: Contents }>()
  /**
   * What the compositor last announced for each selection, our own copies included; null when
   * nothing is there.
   */
  private readonly current = new Map<Selection, Offer | null>()
  private readonly readers = new Set<(pid: null) => void>()
  private tellMarked = () => {}
  private device = 0

  private constructor(
    private readonly connection: WaylandConnection,
    private readonly manager: number,
    private readonly layout: () => Promise<Keymap>,
  ) {}

  static async open(
    connection: WaylandConnection,
    layout: () => Promise<Keymap>,
  ): Promise<WaylandClipboard | null> {
    const seat = connection.bind('wl_seat', 1)
    // The first name that the compositor knows wins, so the newer protocol is preferred.
    const manager = FACES.map((name) => connection.bind(name, 2)).find((id) => id !== null)
    if (!seat || !manager) return null
    const clipboard = new WaylandClipboard(connection, manager, layout)
    clipboard.listen(seat)
    await connection.sync()
    return clipboard
  }

  /**
   * An offer comes in three steps: the compositor introduces its id, lists its formats, and then
   * says which selection it stands for. Until the last step it waits in `offers`.
   */
  private listen(seat: number): void {
    const { connection } = this
    const offers = new Map<number, Offer>()
    const replace = (selection: Selection, id: number) => {
      // The offer before is of no use once another takes its place, so it is destroyed here. The
      // id 0 says that the selection is empty; it is never in `offers` and so becomes null.
      const before = this.current.get(selection)
      if (before) {
        connection.request(before.id, DESTROY_OFFER)
        connection.forget(before.id)
        offers.delete(before.id)
      }
      this.current.set(selection, offers.get(id) ?? null)
    }
    this.device = connection.make((opcode, read) => {
      if (opcode === 0) {
        const offer: Offer = { id: read.number(), formats: [] }
        offers.set(offer.id, offer)
        // The formats follow directly, so the listener has to be in place before the next event is
        // read.
        connection.hear(offer.id, (_, format) => offer.formats.push(format.text()))
      } else if (opcode === 1) replace('CLIPBOARD', read.number())
      else if (opcode === 3) {
        replace('PRIMARY', read.number())
        this.tellMarked()
      }
    })
    connection.request(this.manager, GET_DEVICE, this.device, seat)
  }

  async offer(contents: Contents, into?: Window): Promise<void> {
    // This comes before `own`, which announces the formats of the map once and for all.
    if (into) keepOutOfHistories(contents)
    await this.own(contents, 'CLIPBOARD')
    if (!into) return
    // Some windows paste from what is marked, not from what is copied; they need the contents in
    // both places.
    if (pasteKeys(into, await this.layout()).selection === 'PRIMARY') await this.own(contents, 'PRIMARY')
    await pause(MANAGERS_MS)
  }

  /**
   * Makes a source, announces its formats and hands it to the device. From then on the source's
   * listener serves each reader, until the compositor cancels it because someone else has copied.
   */
  private async own(contents: Contents, selection: Selection): Promise<void> {
    const { connection } = this
    const source = connection.make((opcode, read) => {
      if (opcode === 1) {
        connection.request(source, DESTROY_SOURCE)
        connection.forget(source)
        // When we copy twice, the first source is cancelled after the second is noted. Without
        // this comparison, its end would delete the entry of the second.
        if (this.offered.get(selection)?.source === source) this.offered.delete(selection)
        return
      }
      const format = read.text()
      const data = contents.get(format)
      // The descriptor has to be taken even if there is no data for the format, or the next event
      // with a file would get this one.
      const pipe = new Socket({ fd: read.file(), readable: false, writable: true })
      pipe.on('error', () => {})
      // Ending the pipe tells the reader that this is all; an unknown format gives empty data and
      // leaves nobody waiting.
      pipe.end(data ?? Buffer.alloc(0))
      if (format !== SECRET) for (const tell of this.readers) tell(null)
    })
    connection.request(this.manager, CREATE_SOURCE, source)
    // A source can't get more formats once it is set as the selection.
    for (const format of contents.keys()) connection.request(source, OFFER_FORMAT, format)
    this.offered.set(selection, { source, contents })
    connection.request(this.device, SET[selection], source)
    await connection.sync()
  }

  offers(contents: Contents): boolean {
    // Compared by identity: another map with the same contents does not count.
    return this.offered.get('CLIPBOARD')?.contents === contents
  }

  onRead(listener: (pid: null) => void): () => void {
    this.readers.add(listener)
    return () => this.readers.delete(listener)
  }

  /** Something has been marked with the mouse, or no longer is. */
  onMarked(listener: () => void): void {
    this.tellMarked = listener
  }

  async isTakenOver(ms: number): Promise<boolean> {
    // Looks every 5 ms, and answers true at once if the clipboard isn't ours.
    for (const end = performance.now() + ms; this.offered.has('CLIPBOARD'); await pause(5)) {
      if (performance.now() > end) return false
    }
    return true
  }

  async keep(): Promise<Contents | null> {
    const own = this.offered.get('CLIPBOARD')
    // Our own contents are at hand, with no need to ask the compositor for them through a pipe.
    if (own) return own.contents
    const formats = this.current.get('CLIPBOARD')?.formats ?? []
    const wanted = KEPT_FORMATS.filter((format) => formats.includes(format))
    const kept: Contents = new Map()
    await Promise.all(
      wanted.map(async (format) => {
        const data = await this.read('CLIPBOARD', format, KEEP_MS)
        // A format that fails or comes too late is left out, and the others are still kept.
        if (data) kept.set(format, data)
      }),
    )
    return kept.size > 0 ? kept : null
  }

  async readText(selection: Selection = 'CLIPBOARD'): Promise<string | null> {
    const formats = this.current.get(selection)?.formats ?? []
    // The order of TEXT_FORMATS decides, not the order in which they were offered.
    const format = TEXT_FORMATS.find((it) => formats.includes(it))
    return format ? ((await this.read(selection, format, READ_MS))?.toString('utf8') ?? null) : null
  }

  /**
   * The patience is for each silence, not for the whole: with 300 ms, data that arrives every 200
   * ms is read to its end. After a longer silence the answer is null, and pieces already read are
   * dropped.
   */
  private read(selection: Selection, format: string, patience: number): Promise<Buffer | null> {
    const offer = this.current.get(selection)
    if (!offer) return Promise.resolve(null)
    const [output, input] = makePipe()
    this.connection.request(offer.id, RECEIVE, format, { file: input })
    // As long as we hold the writing end too, the reading end never sees the end of the data.
    closeSync(input)
    return new Promise((resolve) => {
      const pieces: Buffer[] = []
      const pipe = new Socket({ fd: output, readable: true, writable: false })
      const finish = (data: Buffer | null) => {
        clearTimeout(late)
        pipe.destroy()
        resolve(data)
      }
      let late = setTimeout(() => finish(null), patience)
      pipe.on('data', (piece) => {
        pieces.push(piece)
        clearTimeout(late)
        late = setTimeout(() => finish(null), patience)
      })
      pipe.on('end', () => finish(Buffer.concat(pieces)))
      pipe.on('error', () => finish(null))
    })
  }
}

/** GNOME has no such protocol, but hands X's clipboard on. Then the desktop itself asks, for whoever pastes. */
export function sharedWithX({ clipboard }: Pick<XDesktop, 'clipboard'>): Clipboard {
  return {
    contentsOf: (text) => clipboard.contentsOf(text),
    async offer(contents, into) {
      let stopListening = () => {}
      const isFetched = new Promise<void>((resolve) => {
        // Listening starts before the offer, so that a fetch during the offer is not missed.
        stopListening = clipboard.onRead(() => resolve())
      })
      await clipboard.offer(contents, into)
      if (into) await Promise.race([isFetched, pause(FETCH_MS)])
      stopListening()
    },
    offers: (contents) => clipboard.offers(contents),
    onRead: (listener) => clipboard.onRead(() => listener(null)),
    keep: () => clipboard.keep(),
    isTakenOver: (ms) => clipboard.isTakenOver(ms),
    readText: () => clipboard.readText(),
  }
}
