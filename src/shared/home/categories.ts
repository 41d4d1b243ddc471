/*
 * Sorts dictations into categories by the application they went to and turns the counts into whole
 * percentages. `classifyDictation` tries the patterns built from `PATTERNS`, then the style, then
 * settles for "other". `categoriesOf` takes counts per category, drops the empty ones and leaves
 * the rounding to `allocatePercentages`. The key order of `PATTERNS` matters twice: the first
 * match wins, and equal counts are listed in that order.
 */
import { t } from '../i18n'
import type { InsightsCategory, InsightsCategoryId } from '../records/home'

/** In the order in which they are tried: an application for notes at work is work. */
const PATTERNS: Record<Exclude<InsightsCategoryId, 'other'>, { words: string; ids: string }> = {
  ai: {
    words:
      'cursor|claude|chatgpt|codex|t3 code|antigravity|windsurf|perplexity|terminal|warp|iterm|vs code|visual studio code|xcode|zed|ghostty',
    ids: 'com.todesktop.230313mzl4w4u92|com.microsoft.vscode|com.anthropic.claude|com.openai.chat|com.apple.terminal|dev.warp.warp|com.googlecode.iterm2|com.mitchellh.ghostty|dev.zed.zed|com.apple.dt.xcode|com.exafunction.windsurf|ai.perplexity',
  },
  work: {
    words: 'slack|linear|teams|discord|zoom|notion|jira|figma|lark|feishu',
    ids: 'com.tinyspeck.slackmacgap|com.linear|com.microsoft.teams|com.hnc.discord|us.zoom.xos|notion.id|com.figma.desktop',
  },
  email: {
    words: 'superhuman|gmail|spark|outlook|mimestream|mail|fastmail|thunderbird',
    ids: 'com.apple.mail|com.superhuman|com.readdle.smartemail|com.microsoft.outlook|com.mimestream.mimestream',
  },
  personal: {
    words: 'messages|imessage|whatsapp|telegram|signal|wechat|messenger',
    ids: 'com.apple.mobilesms|net.whatsapp.whatsapp|ru.keepcoder.telegram|org.whispersystems.signal|com.tencent.xinwechat|com.facebook.archon',
  },
  docs: {
    words: 'google docs|word|pages|obsidian|bear|notes|craft',
    ids: 'com.microsoft.word|com.apple.iwork.pages|md.obsidian|net.shinyfrog.bear|com.apple.notes|com.lukilabs.lukiapp',
  },
}

const ORDER = [...(Object.keys(PATTERNS) as (keyof typeof PATTERNS)[]), 'other' as const]

/**
 * Words must match whole, identifiers anywhere. "t3 code" becomes `t3\s*code` and so also finds
 * "T3Code"; the dots of an identifier are escaped to match only dots.
 */
const MATCHERS = Object.entries(PATTERNS).map(([id, { words, ids }]) => ({
  id: id as InsightsCategoryId,
  // "\b" tells ASCII words apart, and a blank may be any white space, or none.
  pattern: new RegExp(`\\b(?:${words.replaceAll(' ', '\\s*')})\\b|${ids.replaceAll('.', '\\.')}`, 'i'),
}))

const BY_STYLE: Record<string, InsightsCategoryId> = {
  email: 'email',
  messaging: 'personal',
  docs: 'docs',
  code: 'ai',
}

export interface DictatedInto {
  appName?: string | null
  appBundleId?: string | null
  styleKind?: string | null
}

/** What a dictation was for: its application tells, or else its style. */
export function classifyDictation({ appName, appBundleId, styleKind }: DictatedInto): InsightsCategoryId {
  // Name and identifier are tested as one string, so a word can also match inside an identifier.
  // With neither, the trimmed string is empty and the style decides: "Code" gives "ai".
  const app = `${appName ?? ''} ${appBundleId ?? ''}`.trim()
  return (
    MATCHERS.find(({ pattern }) => app && pattern.test(app))?.id ??
    BY_STYLE[(styleKind ?? '').toLowerCase()] ??
    'other'
  )
}

/** The categories that were used, the most used first, in whole percent that add up to 100. */
export function categoriesOf(counts: ReadonlyMap<InsightsCategoryId, number>): InsightsCategory[] {
  const used = ORDER.map((id) => ({
    id,
    label: t(`home.insights.category.${id}`),
    count: counts.get(id) ?? 0,
  }))
    .filter(({ count }) => count > 0)
    .sort((a, b) => b.count - a.count)
  const shares = allocatePercentages(used.map(({ count }) => count))
  return used.map((category, index) => ({ ...category, pct: shares[index]! }))
}

/** Whole percentages of counts, the largest first: each at least 1, together 100. */
export function allocatePercentages(counts: readonly number[]): number[] {
  const total = counts.reduce((sum, count) => sum + count, 0)
  if (total <= 0) return []
  const exact = counts.map((count) => (count / total) * 100)
  // Rounding down leaves points over, while lifting small shares to 1 can overshoot. Counts 1, 1,
  // 1 give 33 each with one to spare, so 34, 33, 33. Counts 998, 1, 1 give 99, 1, 1, one too many,
  // so 98, 1, 1.
  const shares = exact.map((share) => Math.max(1, Math.floor(share)))
  // Shares below 1% were already lifted, so they come last when spare points are handed out.
  const fraction = (index: number) => (exact[index]! < 1 ? -1 : exact[index]! % 1)
  const spare = () => 100 - shares.reduce((sum, share) => sum + share, 0)

  const places = counts.map((_, index) => index)
  const byFraction = [...places].sort((a, b) => fraction(b) - fraction(a) || counts[b]! - counts[a]!)
  for (let turn = 0; spare() > 0; turn++) shares[byFraction[turn % counts.length]!]!++
  const byShare = [...places].sort((a, b) => shares[b]! - shares[a]!)
  // Takes points from the largest shares first, never below 1. The limit on turns ends the loop
  // even when no share above 1 is left.
  for (let turn = 0; spare() < 0 && turn < 4 * counts.length; turn++) {
    const place = byShare[turn % counts.length]!
    if (shares[place]! > 1) shares[place]!--
  }
  return shares
}
