import { wayTo } from './proxy'
import { refuseBeforeReady } from './ready'

/** Pages ask for no permission here: Chromium is started so that it refuses them all. */
class Session {
  setPermissionRequestHandler(
    _handler: Parameters<Electron.Session['setPermissionRequestHandler']>[0],
  ): void {}
  setPermissionCheckHandler(_handler: Parameters<Electron.Session['setPermissionCheckHandler']>[0]): void {}
  resolveProxy = async (url: string): Promise<string> => wayTo(url)
}

const only = new Session()

function openSession(): Session {
  refuseBeforeReady('Session can only be received when app is ready')
  return only
}

export const session = {
  get defaultSession() {
    return openSession()
  },
  /** All requests of the application go the same way. */
  fromPartition: (_partition: string, _options?: Electron.FromPartitionOptions) => openSession(),
}
