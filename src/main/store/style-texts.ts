import { isRecord } from '@ravvel/contract/record'
import { Tone } from '@ravvel/contract/styles'
import type { StyleFormatting, StyleOptions } from '../../shared/records/library'

/** The account setting that holds the person's formatting, in a form shared with the phone applications. */
export const STYLE_FORMATTING_SETTING_KEY = 'phone_style'

export const DEFAULT_STYLE_FORMATTING: Readonly<StyleFormatting> = { finalPeriod: true, lists: 'bullets' }

const OPTIONS: { readonly [K in keyof StyleOptions]-?: readonly StyleOptions[K][] } = {
  capitals: ['on', 'off'],
  punctuation: ['full', 'light'],
  emoji: ['asSpoken', 'leftOut'],
}

/** The options picked for one style; members and values that we don't know are dropped. */
export function parseOptions(text: string | null | undefined): StyleOptions {
  const stored = objectIn(text)
  return Object.fromEntries(
    Object.entries(OPTIONS)
      .filter(([name, values]) => (values as readonly unknown[]).includes(stored[name]))
      .map(([name]) => [name, stored[name]]),
  )
}

export function parseStyleFormatting(text: string | null | undefined): StyleFormatting {
  const stored = objectIn(text)
  // Older versions wrote false without anybody having chosen it.
  const chosen = (stored.finalPeriodExplicit ?? null) !== null
  return {
    finalPeriod: !(stored.finalPeriod === false && chosen),
    lists: stored.lists === 'numbers' ? 'numbers' : 'bullets',
  }
}

/** Keeps the tone of the text that it replaces: only the phone applications use it. */
export function serializeStyleFormatting(formatting: StyleFormatting, existing?: string | null): string {
  return JSON.stringify({
    tone: Tone.safeParse(objectIn(existing).tone).data ?? 'casual',
    finalPeriod: formatting.finalPeriod,
    finalPeriodExplicit: true,
    lists: formatting.lists === 'numbers' ? 'numbers' : 'bullets',
  })
}

function objectIn(text: string | null | undefined): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(text || '{}')
    return isRecord(value) ? { ...value } : {}
  } catch {
    return {}
  }
}
