/*
 * Holds the measures and colours of the share cards and turns a card's backdrop into CSS.
 * Positions and radii are in pixels of the 1200 by 750 card, and `cssBackdrop` converts them to
 * percentages and container units. The list of ids is the root: its type keys `BACKDROPS`, so a
 * new id doesn't compile until it has a backdrop.
 */
import type { InsightsCategoryId } from '../../../../shared/records/home'

export const SHARE_CARD_IDS = ['highlights', 'words', 'streak', 'speed', 'activity', 'where'] as const
export type ShareCardId = (typeof SHARE_CARD_IDS)[number]

export const CARD_WIDTH = 1200
export const CARD_HEIGHT = 750

export const CATEGORY_COLORS: Record<InsightsCategoryId, string> = {
  ai: '#0070F3',
  work: '#10B981',
  email: '#F97316',
  personal: '#0284C7',
  docs: '#F59E0B',
  other: '#646B78',
}

/**
 * Indexed by activity level from 0 to 4. The legend's layout counts on exactly five colours.
 */
export const HEAT_COLORS = ['#F2F2F4', '#D1FAE5', '#6EE7B7', '#10B981', '#047857'] as const

type Point = readonly [x: number, y: number]
type Stop = readonly [at: number, color: string]

/** How a card looks behind its figures; the picture and its preview are drawn from the same record. */
export interface Backdrop {
  /**
   * The gradient runs along the line between these two points; a stop at 0 lies on `from`, one at
   * 1 on `to`.
   */
  from: Point
  to: Point
  stops: readonly Stop[]
  /**
   * `rgb` is a bare triple such as "14, 165, 233", so that the same colour can be written with
   * `alpha` at the centre and with zero at the rim.
   */
  glows: readonly { center: Point; inner: number; outer: number; rgb: string; alpha: number }[]
  /** The large mark that runs off the top. */
  watermark: { at: Point; color: string; preview: number }
  footer: { ink: string; second: string; badge: string; outline: string }
  light: boolean
}

const FOOTER_ON_COLOR = {
  ink: '#FFFFFF',
  second: 'rgba(255, 255, 255, 0.84)',
  badge: 'rgba(11, 13, 18, 0.24)',
  outline: 'rgba(255, 255, 255, 0.24)',
}
/**
 * The mark in the badge is drawn white whatever the card, so a light card needs a dark badge
 * behind it.
 */
const FOOTER_ON_LIGHT = {
  ink: '#0B0D12',
  second: '#646B78',
  badge: '#0B0D12',
  outline: 'rgba(11, 13, 18, 0.14)',
}

