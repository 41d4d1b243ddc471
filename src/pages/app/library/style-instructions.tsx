/*
 * Reads the writing instructions a person keeps for each kind of text, lets them be edited with
 * autosave, and shows a sample as the service rewrites it. A single store at module level holds
 * the texts, and useStyleInstructions loads it and redraws the screen when it changes. After a
 * save succeeds, the editor hands the returned text to the store. That gives useStyleTryIt a new
 * key, so the sample is asked for again.
 */
import { STYLE_INSTRUCTIONS_INPUT_MAX } from '@ravvel/contract/styles'
import { useEffect, useId, useRef, useState, useSyncExternalStore } from 'react'
import { localeTag, t } from '../../../shared/i18n'
import type { StyleKind, StyleTone } from '../../../shared/records/library'
import { ravvel } from '../../kit/bridge'
import { Icon } from '../../kit/icons'
import { LoadFailure, Skeleton } from '../../kit/loaded'
import { useSavedField } from '../../kit/saved-field'

interface Instructions {
  byKind: Partial<Record<StyleKind, string>>
  state: 'loading' | 'loaded' | 'failed'
}

/** What the person wrote for each kind. The service keeps it, and the page reads it once. */
class InstructionsStore {
  current: Instructions = { byKind: {}, state: 'loading' }
  private readonly listeners = new Set<() => void>()
  private reading = false

  /** Asks again whenever the screen opens, until it was read. */
  load = async (): Promise<void> => {
    // A failed read passes this check, so the retry button and the next opening both ask again.
    if (this.reading || this.current.state === 'loaded') return
    this.reading = true
    this.set({ state: 'loading' })
    const answer = await ravvel.styleInstructions.list().catch(() => null)
    this.reading = false
    if (!answer?.ok) return this.set({ state: 'failed' })
    const byKind = Object.fromEntries(answer.categories.map((it) => [it.kind, it.instructions]))
    this.set({ byKind, state: 'loaded' })
  }

  keep(kind: StyleKind, instructions: string): void {
    this.set({ byKind: { ...this.current.byKind, [kind]: instructions } })
  }

  /** They belong to whoever is signed in. */
  forget = (): void => this.set({ byKind: {}, state: 'loading' })

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  /**
   * Puts a new object in place instead of changing the old one: useSyncExternalStore compares by
   * identity and would miss a change made inside it.
   */
  private set(change: Partial<Instructions>): void {
    this.current = { ...this.current, ...change }
    for (const listener of [...this.listeners]) listener()
  }
}

const store = new InstructionsStore()

export function useStyleInstructions(personId: string | null): Instructions {
  const person = useRef(personId)
  useEffect(() => {
    // Forgetting has to come before load, which returns at once while the state is still 'loaded'.
    if (person.current !== personId) store.forget()
    person.current = personId
    store.load()
  }, [personId])
  return useSyncExternalStore(store.subscribe, () => store.current)
}

const AUTOSAVE_MS = 900

type Status = 'idle' | 'saving' | 'saved' | 'failed'

/** Draws the editor once the stored text is there: what is typed before would overwrite it. */
export function StyleInstructionsEditor(props: { kind: StyleKind; label: string; from: Instructions }) {
  const { kind, from } = props
  if (from.state === 'loading') return <Skeleton test="style-instructions-loading" />
  if (from.state === 'failed')
    return <LoadFailure message={t('library.style.instructions.loadFailed')} onRetry={store.load} />
  // The key gives each kind an editor of its own, so text, timer and save count never carry over
  // from one tab to another.
  return <Editor key={kind} kind={kind} label={props.label} stored={from.byKind[kind] ?? ''} />
}

