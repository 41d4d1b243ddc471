import { readFileSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** Ubuntu says here whether it keeps the kernel's namespaces from programs that it doesn't know. */
const RESTRICTION = '/proc/sys/kernel/apparmor_restrict_unprivileged_userns'

/**
 * What Electron's own program has to be told where Chromium's sandbox can't work, since it ends at once otherwise: for
 * root, and where the kernel's namespaces are kept from it and `chrome-sandbox` isn't root's, as npm never makes it.
 */
export function sandboxArguments(electron, { uid = process.getuid?.(), restriction = RESTRICTION } = {}) {
  const works =
    uid !== 0 && (!isRestricted(restriction) || isRoots(join(dirname(electron), 'chrome-sandbox')))
  return works ? [] : ['--no-sandbox']
}

function isRestricted(restriction) {
  try {
    return readFileSync(restriction, 'utf8').trim() === '1'
  } catch {
    return false
  }
}

function isRoots(program) {
  const { uid, mode } = statSync(program, { throwIfNoEntry: false }) ?? {}
  return uid === 0 && (mode & 0o7777) === 0o4755
}
