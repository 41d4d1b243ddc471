/**
 * The name type and the record's keys follow this list, so a new name needs a state.
 */
export const PERMISSION_NAMES = ['accessibility', 'inputMonitoring', 'postEvents', 'microphone'] as const
export type PermissionName = (typeof PERMISSION_NAMES)[number]
export type PermissionState = 'unknown' | 'granted' | 'denied' | 'notDetermined' | 'restricted'
export type Permissions = Record<PermissionName, PermissionState>
