/**
 * Types the two lists that languages.test.ts takes from languages.mjs.
 */
export const SMALL_WINDOWS: string[]
export const SMALL_TEXTS: string[]
