/*
 * Joins keys, sound, clipboard and desktop into the one system that the helper works with. A
 * thread of its own reports what Windows tells; its messages are sorted here into news of the
 * microphone, the state of the lid and what the clipboard must hear. The last known lid and
 * microphone states live in the closure.
 */
import type { HelperPermissions } from '@ravvel/contract/helper'
import type { System } from '../system'
import { microphonePermission } from './consent'
import { quit, running } from './desktop/apps'
import { WindowsClipboard } from './desktop/clipboard'
import type { FromDesk, ToDesk } from './desktop/desk'
import { WindowsDesktop } from './desktop/desktop'
import { WindowsHands } from './desktop/hands'
import { WindowsKeys } from './keys/keys'
import { Thread } from './native/thread'
import { WindowsSound } from './sound/sound'

export function windowsSystem(): System {
  // Undefined until the thread has told it for the first time.
  let isLidClosed: boolean | undefined
  let microphone = microphonePermission()
  const permissionListeners = new Set<(permissions: HelperPermissions) => void>()
  const keys = new WindowsKeys()
  const sound = new WindowsSound()
  // The listener uses `clipboard`, which is declared only below because it needs the thread.
  // Messages arrive after the thread's id has come, so not before this function has returned.
  const desk = new Thread<ToDesk, FromDesk>('desk', (told) => {
    if (told === 'microphone') {
      sound.noticeUsers()
      // Users of the microphone may change while the permission stays: "granted" before and after
      // ends here, and only the users' listeners have heard of it.
      if (microphone === microphonePermission()) return
      microphone = microphonePermission()
      for (const tell of permissionListeners) tell(permissions())
    } else if ('isLidClosed' in told) {
      isLidClosed = told.isLidClosed
    } else {
      clipboard.hear(told)
    }
  })
  const clipboard = new WindowsClipboard(desk)
  const desktop = new WindowsDesktop(new WindowsHands(keys), clipboard)
  return {
    keys,
    sound,
    apps: { running: async (wanted) => running(wanted), quit },
    permissions: {
      now: async () => permissions(),
      // Windows asks nobody: its settings have the switch.
      request: async () => ({ ...permissions(), systemAudio: 'granted' }),
      onChange(listener) {
        permissionListeners.add(listener)
        return () => permissionListeners.delete(listener)
      },
    },
    desktop: async () => desktop,
    isLidClosed: () => isLidClosed,
    // Whoever signs out ends us like every program.
    onEnd: () => () => {},
    async close() {
      // Runs to its end before anything is awaited, so the devices are let go however long the
      // threads take.
      sound.close()
      await Promise.all([keys.close(), desk.stop()])
    },
    // An orderly exit would wait until a program that hangs has answered.
    end: () => process.kill(process.pid),
  }
}

/** Only the microphone has a switch; keys are free to every program. */
const permissions = (): HelperPermissions => ({
  accessibility: 'granted',
  inputMonitoring: 'granted',
  postEvents: 'granted',
  microphone: microphonePermission(),
})
