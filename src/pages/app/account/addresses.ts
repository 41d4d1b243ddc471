/** One at sign, and a dot inside the domain after it: the service judges the rest. */
const ADDRESS = /^[^\s@]+@[^\s@]+\.[^\s@]+$/

export const looksLikeEmail = (text: string): boolean => ADDRESS.test(text.trim())

/** The addresses of a list with spaces, commas, semicolons or line ends between them; null unless each is one. */
export function addressesIn(text: string): string[] | null {
  const pieces = text.split(/[\s,;]+/).filter(Boolean)
  return pieces.length > 0 && pieces.every(looksLikeEmail) ? pieces : null
}
