import { EventEmitter } from 'node:events'
import type { HelperPermission, HelperPermissions } from '@ravvel/contract/helper'
import { once } from '../../once'
import type { Permissions, System } from '../../system'
import { isLidClosed } from '../lid'
import { apps } from '../processes'
import { soundServer } from '../sound'
import { XDesktop } from './desktop'
import { XKeys } from './keys'

/** A desktop of the X Window System. */
export function xSystem() {
  const ends = new EventEmitter<{ end: [] }>()
  const desktop = once(async () => {
    const opened = await XDesktop.open(keys)
    opened.display.onClose(() => ends.emit('end'))
    return opened
  })
  const keys = new XKeys(async () => (await desktop()).display)

  /** Hearing keys and sending them is one thing on X11: whoever may open the display may do both. */
  const now = async (): Promise<HelperPermissions> => {
    const state = await desktop().then<HelperPermission, HelperPermission>(
      () => 'granted',
      () => 'restricted',
    )
    return { accessibility: state, inputMonitoring: state, postEvents: state, microphone: 'granted' }
  }
  const permissions: Permissions = {
    now,
    // The sound server lets every application of the person's hear what the computer plays.
    request: async (permission) => ({
      ...(await now()),
      ...(permission === 'systemAudio' && { systemAudio: 'granted' }),
    }),
    // They never change while we run.
    onChange: () => () => {},
  }

  return {
    desktop,
    keys,
    sound: soundServer,
    apps,
    permissions,
    isLidClosed,
    onEnd(listener) {
      ends.on('end', listener)
      return () => ends.off('end', listener)
    },
    async close() {
      await (await desktop().catch(() => null))?.close()
    },
    end: () => process.exit(),
  } satisfies System
}
