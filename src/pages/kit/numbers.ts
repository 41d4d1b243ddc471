import { localeTag } from '../../shared/i18n'

/** "1,234", as the interface's language writes it. */
export const formatCount = (count: number): string => new Intl.NumberFormat(localeTag()).format(count)
