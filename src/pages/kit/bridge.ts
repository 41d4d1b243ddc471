import type { Bridge } from '../../shared/bridge'

declare global {
  interface Window {
    ravvel: Bridge
  }
}

/** The one way from a page to the main process. */
export const ravvel = window.ravvel
