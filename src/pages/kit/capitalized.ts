import { localeTag } from '../../shared/i18n'

/** With a capital, as at the beginning of a line. */
export const capitalized = (text: string): string =>
  text.charAt(0).toLocaleUpperCase(localeTag()) + text.slice(1)
