/*
 * Reads the state of the first lid that the kernel lists; a missing folder or failed read gives
 * undefined.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

const LID_FOLDER = '/proc/acpi/button/lid'

/** Undefined on a computer without a lid. */
export function isLidClosed(): boolean | undefined {
  try {
    const [lid] = readdirSync(LID_FOLDER)
    return lid ? readFileSync(join(LID_FOLDER, lid, 'state'), 'utf8').includes('closed') : undefined
  } catch {
    return undefined
  }
}
