import { encode } from 'uqr'

/** In modules. */
const QUIET = 3

/** The modules of the link's code as one path; null for a link that is too long for a code. */
export function qrPath(text: string): { total: number; path: string } | null {
  try {
    // The same settings for every link, so that the same link always gives the same picture.
    const { data, size } = encode(text, {
      ecc: 'M',
      boostEcc: false,
      maskPattern: 0,
      maxVersion: 6,
      border: 0,
    })
    const squares = data.flatMap((row, y) =>
      row.flatMap((dark, x) => (dark ? `M${x + QUIET},${y + QUIET}h1v1h-1z` : [])),
    )
    return { total: size + 2 * QUIET, path: squares.join('') }
  } catch {
    return null
  }
}
