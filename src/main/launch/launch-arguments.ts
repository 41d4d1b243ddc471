import { existsSync } from 'node:fs'
import { posix, resolve, win32 } from 'node:path'
import { fileURLToPath } from 'node:url'

/** A start at login opens no window. */
export const HIDDEN_FLAG = '--hidden'

const SCHEMES = ['ravvel://', 'ravvel-dev://']

export const isOwnLink = (text: string): boolean => SCHEMES.some((scheme) => text.startsWith(scheme))

export const extractDeepLinkFromArgv = (argv: string[]): string | null => argv.find(isOwnLink) ?? null

/** The PDFs that a launch names; relative paths belong to the folder that it was made from. */
export function extractPdfPathsFromArgv(argv: string[], exists = existsSync, folder?: string): string[] {
  const paths = argv.slice(1).flatMap((argument) => {
    const path = pathOf(argument.trim().replace(/^"(.*)"$/, '$1'))
    if (!path || !/\.pdf$/i.test(path)) return []
    const isRelative = !posix.isAbsolute(path) && !/^([a-z]:[\\/]|\\\\)/i.test(path) && !isAbsoluteHere(path)
    return folder && isRelative ? resolve(folder, path) : path
  })
  return [...new Set(paths)].filter((path) => exists(path))
}

/** What still holds when the application opens again: not what it had to open, nor that it came up unseen. */
export const lastingArguments = (argv: string[]): string[] =>
  argv.slice(1).filter((it) => it !== HIDDEN_FLAG && !isOwnLink(it) && !/\.pdf"?$/i.test(it))

const isAbsoluteHere = (path: string): boolean => process.platform === 'win32' && win32.isAbsolute(path)

function pathOf(argument: string): string | null {
  if (!argument || argument.startsWith('-')) return null
  if (!/^file:/i.test(argument)) return argument
  try {
    return fileURLToPath(argument)
  } catch {
    return null
  }
}

/** How the first window of a start comes up; "none" is no window at all. */
export type WindowMode = 'none' | 'inactive' | 'focus'

export function startupWindowMode(
  override: string | undefined,
  launchedAtLogin: boolean,
  setupDone: boolean,
): WindowMode {
  if (override === 'none' || override === 'inactive' || override === 'focus') return override
  return launchedAtLogin && setupDone ? 'none' : 'focus'
}
