import { ravvel } from './bridge'
import { useLive } from './live'

/** The person's settings; `take` is for what `ravvel.settings.set` answers. */
export const useSettings = () => useLive(ravvel.settings.get, { pushes: ravvel.settings.onChanged })
