export type PermissionName = 'accessibility' | 'inputMonitoring' | 'postEvents' | 'microphone'
export type PermissionState = 'unknown' | 'granted' | 'denied' | 'notDetermined' | 'restricted'
export type Permissions = Record<PermissionName, PermissionState>
