import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Refusal } from '../refusal'
import { LimitedWork } from '../worker'
import type { Read } from './eye'
import type { Unread } from './formats'

/** The argument with which this program becomes a reading process. */
export const READ = '--read'

const LIMITS = { memoryMb: 1024, timeMs: 240_000 }
/** Photos and long books take a processor each. */
const AT_ONCE = 2

const tooMuch = () =>
  new Refusal('unsupported_format', 'This takes more time or memory to read than Listen has.', {
    reason: 'not_readable',
  })

type About = Omit<Unread, 'path' | 'folder' | 'pagesLeft'>

/** A file that is ready to be read. Whoever opened it closes it. */
export interface OpenFile {
  read(pagesLeft?: number): Promise<Read>
  close(): Promise<void>
}

/** From files and pages to text. Each is read in a process of its own, which bad input may end. */
export class Reader {
  private readonly work = new LimitedWork<Unread, Read>(READ, tooMuch, LIMITS)
  private readonly waiting: (() => void)[] = []
  private busy = 0

  /** Lets the file be written, and reads it as often as wanted. */
  async open(write: (path: string) => Promise<void>, about: About): Promise<OpenFile> {
    const folder = await mkdtemp(join(tmpdir(), 'ravvel-reading-'))
    const path = join(folder, 'file')
    const close = () => rm(folder, { recursive: true, force: true })
    await write(path).catch(async (error) => {
      await close()
      throw error
    })
    return {
      read: (pagesLeft) => this.inTurn(() => this.work.ask({ ...about, path, folder, pagesLeft })),
      close,
    }
  }

  close(): void {
    this.work.close()
  }

  private async inTurn<T>(work: () => Promise<T>): Promise<T> {
    if (this.busy >= AT_ONCE) await new Promise<void>((resolve) => this.waiting.push(resolve))
    this.busy++
    try {
      return await work()
    } finally {
      this.busy--
      this.waiting.shift()?.()
    }
  }
}
