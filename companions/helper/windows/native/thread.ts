import { getAsset } from 'node:sea'
import { inspect } from 'node:util'
import { Worker } from 'node:worker_threads'
import { koffi, koffiFile } from './koffi'
import { RECEIVE } from './loop'

const user32 = koffi.load('user32.dll')
const PostThreadMessageW = user32.func(
  'int PostThreadMessageW(uint32 thread, uint32 message, uintptr w, intptr l)',
)

const QUIT = 0x12

/** A thread that waits for messages of Windows, as hooks and windows need it. */
export class Thread<In, Out> {
  private readonly worker: Worker
  private readonly id: Promise<number>
  private readonly ended: Promise<void>

  constructor(name: string, listener: (message: Out) => void) {
    const workerData = { koffiFile, thread: name }
    this.worker = new Worker(getAsset('index.cjs', 'utf8'), { eval: true, workerData })
    this.worker.on('error', (error) => {
      // The application starts another helper. An orderly exit would wait for the other threads.
      const end = () => process.kill(process.pid)
      process.stderr.write(`the thread for ${name} has ended: ${inspect(error)}\n`, end)
    })
    this.id = new Promise((resolve, reject) => {
      this.worker.once('message', resolve)
      this.worker.once('exit', () => reject(new Error(`Windows refuses what the thread for ${name} needs`)))
    })
    void this.id.then(
      () => this.worker.on('message', listener),
      () => {},
    )
    this.ended = new Promise((resolve) => this.worker.once('exit', () => resolve()))
  }

  /** Resolves when it listens; rejects when it has ended instead. */
  async started(): Promise<void> {
    await this.id
  }

  async post(message: In): Promise<void> {
    const id = await this.id
    this.worker.postMessage(message)
    // It sleeps within Windows, where only a message of Windows wakes it.
    PostThreadMessageW(id, RECEIVE, 0, 0)
  }

  /** The process can't end before: Node waits for every thread, and this one for Windows. */
  async stop(): Promise<void> {
    PostThreadMessageW(await this.id, QUIT, 0, 0)
    await this.ended
  }
}
