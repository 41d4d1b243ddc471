/**
 * For an object whose window or page has gone. Electron then still says that it has, and keeps its listeners; any other
 * use is an error. `own` names what the host itself goes on calling.
 */
export function refuseUse(gone: object, own: string[] = []): void {
  const members = Object.getOwnPropertyNames(Object.getPrototypeOf(gone))
  for (const name of [...members, 'webContents', 'mainFrame']) {
    // What the application has put there is no concern of Electron's.
    const isReplaced = members.includes(name) && Object.hasOwn(gone, name)
    if (isReplaced || !(name in gone) || ['constructor', 'isDestroyed', ...own].includes(name)) continue
    Object.defineProperty(gone, name, {
      get() {
        throw new TypeError('Object has been destroyed')
      },
    })
  }
}
