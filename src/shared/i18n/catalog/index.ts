import type { Catalog, Catalogs } from '@ravvel/i18n'
import { SUPPORT_EMAIL, WEB_DOMAIN } from '../../build'
import en from './en'

/** Every text with its key: what `t` takes its types from. */
export type Messages = typeof en

/** Texts hold these marks in every language; a build decides what they stand for. */
const MARKS: Record<string, string> = {
  '%supportEmail%': SUPPORT_EMAIL,
  '%webDomain%': WEB_DOMAIN,
}

function withMarksFilled(texts: Catalog): Catalog {
  const filled: Record<string, string> = { ...texts }
  for (const key in filled) {
    filled[key] = filled[key]!.replace(/%\w+%/g, (mark) => MARKS[mark] ?? mark)
  }
  return filled
}

export const EN = withMarksFilled(en)

/** A language joins by its folder beside `en`, one JSON file for each English group, and a line here. */
export const CATALOGS: Catalogs = { en: EN }
