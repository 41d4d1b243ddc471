/*
 * Looks up applications' display names in the .desktop files of the XDG data folders. The first
 * call reads them all into one map, which later calls share, so entries installed afterwards stay
 * unknown to this process. Keys are lowercased on both sides, and the first given key that is
 * known wins.
 */
import { readdir, readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'

let names: Promise<Map<string, string>> | null = null

/** Answers an application's name as the desktop's menu shows it, given how its windows or its program are called. */
export async function appName(...keys: string[]): Promise<string | undefined> {
  // Set before the await, so overlapping calls share one reading.
  names ??= readNames()
  const known = await names
  return keys.map((key) => known.get(key.toLowerCase())).find(Boolean)
}

async function readNames(): Promise<Map<string, string>> {
  const { XDG_DATA_HOME, XDG_DATA_DIRS } = process.env
  const home = XDG_DATA_HOME || join(homedir(), '.local/share')
  const shared = (XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':')
  const found = new Map<string, string>()
  // The person's own entries count before the system's.
  for (const folder of [home, ...shared].map((data) => join(data, 'applications'))) {
    const files = (await readdir(folder).catch(() => [])).filter((file) => file.endsWith('.desktop'))
    const entries = await Promise.all(
      files.map((file) => readFile(join(folder, file), 'utf8').catch(() => '')),
    )
    for (const [index, entry] of entries.entries()) {
      // Translated lines such as Name[de]= don't match.
      const name = /^Name=(.+)$/m.exec(entry)?.[1]
      if (!name || /^NoDisplay=true$/m.test(entry)) continue
      const windowKind = /^StartupWMClass=(.+)$/m.exec(entry)?.[1]
      // Without a StartupWMClass, firefox.desktop is known as "firefox" only.
      for (const key of [windowKind, files[index]!.replace(/\.desktop$/, '')]) {
        if (key && !found.has(key.toLowerCase())) found.set(key.toLowerCase(), name)
      }
    }
  }
  return found
}
