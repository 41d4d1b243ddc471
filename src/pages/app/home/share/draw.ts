/*
 * Paints one share card onto a canvas and gives it back as a PNG. `renderShareCardPng` loads the
 * fonts, then `drawShareCard` lays down the backdrop, the card's own content from `CONTENT` and
 * the footer, in that order, since later paint covers earlier paint. All drawing functions share
 * the one context and leave styles set on it, so each sets what it needs before it draws.
 * Coordinates are fixed pixels of the 1200 by 750 card, and the white plates end by 602 to keep
 * clear of the footer's badge at 674.
 */
import { formatNumber } from '../../../../shared/home/durations'
import { localeTag, t } from '../../../../shared/i18n'
import type { InsightsView } from '../../../../shared/records/home'
import {
  brandBars,
  type Context,
  cssFont,
  type Font,
  fillRoundedRect,
  measure,
  pill,
  plate,
  strokeRoundedRect,
  text,
} from './canvas'
import {
  BACKDROPS,
  type Backdrop,
  CARD_HEIGHT,
  CARD_WIDTH,
  CATEGORY_COLORS,
  HEAT_COLORS,
  type ShareCardId,
} from './cards'
import {
  activityStreak,
  highlightTiles,
  percent,
  shareLabels,
  speedFigure,
  speedLine,
  streakFacts,
  WEB_ADDRESS,
} from './texts'

const INK = '#0B0D12'
const GREY = '#646B78'
const BODY = '#4B5563'

const RAISED = {
  shadow: { color: 'rgba(11, 13, 18, 0.22)', blur: 46, down: 20 },
  outline: { color: 'rgba(255, 255, 255, 0.92)', width: 1.5 },
}
const FLAT = {
  shadow: { color: 'rgba(11, 13, 18, 0.08)', blur: 36, down: 14 },
  outline: { color: 'rgba(11, 13, 18, 0.09)', width: 1.5 },
}
const TILE = {
  shadow: { color: 'rgba(0, 0, 0, 0.35)', blur: 28, down: 12 },
  outline: { color: 'rgba(11, 13, 18, 0.08)', width: 1 },
}

/**
 * The table can stand above the functions it names because function declarations are hoisted. The
 * `Record` type demands a drawing for each card id.
 */
const CONTENT: Record<ShareCardId, (context: Context, view: InsightsView) => void> = {
  highlights: drawHighlights,
  words: drawWords,
  streak: drawStreak,
  speed: drawSpeed,
  activity: drawActivity,
  where: drawWhere,
}

/**
 * Covers the weights 500, 600 and 700 in both families, which are the ones drawn below. A new
 * weight needs an entry here; a new size doesn't, as the size has no say in which font file is
 * loaded.
 */
const FONTS: Font[] = [
  '700 132 sans',
  '600 18 sans',
  '500 18 sans',
  '700 21 mono',
  '600 16 mono',
  '500 20 mono',
]

/** The card as a PNG in a data address; empty when it can't be drawn. */
export async function renderShareCardPng(view: InsightsView, card: ShareCardId): Promise<string> {
  const canvas = document.createElement('canvas')
  canvas.width = CARD_WIDTH
  canvas.height = CARD_HEIGHT
  const context = canvas.getContext('2d', { willReadFrequently: true })
  if (!context) return ''
  // Has to finish before the drawing starts, since text already on a canvas doesn't change when
  // its font arrives. The JSON is never shown: it is a quick way to hand over the characters the
  // card may need. A failed load is swallowed, and the card is then drawn in a fallback font.
  await loadFonts(JSON.stringify([view, highlightTiles(view), t('home.share.where.heading')]))
  drawShareCard(context, view, card)
  return canvas.toDataURL('image/png')
}

/** A canvas takes whatever font is there. Each alphabet is a file of its own, which loads when a text needs it. */
const loadFonts = (words: string) =>
  Promise.all(FONTS.map((font) => document.fonts.load(cssFont(font), `${words}Ravvel 0123456789`))).catch(
    () => {},
  )

function drawShareCard(context: Context, view: InsightsView, card: ShareCardId): void {
  context.clearRect(0, 0, CARD_WIDTH, CARD_HEIGHT)
  const backdrop = BACKDROPS[card]
  // An id without a backdrop leaves the canvas cleared, so the PNG comes out transparent.
  if (!backdrop) return
  drawBackdrop(context, backdrop)
  CONTENT[card](context, view)
  drawFooter(context, backdrop)
}

