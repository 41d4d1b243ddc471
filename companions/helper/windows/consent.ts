import type { HelperPermission } from '@ravvel/contract/helper'
import type { MicrophoneUser } from '../system'
import { bundleIdOf, packageFamilyOf, processes } from './desktop/processes'
import { COMPUTER, PERSON, readNumber, readText, subkeys } from './native/registry'

/** Where Windows keeps who may use the microphone, and who does. */
export const MICROPHONE_CONSENT =
  'Software\\Microsoft\\Windows\\CurrentVersion\\CapabilityAccessManager\\ConsentStore\\microphone'
/** Ordinary programs, as against those from the store. */
const PROGRAMS = `${MICROPHONE_CONSENT}\\NonPackaged`

const isOff = (root: number, path: string) => readText(root, path, 'Value') === 'Deny'

/** The switches in Windows' privacy settings: one for the computer, one for the person, one for ordinary programs. */
export function microphonePermission(): HelperPermission {
  if (isOff(COMPUTER, MICROPHONE_CONSENT)) return 'restricted'
  return isOff(PERSON, MICROPHONE_CONSENT) || isOff(PERSON, PROGRAMS) ? 'denied' : 'granted'
}

/** Which programs listen to a microphone. Windows notes when each began and when it ended, which is never until then. */
export function microphoneUsers(): MicrophoneUser[] {
  const isListening = (path: string) => readNumber(PERSON, path, 'LastUsedTimeStop') === 0n
  const programs = subkeys(PERSON, PROGRAMS).filter((name) => isListening(`${PROGRAMS}\\${name}`))
  const families = subkeys(PERSON, MICROPHONE_CONSENT).filter((name) =>
    isListening(`${MICROPHONE_CONSENT}\\${name}`),
  )
  if (programs.length + families.length === 0) return []
  const running = processes()
  return [
    // A program's path, with "#" for each backslash. One that crashed has never ended, but runs no more.
    ...programs.map((name) =>
      running.find(({ bundleId }) => bundleId === bundleIdOf(name.replaceAll('#', '\\'))),
    ),
    ...families.map((name) => running.find(({ pid }) => packageFamilyOf(pid) === name)),
  ].flatMap((program) =>
    program ? [{ id: String(program.pid), pid: program.pid, executable: program.bundleId }] : [],
  )
}
