import {
  type FSWatcher,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  watch,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'

interface Launch {
  argv: string[]
  workingDirectory: string
  additionalData: unknown
}

/**
 * One running application per data folder. The lock is a file that names its holder; a later launch leaves its
 * arguments beside it, and the holder picks them up. Both are plain files because the answer must be there at once.
 */
export class SingleInstance {
  held = false
  #lock: string
  #launches: string
  #watcher?: FSWatcher

  constructor(
    folder: string,
    private readonly launched: (launch: Launch) => void,
  ) {
    this.#lock = path.join(folder, 'instance.lock')
    this.#launches = path.join(folder, 'launches')
  }

  /** Answers whether this process is the one; if not, the one that is hears of this launch. */
  claim(additionalData: unknown): boolean {
    if (this.held) return true
    mkdirSync(this.#launches, { recursive: true, mode: 0o700 })
    while (!this.held) {
      if (!holderIsAlive(this.#lock)) this.held = this.#take()
      else if (this.#handOver(additionalData)) return false
    }
    this.#watcher = watch(this.#launches, () => this.#pickUp()).unref()
    // One may have come while the holder changed; the application listens in a moment.
    setImmediate(() => this.held && this.#pickUp())
    return true
  }

  /** Answers whether the holder hears of this launch; one that is ending may have looked for the last time. */
  #handOver(additionalData: unknown): boolean {
    const launch: Launch = { argv: process.argv, workingDirectory: process.cwd(), additionalData }
    const file = path.join(this.#launches, `${process.pid}-${Date.now()}`)
    writeFileSync(`${file}.tmp`, JSON.stringify(launch), { mode: 0o600 })
    renameSync(`${file}.tmp`, `${file}.json`)
    return holderIsAlive(this.#lock) || take(`${file}.json`) === null
  }

  release(): void {
    if (!this.held) return
    this.held = false
    this.#watcher?.close()
    this.#watcher = undefined
    rmSync(this.#lock, { force: true })
    // Whoever comes now sees that the lock has gone; whoever came before is heard.
    this.#pickUp()
  }

  /** Fails when another launch was quicker. The lock appears with its content, so that nobody reads half of it. */
  #take(): boolean {
    const draft = `${this.#lock}.${process.pid}`
    rmSync(this.#lock, { force: true })
    writeFileSync(draft, identityOf(process.pid), { mode: 0o600 })
    try {
      linkSync(draft, this.#lock)
      return true
    } catch {
      return false
    } finally {
      rmSync(draft)
    }
  }

  #pickUp(): void {
    for (const name of readdirSync(this.#launches).filter((it) => it.endsWith('.json'))) {
      const text = take(path.join(this.#launches, name))
      if (text !== null) this.launched(JSON.parse(text) as Launch)
    }
  }
}

/** Reads a file that only one process may have; null when another was quicker. */
function take(file: string): string | null {
  try {
    const text = readFileSync(file, 'utf8')
    rmSync(file)
    return text
  } catch {
    return null
  }
}

function holderIsAlive(lock: string): boolean {
  try {
    const holder = readFileSync(lock, 'utf8')
    return holder === identityOf(Number(holder.split(' ')[0]))
  } catch {
    return false
  }
}

/** A number and the moment of its start: numbers of ended processes are given out again. */
function identityOf(pid: number): string {
  const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
  return `${pid} ${stat.slice(stat.lastIndexOf(')') + 2).split(' ')[19]}`
}
