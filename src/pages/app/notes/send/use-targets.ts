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
  const [picked, setPicked] = useState<Target | null>(null)
  /** The place that was used last. */
  const [remembered, setRemembered] = useState<string | null>(null)
  const [query, setQuery] = useState('')
  const [error, setError] = useState<string | null>(null)
  /** Of the newest question to the service: an older one's answer comes too late. */
  const newest = useRef(0)
  /** What the service was last asked to find. */
  const asked = useRef('')

  async function load(): Promise<void> {
    const mine = ++newest.current
    const isLate = () => mine !== newest.current
    const answer = await ravvel.notes.connections()
    if (isLate()) return
    if (!answer.ok) return setError(answer.message)
    const connection = answer.list.connections.find((it) => it.provider === provider)
    if (!connection?.connected) return setPhase('connect')
    asked.current = query.trim()
    const found = await ravvel.notes.sendTargets(provider, asked.current || undefined)
    if (isLate()) return
    setTeam(connection.team)
    setPhase('pick')
    setError(found.ok ? null : found.message)
    if (!found.ok) return
    setTargets(found.targets)
    setRemembered(connection.lastTarget?.id ?? null)
  }
  const loadNow = useEffectEvent(() => void load().catch((failure: Error) => setError(failure.message)))
  useEffect(() => loadNow(), [])
  // The person connects the tool in the browser, and comes back.
  useEffect(() => (phase === 'connect' ? onWindowFocus(() => loadNow()) : undefined), [phase])

  const find = useEffectEvent(async (wanted: string) => {
    const mine = ++newest.current
    asked.current = wanted
    const found = await ravvel.notes.sendTargets(provider, wanted).catch(() => null)
    if (found?.ok && mine === newest.current) setTargets(found.targets)
  })
  useEffect(() => {
    const wanted = query.trim()
    if (phase !== 'pick' || !searchesItself(provider) || wanted === asked.current) return
    const timer = setTimeout(() => find(wanted), SEARCH_AFTER_MS)
    return () => clearTimeout(timer)
  }, [provider, phase, query])

  const shown = searchesItself(provider)
    ? targets
    : targets.filter(({ name }) => plain(name).includes(plain(query)))
  // Until the service has answered, the list still shows what was there before the search.
  const isSearching = searchesItself(provider) && query.trim() !== ''
  const wanted = picked?.id ?? (isSearching ? null : remembered)
  return {
    phase,
    team,
    shown,
    query,
    find(text: string) {
      setQuery(text)
      if (searchesItself(provider)) setPicked(null)
    },
    error,
    setError,
    /** Only what shows can be sent to. */
    chosen: shown.find(({ id }) => id === wanted) ?? null,
    choose: setPicked,
    async connect() {
      const answer = await ravvel.notes.connect(provider)
      setError(answer.ok ? null : answer.message)
    },
    async disconnect() {
      const answer = await ravvel.notes.disconnect(provider)
      setError(answer.ok ? null : answer.message)
      if (!answer.ok) return
      newest.current++
      setPicked(null)
      setPhase('connect')
    },
  }
}
