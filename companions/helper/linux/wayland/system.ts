import type { HelperPermissions } from '@ravvel/contract/helper'
import { once } from '../../once'
import type { System } from '../../system'
import { xSystem } from '../x11/system'
import { WaylandDesktop } from './desktop'
import { hasEars, isAtComputer } from './devices'
import { install, openHands } from './install'
import { WaylandKeys } from './keys'
import { PlayedKeyboard } from './uinput'

/** A Wayland desktop. X is there, too, for older programs, and goes on doing all that it can. */
export function waylandSystem(): System {
  const x = xSystem()
  const keyboard = new PlayedKeyboard()
  const keys = new WaylandKeys(x.keys, keyboard, async () => (await desktop()).closeMenu())
  const desktop = once(async () => WaylandDesktop.open(await x.desktop(), keys, keyboard))
  const prepare = once(async () => {
    if (hasEars() && !isAtComputer()) await openHands()
  })

  /** Hearing keys everywhere, and pressing them, is one permission. Without it there are still the windows of X. */
  const permissions = async (): Promise<HelperPermissions> => {
    await prepare()
    const known = await x.permissions.now()
    const isAsked = known.inputMonitoring !== 'granted' || (hasEars() && isAtComputer())
    return isAsked ? known : { ...known, inputMonitoring: 'notDetermined' }
  }

  return {
    ...x,
    keys,
    desktop,
    permissions: {
      ...x.permissions,
      now: permissions,
      async request(permission) {
        if (permission === 'inputMonitoring' && (await install())) await keys.listenEverywhere()
        return { ...(await x.permissions.request(permission)), ...(await permissions()) }
      },
    },
    async close() {
      await (await desktop().catch(() => null))?.close()
    },
  }
}
