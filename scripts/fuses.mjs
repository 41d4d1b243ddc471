/** On Linux, the helper runs on the application's own program; the packager has one setting for all systems. */
export function beforePack({ electronPlatformName, packager }) {
  packager.config.electronFuses.runAsNode = electronPlatformName === 'linux'
}
