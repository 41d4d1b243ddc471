import type { PlaceRules } from '../app'

export interface ListenPlace {
  /** The open one. */
  item: string | null
  /** Whether the open item starts to play by itself. */
  autoplay: boolean
  /** Counts the requests for the dialog that adds something; the screen sets it back once it has opened it. */
  addToListen: number
}

/** A link names an item, with `play:` before it one to play at once; `add` asks for something new. */
export const listenPlace: PlaceRules<ListenPlace> = {
  start: { item: null, autoplay: false, addToListen: 0 },
  enter({ addToListen }, link) {
    if (link === 'add') return { item: null, autoplay: false, addToListen: addToListen + 1 }
    const autoplay = link?.startsWith('play:') ?? false
    return { item: autoplay ? link!.slice('play:'.length) : link, autoplay, addToListen }
  },
}