function drawBackdrop(context: Context, { from, to, stops, glows, watermark }: Backdrop): void {
  // Each gradient is painted over the whole card. Past its outer radius a glow goes on with its
  // last stop, which has no opacity and so changes nothing.
  const paint = (gradient: CanvasGradient) => {
    context.fillStyle = gradient
    context.fillRect(0, 0, CARD_WIDTH, CARD_HEIGHT)
  }
  const linear = context.createLinearGradient(...from, ...to)
  for (const stop of stops) linear.addColorStop(...stop)
  paint(linear)
  for (const { center, inner, outer, rgb, alpha } of glows) {
    const radial = context.createRadialGradient(...center, inner, ...center, outer)
    radial.addColorStop(0, `rgba(${rgb}, ${alpha})`)
    // Fades to the same colour at zero opacity. A canvas mixes the colour channels separately from
    // the opacity, so fading to `transparent`, which is black, would put a dark tinge into the
    // glow.
    radial.addColorStop(1, `rgba(${rgb}, 0)`)
    paint(radial)
  }
  brandBars(context, ...watermark.at, 620, watermark.color)
}

function drawFooter(context: Context, { footer }: Backdrop): void {
  // The mark of 32 sits in the badge of 40 with 4 to spare on each side. The address ends at 1136,
  // which leaves the same margin of 64 as the badge has on the left.
  const badge = [64, 674, 40, 40] as const
  fillRoundedRect(context, badge, 11, footer.badge)
  strokeRoundedRect(context, badge, 11, footer.outline, 1.2)
  brandBars(context, 68, 678, 32, '#FFFFFF')
  text(context, 'Ravvel', 118, 695, { font: '600 24 sans', color: footer.ink, baseline: 'middle' })
  const address = { font: '500 20 mono', color: footer.second, align: 'right', baseline: 'middle' } as const
  text(context, WEB_ADDRESS, 1136, 695, address)
}

function drawHighlights(context: Context, view: InsightsView): void {
  const faint = 'rgba(255, 255, 255, 0.6)'
  text(context, t('home.share.highlights.kicker'), 68, 54, {
    font: '600 16 mono',
    color: faint,
    baseline: 'top',
  })
  text(context, t('home.share.highlights.heading'), 68, 84, {
    font: '600 44 sans',
    color: '#FFFFFF',
    baseline: 'top',
    width: 1064,
  })
  highlightTiles(view).forEach(({ accent, label, value, line }, place) => {
    // Two tiles to a row, with gaps of 22: 521 + 22 = 543 across and 224 + 22 = 246 down. The
    // fourth tile, at place 3, starts at (611, 410) and ends at (1132, 634), above the footer. A
    // third row would start at 656 and run into it.
    const x = 68 + 543 * (place % 2)
    const y = 164 + 246 * Math.floor(place / 2)
    plate(context, [x, y, 521, 224], 24, TILE.shadow, TILE.outline)
    fillRoundedRect(context, [x + 28, y + 28, 10, 10], 5, accent)
    text(context, label, x + 48, y + 33, { font: '600 15 mono', color: GREY, baseline: 'middle', width: 445 })
    text(context, value, x + 28, y + 144, { font: '700 58 sans', color: INK, width: 465 })
    text(context, line, x + 28, y + 188, { font: '500 20 sans', color: BODY, width: 465 })
  })
}

const centred = { align: 'center', baseline: 'middle' } as const

function drawWords(context: Context, view: InsightsView): void {
  plate(context, [110, 100, 980, 496], 32, RAISED.shadow, RAISED.outline)
  pill(context, t('home.share.words.badge'), 600, 148, '#ECFDF5', '#047857', '700 16 mono')
  const total = formatNumber(view.totalWords)
  text(context, total, 600, 318, { font: '700 132 sans', color: INK, width: 900, ...centred })
  text(context, view.milestoneText, 600, 424, { font: '500 32 sans', color: BODY, width: 900, ...centred })

  fillRoundedRect(context, [330, 494, 540, 12], 6, '#EEF2F6')
  // Without any words the empty track is all there is.
  if (view.totalWords > 0) {
    // At least 12, the bar's height, so that a tiny share still shows as a dot. With 70% on the
    // desktop this is 378; the mobile part starts 4 further on, at 712, and is 540 - 378 - 4 = 158
    // wide, which ends at 870 with the track.
    const desktop = Math.max(12, Math.round((540 * view.desktopSharePct) / 100))
    fillRoundedRect(context, [330, 494, desktop, 12], 6, '#059669')
    if (view.mobileSharePct > 0)
      fillRoundedRect(context, [330 + desktop + 4, 494, Math.max(12, 540 - desktop - 4), 12], 6, '#10B981')
  }
  const labels = shareLabels(view)
  // The labels grow towards each other from the two ends of the track; 262 each leaves 16 of the
  // 540 between them.
  const style = { font: '500 18 sans', color: GREY, baseline: 'middle', width: 262 } as const
  text(context, labels.desktop, 330, 528, style)
  text(context, labels.mobile, 870, 528, { ...style, align: 'right' })
}

