import type { Catalog } from '@ravvel/i18n'
import { SUPPORT_EMAIL, WEB_DOMAIN } from '../../build'
import en from './en'

/** Every text by its key: what `t` takes its types from. */
export type Messages = Merged<typeof en>

type Merged<Groups extends readonly unknown[]> = Groups extends readonly [infer First, ...infer Rest]
  ? First & Merged<Rest>
  : unknown

/** Texts hold these marks in every language; a build decides what they stand for. */
const MARKS: Record<string, string> = {
  '%supportEmail%': SUPPORT_EMAIL,
  '%webDomain%': WEB_DOMAIN,
}

/**
 * Makes one catalog of a language's groups. Every page does it at every start: `Object.assign` merges them twenty
 * times as fast as spreading.
 */
export function assemble(groups: readonly Catalog[]): Catalog {
  const texts: Record<string, string> = Object.assign({}, ...groups)
  for (const key in texts) {
    const text = texts[key]!
    if (text.includes('%')) texts[key] = text.replace(/%\w+%/g, (mark) => MARKS[mark] ?? mark)
  }
  return texts
}

export const EN = assemble(en)
