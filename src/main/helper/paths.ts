import { existsSync } from 'node:fs'
import { join } from 'node:path'

/** Where this copy of the application stands. */
export interface AppPlace {
  platform: string
  packaged: boolean
  /** The packaged resources. */
  resourcesDir: string
  appDir: string
}

const firstExisting = (paths: string[]): string | undefined => paths.find((path) => existsSync(path))

/** The helper's executable; `override` wins untested, and without any file the first place is named all the same. */
export function resolveHelperBinary(place: AppPlace & { override?: string; homeDir: string }): string {
  if (place.override) return place.override
  const paths = helperPaths(place)
  return firstExisting(paths) ?? paths[0]!
}

function helperPaths({ platform, packaged, resourcesDir, appDir, homeDir }: AppPlace & { homeDir: string }) {
  const folder = { win32: 'helper-win', linux: 'helper-linux' }[platform]
  if (folder === undefined) {
    const built = join(homeDir, '.cache/ravvel/helper-build/release/ravvel-helper')
    return packaged ? [join(resourcesDir, '../MacOS/ravvel-helper'), built] : [built]
  }
  const name = platform === 'win32' ? 'ravvel-helper.exe' : 'ravvel-helper'
  const built = ['release', 'debug'].map((kind) => join(appDir, folder, 'target', kind, name))
  // This repository's own helper; one that is built elsewhere wins, as it was put there on purpose.
  built.push(join(appDir, platform === 'linux' ? 'out/helper' : 'out/helper-win', name))
  return packaged ? [join(resourcesDir, name), ...built] : built
}

/** The first of the icons that exists: packaged ones first, then those of a work tree. */
const findIcon = (place: AppPlace, packaged: string[], source: string[]): string | undefined =>
  firstExisting([
    ...(place.packaged ? packaged.map((name) => join(place.resourcesDir, name)) : []),
    ...source.map((name) => join(place.appDir, name)),
  ])

export function resolveWindowIconPath(place: AppPlace): string | undefined {
  if (place.platform !== 'linux') {
    return findIcon(place, ['icon.ico', 'build/icon.ico'], ['build/icon.ico', '../build/icon.ico'])
  }
  return findIcon(
    place,
    ['icons/256x256.png', '256x256.png', 'icons/512x512.png', 'icons/128x128.png'],
    [
      'scripts/linux/icons/256x256.png',
      '../scripts/linux/icons/256x256.png',
      'scripts/linux/icons/512x512.png',
    ],
  )
}

export function resolveTrayIconPath(place: AppPlace): string | undefined {
  if (place.platform !== 'linux') return resolveWindowIconPath(place)
  // Linux status areas draw small icons crisply and blur large ones.
  return findIcon(
    place,
    ['icons/32x32.png', 'icons/64x64.png', '32x32.png', '64x64.png', 'icons/256x256.png'],
    [
      'scripts/linux/icons/32x32.png',
      'scripts/linux/icons/64x64.png',
      '../scripts/linux/icons/32x32.png',
      '../scripts/linux/icons/64x64.png',
      'scripts/linux/icons/256x256.png',
    ],
  )
}
