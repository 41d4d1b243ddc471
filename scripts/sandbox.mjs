import { readFileSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'

/**
 * Where a system says that it keeps the kernel's namespaces from programs: Ubuntu from those that it doesn't know,
 * hardened kernels of Debian and Arch from all but root's.
 */
const RESTRICTIONS = {
  '/proc/sys/kernel/apparmor_restrict_unprivileged_userns': '1',
  '/proc/sys/kernel/unprivileged_userns_clone': '0',
  '/proc/sys/user/max_user_namespaces': '0',
}

/**
 * What Electron's own program has to be told where Chromium's sandbox can't work, since it ends at once otherwise: for
 * root, and where the kernel's namespaces are kept from it and `chrome-sandbox` isn't root's, as npm never makes it.
 */
export function sandboxArguments(electron, { uid = process.getuid?.(), restrictions = RESTRICTIONS } = {}) {
  const works =
    uid !== 0 &&
    (!Object.entries(restrictions).some(says) || isRoots(join(dirname(electron), 'chrome-sandbox')))
  return works ? [] : ['--no-sandbox']
}

function says([file, value]) {
  try {
    return readFileSync(file, 'utf8').trim() === value
  } catch {
    return false
  }
}

function isRoots(program) {
  const { uid, mode } = statSync(program, { throwIfNoEntry: false }) ?? {}
  return uid === 0 && (mode & 0o7777) === 0o4755
}
