/*
 * Looks for Zoom's application at fixed paths: `PLACES` makes the candidates for a platform from
 * its environment and home folder, and one that exists is enough. A platform without an entry has
 * no candidates, which gives false.
 */
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

type Env = Record<string, string | undefined>

const FLATPAK = 'flatpak/exports/bin/us.zoom.Zoom'

const PLACES: Partial<Record<string, (env: Env, home: string) => string[]>> = {
  darwin: (_, home) => ['/Applications/zoom.us.app', join(home, 'Applications/zoom.us.app')],
  win32: (env) => {
    const folders = [env.APPDATA, env.ProgramFiles, env['ProgramFiles(x86)']]
    const own = env.LOCALAPPDATA && join(env.LOCALAPPDATA, 'Programs')
    // The empty list drops a folder whose variable is unset, as `join` would throw on undefined.
    return [...folders, own].flatMap((folder) => (folder ? join(folder, 'Zoom/bin/Zoom.exe') : []))
  },
  linux: (_, home) => [
    '/usr/bin/zoom',
    '/opt/zoom/zoom',
    '/snap/bin/zoom-client',
    join('/var/lib', FLATPAK),
    join(home, '.local/share', FLATPAK),
  ],
}

/** Whether Zoom's own application is there, which opens its links better than the browser. */
export const isZoomAppInstalled = (
  platform: string = process.platform,
  env: Env = process.env,
  home = homedir(),
  exists = existsSync,
): boolean => (PLACES[platform]?.(env, home) ?? []).some(exists)