function Editor({ kind, label, stored }: { kind: StyleKind; label: string; stored: string }) {
  const [text, setText] = useState(stored)
  const [status, setStatus] = useState<Status>('idle')
  // The last text the service confirmed. It is a ref so that a delayed save compares with the
  // newest value, not with that of the render which set the timer.
  const saved = useRef(stored)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const saves = useRef(0)
  const id = useId()

  const save = async (wanted: string) => {
    // Leaving the field saves at once, so the waiting autosave is dropped. A difference in outer
    // spaces alone sends nothing.
    clearTimeout(timer.current)
    if (wanted.trim() === saved.current.trim()) return
    const mine = ++saves.current
    setStatus('saving')
    const answer = await ravvel.styleInstructions.save(kind, wanted.trim()).catch(() => null)
    if (answer?.ok) {
      saved.current = answer.category.instructions
      store.keep(kind, answer.category.instructions)
    }
    // Only the newest save may set the status: when save 1 answers after save 2 has begun, 1 is
    // not 2 and the status stays as it is.
    if (mine === saves.current) setStatus(answer?.ok ? 'saved' : 'failed')
  }
  useSavedField(text.trim() !== stored.trim(), () => save(text))

  // Untouched text that is already stored shows as saved, while an empty field shows no status.
  const isKept = status === 'idle' && text.trim() !== '' && text.trim() === saved.current.trim()
  return (
    <section className="style-instructions" data-test="style-instructions">
      <header>
        <label htmlFor={id}>{t('library.style.instructions.heading', { kind: label })}</label>
        <SaveStatus status={isKept ? 'saved' : status} />
      </header>
      <textarea
        id={id}
        className="input"
        dir="auto"
        rows={3}
        spellCheck
        // A longer text, written elsewhere, is never cut.
        maxLength={Math.max(STYLE_INSTRUCTIONS_INPUT_MAX, text.length)}
        placeholder={t(`library.style.instructions.placeholder.${kind}`)}
        value={text}
        data-test={`style-instructions-${kind}`}
        onChange={(event) => {
          // The timer needs this value, because `text` in this closure is still the one before the
          // keystroke. Each keystroke starts the wait again: typing at 0 and 500 ms saves at 1400
          // ms.
          const next = event.target.value
          setText(next)
          setStatus('idle')
          clearTimeout(timer.current)
          timer.current = setTimeout(() => save(next), AUTOSAVE_MS)
        }}
        onBlur={() => save(text)}
      />
    </section>
  )
}

const SaveStatus = ({ status }: { status: Status }) => (
  <small role="status" data-test="style-instructions-state" data-state={status}>
    {status === 'saved' && <Icon name="check" size={13} />}
    {status !== 'idle' && t(`library.style.instructions.${status}`)}
  </small>
)

const TRY_MS = 350
const EMOJI_AT_END = /(?:\s*\p{Extended_Pictographic}\uFE0F?)+\s*$/u

/** What the service made of each sample; the newest stands last. */
const tried = new Map<string, string>()

/** The sample as the service writes it with the person's instructions. */
export function useStyleTryIt(
  kind: StyleKind,
  tone: StyleTone,
  sample: string,
  from: Instructions,
): { text: string; updating: boolean } {
  const instructions = (from.byKind[kind] ?? '').trim()
  // The kind stands first because the fallback below looks for earlier results by that prefix.
  const key = [kind, tone, instructions, sample].join('|')
  // The key whose request has ended, whether it succeeded or not, so a failure also ends the
  // updating state.
  const [asked, setAsked] = useState<string | null>(null)
  const isWaiting = instructions !== '' && !tried.has(key)

  useEffect(() => {
    if (!isWaiting) return
    // An answer that comes too late is still stored under its own key; only the redraw is skipped.
    let isOver = false
    const timer = setTimeout(async () => {
      // Emoji at the end are held back from the service and put on again afterwards: "On my way 🙂"
      // sends "On my way", and the answer "On my way!" becomes "On my way! 🙂".
      const emoji = EMOJI_AT_END.exec(sample)?.[0] ?? ''
      const text = sample.slice(0, sample.length - emoji.length)
      const language = localeTag()
      const answer = await ravvel.styleInstructions
        .tryIt({ instructions, text, kind, tone, language })
        .catch(() => null)
      if (answer?.ok) tried.set(key, answer.result.after.trimEnd() + emoji.trimEnd())
      if (!isOver) setAsked(key)
    }, TRY_MS)
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [key, isWaiting, instructions, sample, kind, tone])

  if (!instructions) return { text: sample, updating: false }
  const known = tried.get(key)
  if (known !== undefined) return { text: known, updating: false }
  // Until the answer is there, the newest result for the same kind stands in, or else the plain
  // sample.
  const last = [...tried].findLast(([of]) => of.startsWith(`${kind}|`))?.[1]
  return { text: last ?? sample, updating: asked !== key }
}