function drawStreak(context: Context, view: InsightsView): void {
  plate(context, [280, 100, 640, 496], 32, RAISED.shadow, RAISED.outline)
  pill(context, t('home.share.streak.badge'), 600, 148, '#FFF7ED', '#C2410C', '700 16 mono')
  text(context, formatNumber(view.streakDays), 600, 320, { font: '700 164 sans', color: INK, ...centred })
  const inARow = t('home.share.streak.daysInARow', { count: view.streakDays })
  text(context, inARow, 600, 434, { font: '600 34 sans', color: BODY, width: 580, ...centred })
  const summary = t('home.share.streak.canvasSummary', streakFacts(view))
  pill(context, summary, 600, 496, '#F4F5F7', '#262B34', '600 18 sans')
}

const GAUGE = { x: 600, y: 448, radius: 212 }

function drawSpeed(context: Context, view: InsightsView): void {
  plate(context, [120, 92, 960, 510], 32, FLAT.shadow, FLAT.outline)
  text(context, t('home.share.speed.kicker'), 168, 146, {
    font: '700 16 mono',
    color: GREY,
    baseline: 'middle',
  })
  if (view.topPercentile) {
    // The pill grows to the left from a fixed right edge at 1032, 48 inside the plate, with 18 on
    // each side of the words.
    const width = measure(context, view.topPercentile, '700 18 sans') + 36
    fillRoundedRect(context, [1032 - width, 126, width, 40], 20, '#ECFDF5')
    const style = { font: '700 18 sans', color: '#059669', ...centred } as const
    text(context, view.topPercentile, 1032 - width / 2, 147, style)
  }
  drawGauge(context, view.gaugeRatio)
  text(context, speedFigure(view), 600, 432, { font: '700 120 sans', color: INK, align: 'center' })
  text(context, t('home.share.speed.wpmLabel'), 600, 476, {
    font: '600 22 mono',
    color: GREY,
    align: 'center',
    width: 390,
  })
  text(context, speedLine(view), 600, 560, {
    font: '600 26 sans',
    color: '#262B34',
    align: 'center',
    width: 880,
  })
}

function drawGauge(context: Context, ratio: number): void {
  const { x, y, radius } = GAUGE
  // Starts at the left end and goes clockwise over the top, so an end of 2π is the full half
  // circle.
  const arc = (end: number, style: string | CanvasGradient) => {
    context.beginPath()
    context.arc(x, y, radius, Math.PI, end)
    context.strokeStyle = style
    context.stroke()
  }
  context.lineWidth = 26
  context.lineCap = 'round'
  arc(2 * Math.PI, '#E9EEF4')
  // Nothing to show leaves the bare track, without a knob.
  if (ratio <= 0) return
  // A small ratio is raised to 0.06 so that the arc can be seen, and one above 1 stops at the
  // right end. A ratio of 0.5 ends at 1.5π, which puts the knob at the top, at (600, 236).
  const end = Math.PI + Math.PI * Math.min(1, Math.max(0.06, ratio))
  // Spans the whole gauge and not just the filled part, so a colour keeps its place and a low
  // ratio stays blue.
  const colors = context.createLinearGradient(x - radius, y, x + radius, y)
  colors.addColorStop(0, '#0070F3')
  colors.addColorStop(0.52, '#0EA5E9')
  colors.addColorStop(1, '#10B981')
  arc(end, colors)
  context.beginPath()
  context.arc(x + radius * Math.cos(end), y + radius * Math.sin(end), 10, 0, 2 * Math.PI)
  context.fillStyle = '#FFFFFF'
  context.fill()
  context.strokeStyle = INK
  context.lineWidth = 3
  context.stroke()
}

const GAP = 8
/** Seven rows have to end above the legend; 18 weeks then leave room at the side, which the columns share. */
const CELL = 30

function drawActivity(context: Context, view: InsightsView): void {
  plate(context, [86, 100, 1028, 496], 32, RAISED.shadow, RAISED.outline)
  text(context, t('home.share.activity.kicker'), 134, 144, {
    font: '700 16 mono',
    color: GREY,
    baseline: 'top',
  })
  const active = t('home.activity.activeDays', { count: view.activeDays })
  text(context, active, 134, 174, { font: '700 34 sans', color: INK, baseline: 'top', width: 460 })
  text(context, activityStreak(view), 1066, 186, {
    font: '600 18 sans',
    color: '#059669',
    align: 'right',
    baseline: 'top',
    width: 440,
  })
  drawWeeks(context, view)
  drawLegend(context)
}

