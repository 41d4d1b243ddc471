/** Pages ask for no permission here: Chromium is started so that it refuses them all. */
class Session {
  setPermissionRequestHandler(
    _handler: Parameters<Electron.Session['setPermissionRequestHandler']>[0],
  ): void {}
  setPermissionCheckHandler(_handler: Parameters<Electron.Session['setPermissionCheckHandler']>[0]): void {}
}

export const session = { defaultSession: new Session() }
