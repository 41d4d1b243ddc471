import type { PlaceRules } from '../app'

export interface HomePlace {
  /** Counts how often it was asked to open the dialog that shares the figures. */
  share: number
  /** Whether the invitation to the mobile application lies over the window. */
  mobile: boolean
}

export const homePlace: PlaceRules<HomePlace> = {
  start: { share: 0, mobile: false },
  openForTest: (own, what) => ({ share: own.share + (what === 'share' ? 1 : 0), mobile: what === 'mobile' }),
}
