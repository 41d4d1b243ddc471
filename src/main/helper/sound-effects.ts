import type { HelperLink } from './manager'

/** The helper plays the sounds; a person who turns them on hears one at once. */
export async function syncSoundEffectsToHelper(
  helper: Pick<HelperLink, 'call'>,
  enabled: boolean,
  options: { preview?: boolean } = {},
): Promise<void> {
  await helper.call('setSoundEffects', { enabled }).catch(() => undefined)
  if (enabled && options.preview) helper.call('playCue', { kind: 'start' }).catch(() => undefined)
}
