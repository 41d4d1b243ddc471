/*
 * Answers by looking at the disk: `zoomPlaces` lists the candidate paths of a platform, and the
 * first that exists settles it. Platform, environment, home and the look itself are parameters, so
 * each case can be tried on any machine.
 */
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

/** Whether Zoom's own application can take a meeting's link. */
export function isZoomAppInstalled(
  platform: string = process.platform,
  env: NodeJS.ProcessEnv = process.env,
  home = homedir(),
  exists = existsSync,
): boolean {
  return zoomPlaces(platform, env, home).some((path) => exists(path))
}

function zoomPlaces(platform: string, env: NodeJS.ProcessEnv, home: string): string[] {
  if (platform === 'darwin') return ['/Applications/zoom.us.app', join(home, 'Applications/zoom.us.app')]
  if (platform === 'win32') {
    const programs = env.LOCALAPPDATA && join(env.LOCALAPPDATA, 'Programs')
    const folders = [env.APPDATA, env.ProgramFiles, env['ProgramFiles(x86)'], programs]
    // Unset variables go first, because `join` throws on undefined. With just APPDATA set, one
    // candidate is left.
    return folders.filter((folder) => folder).map((folder) => join(folder!, 'Zoom/bin/Zoom.exe'))
  }
  if (platform !== 'linux') return []
  const flatpak = 'flatpak/exports/bin/us.zoom.Zoom'
  return [
    '/usr/bin/zoom',
    '/opt/zoom/zoom',
    '/snap/bin/zoom-client',
    join('/var/lib', flatpak),
    join(home, '.local/share', flatpak),
  ]
}
