import { setTimeout as pause } from 'node:timers/promises'
import type { HelperPermissions } from '@ravvel/contract/helper'
import { once } from '../../once'
import type { System } from '../../system'
import { xSystem } from '../x11/system'
import { WaylandDesktop } from './desktop'
import { install, isCurrent } from './install'
import { WaylandKeys } from './keys'
import { RootKeys } from './root-keys'

/** How long the application's start waits for an answer, which may be up to a person. */
const PATIENCE_MS = 5000

/** A Wayland desktop. X is there, too, for older programs, and goes on doing all that it can. */
export function waylandSystem(): System {
  const x = xSystem()
  const root = new RootKeys()
  const keys = new WaylandKeys(x.keys, root, async () => (await desktop()).closeMenu())
  const desktop = once(async () => WaylandDesktop.open(await x.desktop(), keys, root))

  /** Hearing keys everywhere, and pressing them, is one permission. Without it there are still the windows of X. */
  const permissions = async (): Promise<HelperPermissions> => {
    const known = await x.permissions.now()
    const isMissing = known.inputMonitoring === 'granted' && !(root.isOpen && isCurrent())
    return isMissing ? { ...known, inputMonitoring: 'notDetermined' } : known
  }

  return {
    ...x,
    keys,
    desktop,
    permissions: {
      async now() {
        await Promise.race([root.open(), pause(PATIENCE_MS, null, { ref: false })])
        return permissions()
      },
      async request(permission) {
        const isWanted = permission === 'inputMonitoring' && !((await root.open()) && isCurrent())
        if (isWanted && (await install()) && !(await root.restart()))
          throw new Error('what was installed doesn’t run')
        return { ...(await x.permissions.request(permission)), ...(await permissions()) }
      },
      onChange(listener) {
        const tell = async () => listener(await permissions())
        root.on('change', tell)
        return () => root.off('change', tell)
      },
    },
    async close() {
      root.close()
      await (await desktop().catch(() => null))?.close()
    },
  }
}
