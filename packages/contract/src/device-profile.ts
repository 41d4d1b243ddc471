/** The synced setting in which every device says what it is, written under its own device id. */
export const DEVICE_PROFILE_KEY = 'device_profile'

const DEVICE_KINDS = ['iphone', 'ipad', 'mac', 'windows', 'linux', 'android-phone', 'android-tablet'] as const
export type DeviceKind = (typeof DEVICE_KINDS)[number]

/** The kind that a stored profile names, or null when it names none that we know. */
export function profileKind(stored: string | null | undefined): DeviceKind | null {
  try {
    const profile: { kind?: unknown } | null = JSON.parse(stored || 'null')
    return DEVICE_KINDS.find((kind) => kind === profile?.kind) ?? null
  } catch {
    return null
  }
}
