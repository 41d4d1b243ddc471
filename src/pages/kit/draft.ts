import { useReducer, useState } from 'react'
import { readStored, writeStored } from './storage'

/** What is typed in a field that somebody has to send or save. It stands there again whenever the field does. */
export interface Draft<Value> {
  /** The latest, also before it is drawn. */
  readonly value: Value
  /** It was typed when the field stood here before. */
  old: boolean
  write: (value: Value) => void
  /** It was sent or saved, or the person gave it up. */
  drop: () => void
}

const KEY = 'ravvel.typed'
let owner: string | null = null
let drafts = new Map<string, unknown>()

/** `name` is the field's own, also among those of other notes and items. */
export function useDraft<Value>(name: string, start: Value): Draft<Value> {
  const [, drawAgain] = useReducer((times: number) => times + 1, 0)
  const [old] = useState(() => drafts.has(name))
  return {
    get value() {
      return drafts.has(name) ? (drafts.get(name) as Value) : start
    },
    old,
    write(value) {
      if (value === start) drafts.delete(name)
      else drafts.set(name, value)
      drawAgain()
    },
    drop() {
      drafts.delete(name)
      drawAgain()
    },
  }
}

/** Each person finds their own, also after a restart, and nobody else’s. */
export function showDraftsOf(person: string | null): void {
  if (person === owner) return
  owner = person
  drafts = new Map(person ? storedFor(person) : [])
}

function storedFor(person: string): [string, unknown][] {
  try {
    const stored = JSON.parse(readStored(KEY) ?? 'null')
    if (stored?.person === person) return stored.drafts
  } catch {
    // It goes, like those of somebody else.
  }
  writeStored(KEY, null)
  return []
}

export function storeDrafts(): void {
  if (owner) writeStored(KEY, drafts.size ? JSON.stringify({ person: owner, drafts: [...drafts] }) : null)
}
