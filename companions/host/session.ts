import { wayTo } from './proxy'

/** Pages ask for no permission here: Chromium is started so that it refuses them all. */
class Session {
  setPermissionRequestHandler(
    _handler: Parameters<Electron.Session['setPermissionRequestHandler']>[0],
  ): void {}
  setPermissionCheckHandler(_handler: Parameters<Electron.Session['setPermissionCheckHandler']>[0]): void {}
  resolveProxy = async (url: string): Promise<string> => wayTo(url)
}

const defaultSession = new Session()

export const session = {
  defaultSession,
  /** All requests of the application go the same way. */
  fromPartition: (_partition: string, _options?: Electron.FromPartitionOptions) => defaultSession,
}
