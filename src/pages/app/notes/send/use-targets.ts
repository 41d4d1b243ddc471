import type { ConnectionProvider, SendTargets } from '@ravvel/contract/notes'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { ravvel } from '../../../kit/bridge'
import { onWindowFocus } from '../../../kit/live'

export type Target = SendTargets['targets'][number]

const SEARCH_AFTER_MS = 300

/** HubSpot has too many contacts to list them all: it finds them itself. */
const searchesItself = (provider: ConnectionProvider) => provider === 'hubspot'

const plain = (text: string) => text.trim().toLocaleLowerCase().replace(/^#/, '')

/** The connection to a tool, and its places that fit what the person looks for. */
export function useTargets(provider: ConnectionProvider) {
  const [phase, setPhase] = useState<'loading' | 'connect' | 'pick'>('loading')
  const [team, setTeam] = useState<string | null>(null)
  const [targets, setTargets] = useState<Target[]>([])
  const [chosen, setChosen] = useState<Target | null>(null)
  const [query, setQuery] = useState('')
  const [error, setError] = useState<string | null>(null)
  /** Of the newest question to the service: an older one's answer comes too late. */
  const newest = useRef(0)

  async function load(): Promise<void> {
    const mine = ++newest.current
    const isLate = () => mine !== newest.current
    const answer = await ravvel.notes.connections()
    if (isLate()) return
    if (!answer.ok) return setError(answer.message)
    const connection = answer.list.connections.find((it) => it.provider === provider)
    if (!connection?.connected) return setPhase('connect')
    const found = await ravvel.notes.sendTargets(provider, query.trim() || undefined)
    if (isLate()) return
    setTeam(connection.team)
    setPhase('pick')
    setError(found.ok ? null : found.message)
    if (!found.ok) return
    setTargets(found.targets)
    // What the person has picked stays picked.
    setChosen((it) => it ?? found.targets.find(({ id }) => id === connection.lastTarget?.id) ?? null)
  }
  const loadNow = useEffectEvent(() => void load().catch((failure: Error) => setError(failure.message)))
  useEffect(() => loadNow(), [])
  // The person connects the tool in the browser, and comes back.
  useEffect(() => (phase === 'connect' ? onWindowFocus(() => loadNow()) : undefined), [phase])

  const find = useEffectEvent(async (wanted: string) => {
    const mine = ++newest.current
    const found = await ravvel.notes.sendTargets(provider, wanted).catch(() => null)
    if (found?.ok && mine === newest.current) setTargets(found.targets)
  })
  const isFirst = useRef(true)
  useEffect(() => {
    if (isFirst.current) {
      isFirst.current = false
      return
    }
    if (!searchesItself(provider)) return
    const timer = setTimeout(() => find(query.trim()), SEARCH_AFTER_MS)
    return () => clearTimeout(timer)
  }, [provider, query])

  const shown = searchesItself(provider)
    ? targets
    : targets.filter(({ name }) => plain(name).includes(plain(query)))
  return {
    phase,
    team,
    shown,
    query,
    setQuery,
    error,
    setError,
    /** Only what shows can be sent to. */
    chosen: shown.find(({ id }) => id === chosen?.id) ?? null,
    choose: setChosen,
    async connect() {
      const answer = await ravvel.notes.connect(provider)
      setError(answer.ok ? null : answer.message)
    },
    async disconnect() {
      const answer = await ravvel.notes.disconnect(provider)
      setError(answer.ok ? null : answer.message)
      if (!answer.ok) return
      newest.current++
      setChosen(null)
      setPhase('connect')
    },
  }
}
