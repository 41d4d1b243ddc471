import type { Model } from './fetching.mjs'

/** A model that `npm start` fetches, and what people get with it. */
export interface FetchedModel extends Model {
  /** The folder's name. */
  name: string
  what: string
}

export const MODELS: Record<'speech' | 'voicePrints' | 'voices', FetchedModel>
