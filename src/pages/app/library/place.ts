import type { PlaceRules } from '../app'

/** The dictionary, the snippets and the styles each show one list, and start afresh whenever they open. */
export const libraryPlace: PlaceRules<object> = { start: {} }
