import type { PlaceRules } from '../app'

export interface ListenPlace {
  /** The open one. */
  item: string | null
  /** Whether the open item starts to play by itself. */
  autoplay: boolean
  /** Counts the requests for the dialog that adds something; the screen sets it back once it has opened it. */
  addToListen: number
  /** Why the last thing that was asked for didn't come about. */
  error: string | null
}

/**
 * A link names an item, with `play:` before it one to play at once; `add` asks for something new. After `refused:` it
 * says why a file that was opened with the application isn't here.
 */
export const listenPlace: PlaceRules<ListenPlace> = {
  start: { item: null, autoplay: false, addToListen: 0, error: null },
  enter(own, link) {
    const none = { ...own, item: null, autoplay: false, error: link === null ? own.error : null }
    if (link === 'add') return { ...none, addToListen: own.addToListen + 1 }
    const [, what, rest] = link?.match(/^(play|refused):(.*)/s) ?? []
    if (what === 'refused') return { ...none, error: rest! }
    return { ...none, item: rest ?? link, autoplay: what === 'play' }
  },
  leave: (own) => ({ ...own, error: null }),
}
