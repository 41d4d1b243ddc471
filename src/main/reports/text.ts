import { literally } from '@ravvel/contract/patterns'
import type { AppReport } from '@ravvel/contract/reports'

const MAX_MESSAGE = 4000
const MAX_STACK = 40_000
const MAX_ERROR_MESSAGE = 300
const MAX_TOKEN = 48

/** The Windows kernel from which on the system calls itself 11. */
const WINDOWS_11 = 22_000

/** "macOS 15.1", "Windows 11 (10.0.22631)", "Linux 6.1.0". */
export function osName(platform: string, release: string, macVersion?: string): string {
  const names: Record<string, () => string> = {
    darwin: () => `macOS ${(macVersion ?? release).replace(/\.0$/, '')}`,
    win32: () => `Windows ${Number(release.split('.')[2]) >= WINDOWS_11 ? 11 : 10} (${release})`,
    linux: () => `Linux ${release}`,
  }
  return (names[platform]?.() ?? `${platform} ${release}`).slice(0, 60)
}

/** A short word for an area, a code or an error's name. */
function token(text: string, fallback: string): string {
  const word = text.replace(/[^\w.-]+/g, '_').replace(/^_+|_+$/g, '')
  return word.slice(0, MAX_TOKEN) || fallback
}

/** Takes the names of personal folders out of a text. */
export function scrubPaths(text: string, home: string): string {
  let scrubbed = text
  if (home.length > 1) {
    const slashed = home.replaceAll('\\', '/')
    for (const form of [home, slashed, encodeURI(slashed)]) {
      scrubbed = scrubbed.replace(new RegExp(literally(form), 'gi'), '~')
    }
  }
  return (
    scrubbed
      .replace(/\/(Users|home)\/[^/\s:)'"]+/g, '/$1/~')
      // Windows lets a person's folder have blanks in its name; it then ends with the next separator.
      .replace(/([a-z]:[\\/]+users[\\/]+)(?:[^\\/:*?"'<>|()\r\n]+(?=[\\/])|[^\\/\s:)'"]+)/gi, '$1~')
  )
}

const QUOTED = /"[^"\r\n]*"|'[^'\r\n]*'|`[^`\r\n]*`|“[^”\r\n]*”|‘[^’\r\n]*’/g
// Looking back keeps the search linear in a long text without blanks.
const EMAIL = /(?<![^\s@<>()])[^\s@<>()]+@[^\s@<>()]+\.[^\s@<>()]+/g

/** What an error said, without anything that could be the person's own. */
export function scrubMessage(text: string, home: string): string {
  return scrubPaths(text, home)
    .replace(QUOTED, '<q>')
    .replace(EMAIL, '<email>')
    .replace(/\b\d{5,}\b/g, '<n>')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, MAX_ERROR_MESSAGE)
}

/** The frames of a stack, without its first lines, which repeat the message. */
export function scrubStack(stack: string | undefined, home: string): string | undefined {
  const frames = (stack ?? '').split('\n').filter((line) => /^\s+at\s/.test(line))
  return (
    frames
      .map((line) => scrubPaths(line, home))
      .join('\n')
      .slice(0, MAX_STACK) || undefined
  )
}

export interface ReportSource {
  platform: string
  version: string
  os: string
  home: string
}

const APPS: Record<string, AppReport['app']> = { win32: 'windows', linux: 'linux' }

/** `description` is a fixed sentence of ours; only what `error` says has to be scrubbed. */
export function buildReport(
  source: ReportSource,
  kind: AppReport['kind'],
  area: string,
  code: string,
  description: string,
  error?: unknown,
): AppReport {
  const { platform, version, os, home } = source
  const stack = error instanceof Error ? scrubStack(error.stack, home) : undefined
  const message = `${token(area, 'app')}: ${token(code, 'unknown')}: ${description}${detailOf(error, home)}`
  return {
    kind,
    app: APPS[platform] ?? 'mac',
    version: version.slice(0, 40) || '0',
    os: os.slice(0, 60) || 'unknown',
    message: message.slice(0, MAX_MESSAGE),
    ...(stack && { stack }),
  }
}

function detailOf(error: unknown, home: string): string {
  if (error instanceof Error) {
    const message = scrubMessage(error.message, home)
    return ` (${token(error.name, 'Error')}${message && `: ${message}`})`
  }
  return typeof error === 'string' && error ? ` (${scrubMessage(error, home)})` : ''
}
