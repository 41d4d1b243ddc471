import type { PublicSettings, SettingsPatch } from '../../shared/records/settings'
import { analytics } from './analytics'
import { ravvel } from './bridge'
import { type Live, useLive } from './live'

export interface LiveSettings extends Live<PublicSettings> {
  /** Changes the given fields; answers the record as it is then. A control moves once the change is stored. */
  save: (patch: SettingsPatch) => Promise<PublicSettings>
}

/** The person's settings, as every window shows them. */
export function useSettings(): LiveSettings {
  const live = useLive(ravvel.settings.get, { pushes: ravvel.settings.onChanged })
  return {
    ...live,
    async save(patch) {
      const saved = await ravvel.settings.set(patch)
      live.take(saved)
      analytics.settingsChanged(patch)
      return saved
    },
  }
}
