/*
 * Gathers what the Library's screens show into one answer. The stored sets, the recent dictations
 * and two refreshes are awaited together; the refreshes get limited time, and after that the
 * answer is put together from what the store, the learning and the name cache hold. MemberNames
 * keeps names between reads, so an answer can use older ones when the service is slow or fails.
 */
import type { Member } from '@ravvel/contract/workspaces'
import type { AccountView } from '../../shared/records/account'
import type { LibraryView, Source } from '../../shared/records/library'
import { wait } from '../service/wait'
import type { StoreHub } from '../store/hub'
import type { Learning } from './learning'
import { type StoredSets, setKey } from './stored-sets'
import { detectRepeatedSnippets } from './suggestions'

export interface LibraryViewDeps {
  store: StoreHub
  sets: StoredSets
  learning: Pick<Learning, 'refreshAutoIds' | 'hasLearned'>
  workspace(): AccountView['workspace']
  members(workspaceId: string): Promise<Array<Pick<Member, 'personId' | 'name' | 'email'>>>
}

/** The page doesn't wait longer for what only labels its rows. */
const PATIENCE_MS = 1500
/**
 * Only as many dictations as this are searched for snippets to suggest.
 */
const RECENT_DICTATIONS = 500

/** Answers all that the Library's screens show. */
export function libraryReader({ store, sets, learning, workspace, members }: LibraryViewDeps) {
  // Made once per reader, so its names last from one read to the next.
  const names = new MemberNames(members)

  return async (): Promise<LibraryView> => {
    const active = workspace()
    // With a single member, no names are asked for and the answer's names stay empty.
    const team = active && active.memberCount > 1 ? active : null
    // Dictations that can't be listed cost only the suggestions. The refreshes have to come before
    // the answer is built, because hasLearned and names.of are read there without waiting.
    const [recent, learnedWords, learnedSnippets, dismissed] = await Promise.all([
      store.list(RECENT_DICTATIONS).catch(() => []),
      sets.read('learned_words_v1'),
      sets.read('learned_snippets_v1'),
      sets.read('dismissed_snippets_v1'),
      atMost(PATIENCE_MS, learning.refreshAutoIds()),
      atMost(PATIENCE_MS, team ? names.refresh(team.id) : undefined),
    ])

    const source = (isLearned: boolean): Source => (isLearned ? 'learned' : 'manual')
    const snippets = store.listSnippets()
    return {
      available: store.available,
      me: store.me(),
      workspace: active && {
        id: active.id,
        name: active.name,
        memberCount: active.memberCount,
        role: active.role,
      },
      words: store.listWords().map((word) => ({
        ...word,
        source: source(learning.hasLearned(word.id) || learnedWords.has(setKey(word.text))),
      })),
      snippets: snippets.map((snippet) => ({
        ...snippet,
        source: source(learnedSnippets.has(setKey(snippet.phrase))),
      })),
      styles: store.listStyles(),
      styleFormatting: store.getStyleFormatting(),
      names: team ? names.of(team.id) : {},
      suggestedSnippets: detectRepeatedSnippets(recent, snippets, dismissed),
    }
  }
}

/**
 * Running out of time doesn't stop the work: names that arrive late are there for the next read.
 * Without work, the race is over at once. The abort tells a wait that is no longer needed to end.
 */
async function atMost(ms: number, work: Promise<void> | undefined): Promise<void> {
  const enough = new AbortController()
  await Promise.race([work, wait(ms, enough.signal)])
  enough.abort()
}

const FRESH_MS = 300_000

/** The first names of the people in each workspace, kept for the time when the service can't be asked. */
export class MemberNames {
  /**
   * The time is when the names last arrived, not when they were last asked for.
   */
  private readonly known = new Map<string, { at: number; names: Record<string, string> }>()

  constructor(
    private readonly members: LibraryViewDeps['members'],
    private readonly now: () => number = Date.now,
  ) {}

  of(workspaceId: string): Record<string, string> {
    return this.known.get(workspaceId)?.names ?? {}
  }

  async refresh(workspaceId: string): Promise<void> {
    // A workspace without names yet counts as infinitely old, so the check below lets it through.
    const { at } = this.known.get(workspaceId) ?? { at: Number.NEGATIVE_INFINITY }
    if (this.now() - at < FRESH_MS) return
    // After a failure the old names and their time stay, so the next refresh asks again instead of
    // waiting another five minutes.
    const members = await this.members(workspaceId).catch(() => null)
    if (!members) return
    const names = members.map(({ personId, name, email }) => [personId, firstName(name, email)])
    this.known.set(workspaceId, { at: this.now(), names: Object.fromEntries(names) })
  }
}

/**
 * A missing or blank name falls back on the part of the address before the @, such as 'bo.berg'.
 */
const firstName = (name: string | null | undefined, email: string): string =>
  name?.trim().split(' ')[0] || email.split('@')[0]!
