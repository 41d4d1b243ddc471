/** What an action that can be refused answers; `message` is a sentence that the page shows as it is. */
export type Result<Extra = unknown> = ({ ok: true } & Extra) | Refusal

export interface Refusal {
  ok: false
  message: string
  /** The person thought better of it, as by closing a file dialog: nothing went wrong. */
  cancelled?: true
}
