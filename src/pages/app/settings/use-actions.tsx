import { useState } from 'react'
import type { Refusal, Result } from '../../../shared/records/result'

/** How something that the person asked for has ended. */
interface Outcome {
  sentence: string
  failed: boolean
}

export interface Actions {
  /** The last outcome worth a sentence. */
  outcome: Outcome | null
  isBusy: (name: string) => boolean
  /**
   * Answers null when it was refused, which the outcome then says; so does `failure` when nothing answered. One that
   * is still out isn't asked for again.
   */
  run: <Extra>(
    name: string,
    act: () => Promise<Result<Extra>>,
    failure: string,
  ) => Promise<({ ok: true } & Extra) | null>
  say: (sentence: string) => void
}

/** What can be done on a page, by name, with one line for how it went. */
export function useActions(): Actions {
  const [busy, setBusy] = useState<readonly string[]>([])
  const [outcome, setOutcome] = useState<Outcome | null>(null)
  return {
    outcome,
    isBusy: (name) => busy.includes(name),
    async run(name, act, failure) {
      if (busy.includes(name)) return null
      setBusy((all) => [...all, name])
      setOutcome(null)
      const answer = await act().catch((): Refusal => ({ ok: false, message: failure }))
      setBusy((all) => all.filter((it) => it !== name))
      if (answer.ok) return answer
      setOutcome({ sentence: answer.message || failure, failed: !answer.cancelled })
      return null
    },
    say: (sentence) => setOutcome({ sentence, failed: false }),
  }
}

export const OutcomeLine = ({ of: { outcome }, test }: { of: Actions; test: string }) => (
  <p
    role={outcome?.failed === false ? 'status' : 'alert'}
    className={outcome?.failed === false ? 'settings-note' : 'settings-problem'}
    data-test={test}
  >
    {outcome?.sentence}
  </p>
)
