/*
 * Finds well-known folders from the environment, the home folder and the `user-dirs.dirs` file
 * among the person's settings. That file is read anew for each personal folder asked for, so a
 * change to it counts without a restart.
 */
import { readFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'

/** The folders of the person who runs the application, as freedesktop.org lays them out. */
const PERSONAL: Record<string, [variable: string, folder: string]> = {
  desktop: ['XDG_DESKTOP_DIR', 'Desktop'],
  documents: ['XDG_DOCUMENTS_DIR', 'Documents'],
  downloads: ['XDG_DOWNLOAD_DIR', 'Downloads'],
  music: ['XDG_MUSIC_DIR', 'Music'],
  pictures: ['XDG_PICTURES_DIR', 'Pictures'],
  videos: ['XDG_VIDEOS_DIR', 'Videos'],
}

/** Answers a well-known folder; none for a name that isn't one. */
export function knownPath(name: string): string | undefined {
  // An empty variable counts as unset, too.
  const config = process.env.XDG_CONFIG_HOME || path.join(homedir(), '.config')
  const plain: Record<string, string> = {
    home: homedir(),
    appData: config,
    temp: tmpdir(),
    exe: process.execPath,
  }
  const personal = PERSONAL[name]
  return personal ? chosenFolder(config, ...personal) : plain[name]
}

function chosenFolder(config: string, variable: string, folder: string): string {
  const line = readIfThere(path.join(config, 'user-dirs.dirs')).match(new RegExp(`^${variable}="(.+)"`, 'm'))
  // With `XDG_MUSIC_DIR="$HOME/Sounds"` and the home `/home/me`, this gives `/home/me/Sounds`. A
  // file that can't be read counts as empty, which leads to the default folder.
  return line ? line[1]!.replace('$HOME', homedir()) : path.join(homedir(), folder)
}

function readIfThere(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}
