/** The five bars of the brand's mark on a grid of 1024: place and size of each. */
export const BRAND_BARS = [
  [132, 220, 128, 448],
  [290, 532, 128, 272],
  [448, 368, 128, 300],
  [606, 532, 128, 272],
  [764, 220, 128, 448],
] as const
export const BRAND_GRID = 1024
const BRAND_RADIUS = 18

export type Context = CanvasRenderingContext2D

const SANS = '"Geist Variable", Geist, system-ui, -apple-system, "Segoe UI", sans-serif'
const MONO = '"Geist Mono Variable", "Geist Mono", ui-monospace, monospace'

/** "700 16 mono": weight, size and family. */
export type Font = `${number} ${number} ${'sans' | 'mono'}`

/**
 * Relies on the single spaces of the `Font` type: "700 16 mono" becomes 700, 16px and the
 * monospace stack.
 */
export function cssFont(font: Font): string {
  const [weight, size, family] = font.split(' ')
  return `${weight} ${size}px ${family === 'mono' ? MONO : SANS}`
}

interface TextStyle {
  font: Font
  color: string
  align?: CanvasTextAlign
  baseline?: CanvasTextBaseline
  /** The room there is: a longer text is drawn smaller. */
  width?: number
}

/**
 * Sets colour, alignment, baseline and font on each call, so a caller needn't reset what an
 * earlier text left there.
 */
export function text(context: Context, words: string, x: number, y: number, style: TextStyle): void {
  const { font, color, align = 'left', baseline = 'alphabetic', width } = style
  context.fillStyle = color
  context.textAlign = align
  context.textBaseline = baseline
  context.font = cssFont(font)
  const wide = context.measureText(words).width
  // The size shrinks in proportion and is rounded down: at 132 px, a text 1000 wide with room for
  // 900 gets floor(118.8) = 118. A short text isn't enlarged, and a width of 0 counts as no limit.
  if (width && wide > width) {
    const [weight, size, family] = font.split(' ')
    context.font = cssFont(`${weight} ${Math.floor((Number(size) * width) / wide)} ${family}` as Font)
  }
  context.fillText(words, x, y)
}

export function measure(context: Context, words: string, font: Font): number {
  // Leaves this font set on the context; `text` sets its own afterwards.
  context.font = cssFont(font)
  return context.measureText(words).width
}

export function fillRoundedRect(
  context: Context,
  [x, y, w, h]: readonly [number, number, number, number],
  radius: number,
  color: string | CanvasGradient,
): void {
  context.beginPath()
  // The radius stops at half the shorter side: a bar 14 high with a radius of 20 gets 7, a fully
  // round end.
  context.roundRect(x, y, w, h, Math.min(radius, w / 2, h / 2))
  context.fillStyle = color
  context.fill()
}

export function strokeRoundedRect(
  context: Context,
  [x, y, w, h]: readonly [number, number, number, number],
  radius: number,
  color: string,
  width = 1.5,
): void {
  context.beginPath()
  context.roundRect(x, y, w, h, Math.min(radius, w / 2, h / 2))
  context.strokeStyle = color
  context.lineWidth = width
  context.stroke()
}

/** Fills a white area over its shadow. */
export function plate(
  context: Context,
  box: readonly [number, number, number, number],
  radius: number,
  shadow: { color: string; blur: number; down: number },
  outline: { color: string; width: number },
): void {
  // The shadow belongs to the fill alone. Without `restore` the outline below and whatever is
  // drawn next would cast it too.
  context.save()
  context.shadowColor = shadow.color
  context.shadowBlur = shadow.blur
  context.shadowOffsetY = shadow.down
  fillRoundedRect(context, box, radius, '#FFFFFF')
  context.restore()
  strokeRoundedRect(context, box, radius, outline.color, outline.width)
}

export function brandBars(context: Context, x: number, y: number, size: number, color: string): void {
  // At a size of 32 the scale is 1/32, so a bar 128 wide on the grid comes out 4 wide.
  const scale = size / BRAND_GRID
  for (const [left, top, w, h] of BRAND_BARS) {
    const box = [x + left * scale, y + top * scale, w * scale, h * scale] as const
    fillRoundedRect(context, box, BRAND_RADIUS * scale, color)
  }
}

/** A label in a pill, centred on `x`. */
export function pill(
  context: Context,
  words: string,
  x: number,
  top: number,
  background: string,
  color: string,
  font: Font = '600 17 sans',
): void {
  // Leaves 20 on each side of the words. The radius of 19 is half the height of 38, so the ends
  // are round.
  const width = measure(context, words, font) + 40
  fillRoundedRect(context, [x - width / 2, top, width, 38], 19, background)
  text(context, words, x, top + 20, { font, color, align: 'center', baseline: 'middle' })
}
