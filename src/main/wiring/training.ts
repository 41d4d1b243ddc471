import type { Training } from '../channels/settings'

/** Nobody can choose yet whether the service may learn from their dictations. */
export const noTraining: Training = {
  value: true,
  noLog: false,
  unavailable: true,
  load: async () => true,
  save: async () => {},
}
