/*
 * Takes one snapshot of the process table, follows parent links down from this process and reports
 * the memory of those that `typeOf` recognises. Processes may end while this runs, so both readers
 * of `/proc` put up with files that have gone.
 */
import { readdirSync, readFileSync } from 'node:fs'

const PAGE = 4

/** The memory of this process and of everything it started that belongs to Chromium, read from `/proc`. */
export function processMetrics() {
  const all = readProcesses()
  const ours = [process.pid]
  // The loop also visits what it appends, which is how grandchildren are found: with 10 starting
  // 20 and 20 starting 30, the list grows from [10] to [10, 20, 30].
  for (const pid of ours) ours.push(...all.filter(({ parent }) => parent === pid).map((child) => child.pid))
  return all
    .filter(({ pid }) => ours.includes(pid))
    .map(({ pid, command }) => ({ pid, command, type: typeOf(pid, command) }))
    .filter((it) => it.type !== undefined)
    .map(({ pid, type }) => ({ pid, type, memory: { workingSetSize: residentPages(pid) * PAGE } }))
}

/** Chromium's own main process is a helper of this one. */
function typeOf(pid: number, command: string): 'Browser' | 'Tab' | 'GPU' | 'Utility' | undefined {
  if (pid === process.pid) return 'Browser'
  const [, type] = /--type=([\w-]+)/.exec(command) ?? []
  if (type === 'renderer') return 'Tab'
  if (type === 'gpu-process') return 'GPU'
  // Any other `--type` counts as a utility; a helper with neither switch gets `undefined` and is
  // left out.
  return type || command.includes('--remote-debugging-pipe') ? 'Utility' : undefined
}

function readProcesses() {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((name) => {
      try {
        const stat = readFileSync(`/proc/${name}/stat`, 'utf8')
        // The program's name stands in brackets and may itself hold spaces or brackets, so fields
        // are counted after the last one: `12 (a b) S 7` leaves `S 7`, and the parent is 7.
        const parent = Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[1])
        return [{ pid: Number(name), parent, command: readFileSync(`/proc/${name}/cmdline`, 'utf8') }]
      } catch {
        return []
      }
    })
}

function residentPages(pid: number): number {
  try {
    // The second field is the resident set, counted in pages.
    return Number(readFileSync(`/proc/${pid}/statm`, 'utf8').split(' ')[1])
  } catch {
    return 0
  }
}
