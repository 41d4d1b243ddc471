/*
 * Checks the design tokens and the styles that use them. The first test ties the generated
 * stylesheet to its snapshot file, two measure the contrast of colours, and the last searches the
 * sources of the pages for variables that are used but never set. The tests collect what fails
 * into a list and expect it to be empty, so a failure names the culprits.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { designTokens, tokenStylesheet } from './tokens'

test('the stylesheet carries the values of the table', async () => {
  await expect(tokenStylesheet()).toMatchFileSnapshot('./tokens.css')
})

const { color, accents } = designTokens
const GROUNDS = ['bg', 'sidebar', 'card', 'raised', 'surfaceSubtle', 'popover'] as const

test.each([
  ['dark', color.app],
  ['light', color.appLight],
] as const)('texts and focus rings stand out from every %s ground', (theme, colours) => {
  // Each entry carries its own least ratio, 3 for rings and 4.5 for texts, so one loop can check
  // both.
  const rings = Object.entries(accents).map(([accent, it]) => [accent, it[theme].brandRing, 3] as const)
  const texts = (['fg', 'fg2', 'fg3', 'fg4'] as const).map((name) => [name, colours[name], 4.5] as const)
  const weak = [...texts, ...rings].flatMap(([name, front, least]) =>
    GROUNDS.filter((ground) => contrast(front, colours[ground]) < least).map(
      (ground) => `${name} on ${ground}`,
    ),
  )
  expect(weak).toEqual([])
})

test('the words on buttons can be read in every accent', () => {
  const sets = Object.values(accents).flatMap(({ dark, light }) => [dark, light])
  expect(sets.filter(({ brandOn, brandFill }) => contrast(brandOn, brandFill) < 4.5)).toEqual([])
})

test('no style asks for a variable that nothing sets', () => {
  const pages = join(import.meta.dirname, '..')
  const files = readdirSync(pages, { recursive: true, encoding: 'utf8' }).filter((it) =>
    /\.(css|tsx?)$/.test(it),
  )
  const texts = files.map((file) => readFileSync(join(pages, file), 'utf8'))
  const find = (pattern: RegExp) =>
    texts.flatMap((text) => [...text.matchAll(pattern)].map(([, name]) => name!))
  // Finds names set as "--x:", as a quoted or bracketed object key, or through setProperty.
  const set = new Set([...find(/(--[\w-]+)['"]?\]?\s*:/g), ...find(/setProperty\(\s*['"](--[\w-]+)/g)])
  // A name that goes on after the hyphen is put together when the page is drawn.
  expect(find(/var\((--[\w-]*\w)\)/g).filter((name) => !set.has(name))).toEqual([])
})

/**
 * A translucent front is first mixed with its ground: white at 0.5 on black is seen as 127.5,
 * whose luminance is about 0.214, which gives (0.214 + 0.05) / 0.05, or about 5.3.
 */
function contrast(front: string, ground: string): number {
  const [below] = parse(ground)
  const [above, alpha] = parse(front)
  const seen = above.map((part, place) => part * alpha + below[place]! * (1 - alpha))
  const [light, dark] = [luminance(seen), luminance(below)].sort((a, b) => b - a)
  return (light! + 0.05) / (dark! + 0.05)
}

/**
 * Reads six hex digits as opaque; any other notation must hold four numbers, the last being the
 * alpha.
 */
function parse(colour: string): [rgb: number[], alpha: number] {
  if (colour.startsWith('#')) return [[1, 3, 5].map((at) => Number.parseInt(colour.slice(at, at + 2), 16)), 1]
  const [red, green, blue, alpha] = colour.match(/[\d.]+/g)!.map(Number)
  return [[red!, green!, blue!], alpha!]
}

function luminance(rgb: number[]): number {
  const [red, green, blue] = rgb.map((part) => {
    const share = part / 255
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!
}