export const BACKDROPS: Record<ShareCardId, Backdrop> = {
  highlights: {
    from: [0, 0],
    to: [1200, 750],
    stops: [
      [0, '#07090D'],
      [0.52, '#0B0D12'],
      [1, '#131720'],
    ],
    glows: [
      { center: [624, 40], inner: 20, outer: 560, rgb: '14, 165, 233', alpha: 0.26 },
      { center: [1056, 690], inner: 10, outer: 460, rgb: '249, 115, 22', alpha: 0.2 },
    ],
    watermark: { at: [720, -80], color: 'rgba(255, 255, 255, 0.045)', preview: 0.05 },
    footer: {
      ink: '#FFFFFF',
      second: 'rgba(255, 255, 255, 0.72)',
      badge: 'rgba(255, 255, 255, 0.14)',
      outline: 'rgba(255, 255, 255, 0.22)',
    },
    light: false,
  },
  words: {
    from: [912, 0],
    to: [264, 750],
    stops: [
      [0, '#A7F3D0'],
      [0.26, '#34D399'],
      [0.58, '#10B981'],
      [0.84, '#059669'],
      [1, '#047857'],
    ],
    glows: [{ center: [600, 90], inner: 20, outer: 560, rgb: '255, 255, 255', alpha: 0.34 }],
    watermark: { at: [740, -70], color: 'rgba(255, 255, 255, 0.09)', preview: 0.075 },
    footer: { ...FOOTER_ON_COLOR, badge: 'rgba(11, 13, 18, 0.26)' },
    light: false,
  },
  streak: {
    from: [864, 0],
    to: [336, 750],
    stops: [
      [0, '#FDE68A'],
      [0.28, '#FB923C'],
      [0.6, '#F97316'],
      [1, '#C2410C'],
    ],
    glows: [{ center: [540, 70], inner: 20, outer: 560, rgb: '254, 243, 199', alpha: 0.48 }],
    watermark: { at: [740, -70], color: 'rgba(255, 255, 255, 0.1)', preview: 0.09 },
    footer: { ...FOOTER_ON_COLOR, second: 'rgba(255, 255, 255, 0.85)' },
    light: false,
  },
  speed: {
    from: [0, 0],
    to: [0, 750],
    stops: [
      [0, '#0284C7'],
      [0.5, '#38BDF8'],
      [1, '#BAE6FD'],
    ],
    glows: [{ center: [600, 110], inner: 20, outer: 620, rgb: '255, 255, 255', alpha: 0.36 }],
    watermark: { at: [740, -70], color: 'rgba(255, 255, 255, 0.14)', preview: 0.14 },
    footer: { ...FOOTER_ON_LIGHT, second: 'rgba(11, 13, 18, 0.68)' },
    light: true,
  },
  activity: {
    from: [0, 0],
    to: [1200, 750],
    stops: [
      [0, '#0046A8'],
      [0.52, '#0070F3'],
      [1, '#0EA5E9'],
    ],
    glows: [{ center: [984, 90], inner: 20, outer: 520, rgb: '186, 230, 253', alpha: 0.3 }],
    watermark: { at: [740, -70], color: 'rgba(255, 255, 255, 0.08)', preview: 0.075 },
    footer: FOOTER_ON_COLOR,
    light: false,
  },
  where: {
    from: [0, 0],
    to: [1200, 750],
    stops: [
      [0, '#FFFFFF'],
      [0.54, '#F7F9FC'],
      [1, '#EEF2F6'],
    ],
    glows: [
      { center: [180, 90], inner: 20, outer: 520, rgb: '0, 112, 243', alpha: 0.1 },
      { center: [1060, 670], inner: 20, outer: 480, rgb: '249, 115, 22', alpha: 0.1 },
    ],
    watermark: { at: [740, -70], color: 'rgba(11, 13, 18, 0.035)', preview: 0.035 },
    footer: FOOTER_ON_LIGHT,
    light: true,
  },
}

/**
 * A centre at [600, 90] becomes 50% 12%.
 */
const percentOf = ([x, y]: Point) => `${(x / CARD_WIDTH) * 100}% ${(y / CARD_HEIGHT) * 100}%`

/** The same backdrop for a box of any size with the card's proportions. */
export function cssBackdrop({ from, to, stops, glows }: Backdrop): string {
  const [dx, dy] = [to[0] - from[0], to[1] - from[1]]
  // `atan2` measures from the x axis and CSS from straight up, both clockwise as y grows
  // downwards, hence the 90. From [0, 0] to [0, 750] is 90 + 90 = 180deg, top to bottom.
  const angle = (Math.atan2(dy, dx) * 180) / Math.PI + 90
  const linear = `linear-gradient(${angle}deg, ${stops.map(([at, color]) => `${color} ${at * 100}%`).join(', ')})`
  // The radius follows the width of the query container: 560 of 1200 is about 46.67cqw. Without
  // such a container around the box, `cqw` falls back to the viewport. `inner` plays no part here,
  // so the fade starts at the centre point.
  const radial = glows.map(
    ({ center, outer, rgb, alpha }) =>
      `radial-gradient(circle at ${percentOf(center)}, rgba(${rgb}, ${alpha}), rgba(${rgb}, 0) ${(outer / CARD_WIDTH) * 100}cqw)`,
  )
  // CSS paints the first layer on top, so the opaque linear gradient has to come last or it would
  // hide the glows.
  return [...radial, linear].join(', ')
}
