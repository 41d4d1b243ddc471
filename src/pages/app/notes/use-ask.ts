import type { AskAcrossAnswer, AskAnswer } from '@ravvel/contract/notes'
import { type RefObject, useEffect, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { Result } from '../../../shared/records/result'
import { ravvel } from '../../kit/bridge'

export interface AskTurn {
  id: number
  question: string
  /** Neither of the two while the answer is awaited. */
  answer: AskAnswer | AskAcrossAnswer | null
  error: string | null
}

/** `window` lies over the page, `full` fills it. */
export type AskView = 'closed' | 'window' | 'full'

/** A conversation about one note or all of them, shared by every place that shows it. */
export interface Ask {
  /** The open note, or the folder; empty for all notes. */
  about: string
  view: AskView
  /** Changes nothing in the conversation: to end it, `clear` it. The question has the focus, also where it showed before. */
  show: (view: AskView) => void
  /** Where the next question is typed. */
  field: RefObject<HTMLTextAreaElement | null>
  turns: AskTurn[]
  /** One question at a time. */
  busy: boolean
  scope: 'note' | 'all'
  /** Begins a new conversation; absent where only all notes can be asked. */
  setScope?: (scope: 'note' | 'all') => void
  /** With `again`, the question takes the place of that turn. */
  ask: (question: string, again?: AskTurn) => void
  clear: () => void
}

interface About {
  /** The open one; without it all notes are asked. */
  note: string | null
  /** Limits a question to all notes to those of a folder. */
  folder?: string
}

export function useAsk({ note, folder }: About, startView: AskView = 'closed'): Ask {
  const [view, setView] = useState(startView)
  const field = useRef<HTMLTextAreaElement>(null)
  const [turns, setTurns] = useState<AskTurn[]>([])
  const [scope, setScope] = useState<Ask['scope']>(note ? 'note' : 'all')
  const count = useRef(0)
  /** The turn whose answer is awaited: known at once, before anything is drawn again. */
  const awaited = useRef<number | null>(null)
  useEffect(
    () => () => {
      awaited.current = null
    },
    [],
  )

  function clear(): void {
    awaited.current = null
    setTurns([])
  }

  async function ask(question: string, again?: AskTurn): Promise<void> {
    if (awaited.current !== null) return
    const id = ++count.current
    awaited.current = id
    const turn: AskTurn = { id, question, answer: null, error: null }
    setTurns((all) => (again ? all.map((it) => (it.id === again.id ? turn : it)) : [...all, turn]))

    const request: Promise<Result<{ answer: AskAnswer | AskAcrossAnswer }>> =
      note && scope === 'note' ? ravvel.notes.ask(note, question) : ravvel.notes.askAll(question, folder)
    const failure = { ok: false, message: t('notes.ask.error.unreachable') } as const
    const reply = await request.catch(() => failure)
    // The conversation went on without this question.
    if (awaited.current !== id) return
    awaited.current = null
    const outcome = reply.ok ? { answer: reply.answer } : { error: reply.message }
    setTurns((all) => all.map((it) => (it.id === id ? { ...it, ...outcome } : it)))
  }

  const busy = turns.some((it) => !it.answer && it.error === null)
  return {
    about: note ?? folder ?? '',
    view,
    show(next) {
      setView(next)
      if (next === view) field.current?.focus()
    },
    field,
    turns,
    busy,
    scope,
    ...(note && {
      setScope(next) {
        if (busy || next === scope) return
        clear()
        setScope(next)
      },
    }),
    ask,
    clear,
  }
}
