/** Why a recording failed, as the bar tells it: the microphone must be allowed, is off, or can't be had. */
export type MicFailure = 'updating' | 'noMic' | 'micAsk' | 'micOff' | 'diskFull'

export function micFailure(code: string, status?: string): MicFailure {
  // A copy whose files were replaced has lost its permissions until it starts again.
  if (code === 'appUpdated') return 'updating'
  if (code === 'diskFull') return 'diskFull'
  if (code !== 'permissionDenied') return 'noMic'
  return status === 'notDetermined' || status === 'unknown' ? 'micAsk' : 'micOff'
}

/** The microphone's status that a "permissionDenied" names, in a field of its own or in its sentence. */
export function helperPermissionStatus(error: {
  message: string
  fields: Record<string, unknown>
}): string | undefined {
  const { status } = error.fields
  return typeof status === 'string' ? status : /permission is (\w+)/.exec(error.message)?.[1]
}
