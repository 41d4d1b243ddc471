import { basename } from 'node:path'
import { HelperError } from '../../helper/manager'
import type { NotesRig } from './rig'

const refuse = (code: string) => new HelperError(code, code)

/**
 * Gives a rig the helper's recorder as it is on a computer: one command waits for the other, each takes as long as the
 * test says, and the application waits for none for ever.
 */
export class Recorder {
  isOn = false
  hasMicrophone = true
  private late = 0
  private process = new Process()
  /** What the application wasn't told yet. */
  private untold: object | null = null

  constructor(private readonly rig: NotesRig) {
    this.equip()
  }

  /** Nothing that it was asked to do is still to come. */
  get isIdle(): boolean {
    return !this.process.isOver && this.process.waiting === 0
  }

  /** The note whose folder is written to. */
  get note(): string | null {
    return this.isOn ? basename(this.rig.capture!.dir) : null
  }

  /** The next command takes this long. */
  delay(ms: number): void {
    this.late = ms
  }

  /** Somebody says one word, of which the application hears now or later. */
  hear(isTold: boolean): void {
    this.tell()
    this.untold = this.rig.write(this.rig.capture!, 0.01)
    if (isTold) this.tell()
  }

  /** The process ends, and after a while another takes its place. */
  restart(awayMs: number): void {
    const { helper, clock } = this.rig
    const { process } = this
    this.end()
    helper.emit('exit')
    clock.after(awayMs, () => {
      if (this.process !== process) return
      this.process = new Process()
      helper.emit('ready')
    })
  }

  /** The application ends, with its helper, and begins anew. */
  restartApplication(): void {
    this.end()
    this.rig.start()
    this.process = new Process()
    this.equip()
  }

  private end(): void {
    this.process.end()
    this.rig.capture = null
    this.isOn = false
    this.untold = null
  }

  private tell(): void {
    const { untold } = this
    this.untold = null
    if (untold) this.rig.helper.emit('meetingSegment', { ...untold })
  }

  private equip(): void {
    const { rig } = this
    const { helper, clock } = rig
    const { startMeeting, stopMeeting } = helper.answers
    const record = (on: boolean) => {
      if (!rig.capture) throw refuse('notRecording')
      if (on && !this.hasMicrophone) throw refuse('noDevice')
      this.isOn = on
      if (!on) this.tell()
      return {}
    }
    helper.answers = {
      startMeeting: (fields) => {
        if (rig.capture) throw refuse('alreadyRecording')
        if (!this.hasMicrophone) throw refuse('noDevice')
        startMeeting!(fields)
        return record(true)
      },
      pauseMeeting: () => record(false),
      resumeMeeting: () => record(true),
      stopMeeting(fields) {
        record(false)
        return stopMeeting!(fields)
      },
    }

    const after = (ms: number) => new Promise<void>((resolve) => void clock.after(ms, resolve))
    const answer = helper.call.bind(helper)
    // Whatever an application still asks that has ended, nobody hears.
    const isOver = () => helper !== rig.helper
    const never = new Promise<never>(() => {})
    helper.call = (cmd, fields, timeoutMs = 10_000) => {
      if (isOver()) return never
      const { late, process } = this
      this.late = 0
      const work = async () => {
        if (late > 0) await after(late)
        if (process.isOver) throw refuse('helperExited')
        return answer(cmd, fields)
      }
      const limit = after(timeoutMs).then(() => Promise.reject(refuse('timeout')))
      return Promise.race([process.run(work), limit])
    }
    helper.whenReady = async () => {
      while (this.process.isOver) await after(100)
      if (isOver()) await never
    }
  }
}

class Process {
  isOver = false
  waiting = 0
  private last: Promise<unknown> = Promise.resolve()
  private exit = () => {}
  private readonly exited = new Promise<never>((_, reject) => {
    this.exit = () => reject(refuse('helperExited'))
  })

  constructor() {
    this.exited.catch(() => {})
  }

  run<T>(work: () => Promise<T>): Promise<T> {
    if (this.isOver) return Promise.reject(refuse('helperNotReady'))
    this.waiting++
    const done = this.last.then(work)
    this.last = done.catch(() => {}).then(() => this.waiting--)
    return Promise.race([done, this.exited])
  }

  end(): void {
    this.isOver = true
    this.exit()
  }
}
