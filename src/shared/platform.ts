export type Platform = 'darwin' | 'win32' | 'linux'

/** The running platform: pages hear it from the main process, since they can't ask the system. */
export function thisPlatform(): string {
  const page = (globalThis as { ravvel?: { platform?: string } }).ravvel
  return page?.platform ?? (typeof process === 'undefined' ? 'darwin' : process.platform)
}

/** The name that the service knows this kind of computer by. */
export function desktopDevicePlatform(platform: string): 'macos' | 'windows' | 'linux' | 'other' {
  return platform === 'darwin'
    ? 'macos'
    : platform === 'win32'
      ? 'windows'
      : platform === 'linux'
        ? 'linux'
        : 'other'
}
