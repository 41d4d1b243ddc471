import { app } from 'electron'

const SWITCH = 'password-store'

/**
 * Chromium looks for a key ring only on desktops that it knows by name. On others, such as Sway or MATE, it is GNOME's if
 * there is one; without it, people would have to sign in at every start. KDE has its own, in several versions.
 */
export function lookForKeyRing(): void {
  const { platform, env } = process
  const isKde = env.XDG_CURRENT_DESKTOP?.split(':').includes('KDE') || Boolean(env.KDE_FULL_SESSION)
  if (platform !== 'linux' || isKde || app.commandLine.hasSwitch(SWITCH)) return
  app.commandLine.appendSwitch(SWITCH, 'gnome-libsecret')
}
