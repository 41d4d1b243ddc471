import { existsSync, readFileSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { insist, replaceFile } from '../files'

const FORMER = 'tovik.db'
const CURRENT = 'ravvel.db'

/** The database comes last: as long as it has its former name, a rename that broke off is taken up again. */
const SUFFIXES = ['-wal', '-shm', '-journal', '']

/** Takes over the database of installs made under the product's former name. */
export function migrateLegacyStore(dataDir: string, log: (line: string) => void): void {
  const path = (name: string) => join(dataDir, name)
  if (existsSync(path(FORMER)) && !existsSync(path(CURRENT))) {
    for (const suffix of SUFFIXES) {
      const from = path(FORMER + suffix)
      const to = path(CURRENT + suffix)
      if (existsSync(from) && !existsSync(to)) insist(() => renameSync(from, to))
    }
    log(`moved ${FORMER} to ${CURRENT}`)
  }
  renameInMap(path('stores.json'))
}

function renameInMap(path: string): void {
  const map = readStoresMap(path)
  if (!map) return
  const renamed = (file: string) => (file === FORMER ? CURRENT : file)
  const next = {
    ...map,
    device: renamed(map.device),
    people: Object.fromEntries(Object.entries(map.people).map(([person, file]) => [person, renamed(file)])),
  }
  if (JSON.stringify(next) !== JSON.stringify(map)) writeStoresMap(path, next)
}

/** Which database file belongs to this device, and which to each person who has signed in on it. */
export interface StoresMap {
  device: string
  people: Record<string, string>
}

export function readStoresMap(path: string): StoresMap | null {
  try {
    const map = JSON.parse(readFileSync(path, 'utf8'))
    const { device, people } = map
    return [device, ...Object.values(people)].every((file) => typeof file === 'string') ? map : null
  } catch {
    return null
  }
}

export function writeStoresMap(path: string, map: StoresMap): void {
  replaceFile(path, JSON.stringify(map, null, 2))
}
