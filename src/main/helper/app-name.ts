/** The name of a release, or of every other run, which keeps its own data and settings. */
export type AppName = 'Ravvel' | 'Ravvel Dev'

export interface RunningCopy {
  execPath: string
  packaged: boolean
  platform: string
  env: Record<string, string | undefined>
}

export const detectAppName = (copy: RunningCopy): AppName => (isRelease(copy) ? 'Ravvel' : 'Ravvel Dev')

function isRelease({ execPath, packaged, platform, env }: RunningCopy): boolean {
  // On macOS the bundle's folder name decides alone, whatever `packaged` says.
  if (platform === 'darwin') return execPath.includes('/Ravvel.app/')
  if (!packaged) return false
  if (platform === 'win32') return /(^|[\\/])Ravvel\.exe$/i.test(execPath)
  // One match is enough. A running AppImage executes from a temporary mount, so `APPIMAGE` is what
  // names the image file.
  return (
    isReleaseImage(env.APPIMAGE ?? '') ||
    isReleaseImage(execPath) ||
    /^\/opt\/Ravvel(\/|$)/.test(execPath) ||
    (/(^|\/)ravvel$/i.test(execPath) && !/ravvel[-_\s]?dev/i.test(execPath))
  )
}

/**
 * Only the file name may rule an image out: `/home/dev/Ravvel.AppImage` passes,
 * `Ravvel-dev.AppImage` doesn't.
 */
const isReleaseImage = (path: string): boolean => /\.AppImage$/i.test(path) && !/dev[^/]*$/i.test(path)