const SMALL = { font: '500 15 sans', color: GREY } as const

function drawWeeks(context: Context, { weeks }: InsightsView): void {
  // The columns spread from 174 to 1066. With 18 weeks the step is 862 / 17, about 50.7, and the
  // last cell starts at 1036 and ends at 1066. `Math.max` prevents a division by zero for a single
  // week.
  const step = (892 - CELL) / Math.max(1, weeks.length - 1)
  const top = (row: number) => 278 + row * (CELL + GAP)
  weeks.forEach(({ month, days }, column) => {
    const x = 174 + column * step
    if (month) text(context, month, x, 266, { ...SMALL, baseline: 'bottom' })
    days.forEach(({ level, future, today }, row) => {
      // A day still to come leaves its place empty, and the later rows keep their position.
      if (future) return
      // Levels outside 0 to 4 take the nearest colour, so the lookup always finds one.
      const color = HEAT_COLORS[Math.min(4, Math.max(0, level))]!
      fillRoundedRect(context, [x, top(row), CELL, CELL], 7, color)
      if (today) strokeRoundedRect(context, [x - 3, top(row) - 3, CELL + 6, CELL + 6], 9, INK, 2.5)
    })
  })
  // Has to be UTC like the dates below; in a zone west of it, midnight UTC would be named as the
  // day before. Rows 1, 3 and 5 give Monday, Wednesday and Friday, as row 0 is Sunday.
  const weekday = new Intl.DateTimeFormat(localeTag(), { weekday: 'short', timeZone: 'UTC' })
  for (const row of [1, 3, 5]) {
    // The fourth of January 1970 was a Sunday.
    const name = weekday.format(Date.UTC(1970, 0, 4 + row))
    text(context, name, 160, top(row) + CELL / 2, { ...SMALL, align: 'right', baseline: 'middle' })
  }
}

function drawLegend(context: Context): void {
  const style = { ...SMALL, align: 'right', baseline: 'middle' } as const
  const more = t('home.activity.more')
  text(context, more, 1066, 566, style)
  // Laid out from the right, since the word's length depends on the language. If it measures 30,
  // the larger of 46 and 40 puts the last square's right edge at 1020. The squares then start at
  // 916, 938, 960, 982 and 1004, and the other word ends at 904.
  const right = 1066 - Math.max(46, Math.ceil(measure(context, more, SMALL.font)) + 10)
  HEAT_COLORS.forEach((color, level) => {
    fillRoundedRect(context, [right - 16 - 22 * (4 - level), 558, 16, 16], 4, color)
  })
  text(context, t('home.activity.less'), right - 116, 566, style)
}

function drawWhere(context: Context, { categories, totalAppsUsed }: InsightsView): void {
  plate(context, [96, 96, 1008, 500], 30, FLAT.shadow, FLAT.outline)
  text(context, t('home.share.where.kicker'), 144, 140, {
    font: '700 16 mono',
    color: GREY,
    baseline: 'top',
  })
  text(context, t('home.share.where.heading'), 144, 170, {
    font: '700 34 sans',
    color: INK,
    baseline: 'top',
    width: 620,
  })
  text(context, t('home.share.where.appsUsed', { count: totalAppsUsed }), 1056, 182, {
    font: '600 17 mono',
    color: GREY,
    align: 'right',
    baseline: 'top',
  })
  // No early return is needed: with no categories, the loop below draws nothing.
  if (categories.length === 0) {
    const empty = t('home.share.where.empty')
    text(context, empty, 600, 386, { font: '500 24 sans', color: GREY, width: 900, ...centred })
  }
  categories.slice(0, 5).forEach(({ id, pct }, place) => {
    // Five rows are what fits: the last one starts at 498 and its bar ends at 540, inside the
    // plate, which ends at 596.
    const y = 250 + 62 * place
    text(context, t(`home.insights.category.${id}`), 144, y + 18, { font: '600 21 sans', color: INK })
    text(context, percent(pct), 1056, y + 18, { font: '700 21 mono', color: INK, align: 'right' })
    fillRoundedRect(context, [144, y + 28, 912, 14], 7, '#EFF2F6')
    // A share of 50 gives 456. A share of 1 would give 9 and is raised to 18, so that the bar
    // stays wider than its height of 14.
    const width = Math.max(18, Math.round((912 * pct) / 100))
    fillRoundedRect(context, [144, y + 28, width, 14], 7, CATEGORY_COLORS[id])
  })
}
