import { LOCALES, localeTag, type UiLocale } from '@ravvel/i18n'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type GalleryBrowser, openGalleryBrowser } from './browser'

let gallery: GalleryBrowser
beforeAll(async () => {
  gallery = await openGalleryBrowser()
})
afterAll(() => gallery?.close())

const SETTINGS =
  'shortcuts microphone languages notifications meetings voice sources aiTools account devices data about'
const SMALLEST = { width: 880, height: 560 }

type View = [query: string, size?: { width: number; height: number }, press?: string]

/** Every window at its smallest, with what is clicked there before anybody looks. */
const VIEWS: View[] = [
  ['show=app&page=home'],
  ['show=app&page=home&home=new'],
  ['show=app&page=home', SMALLEST, 'ws'],
  ['show=app&page=history'],
  ['show=app&page=notes'],
  ['show=app&page=notes&notes=none'],
  ['show=app&page=notes&notes=recording'],
  ['show=app&page=notes&note=n-made-0'],
  ['show=app&page=listen'],
  ['show=app&page=listen&listen=none'],
  ['show=app&page=dictionary'],
  ['show=app&page=snippets'],
  ['show=app&page=style'],
  ['show=app&page=home', SMALLEST, 'nav-invite'],
  ['show=app&page=settings'],
  ...SETTINGS.split(' ').map((name): View => ['show=app&page=settings', SMALLEST, `set-${name}`]),
  ['show=app&signedIn=0'],
  ...[0, 1, 2, 3, 4, 5, 6, 7, 8].map(
    (step): View => [`show=app&view=setup&step=${step}`, { width: 960, height: 640 }],
  ),
  ['show=bar', { width: 440, height: 168 }],
  ['show=nub&notes=recording', { width: 432, height: 452 }],
  ['show=prompt', { width: 448, height: 380 }],
]

const on =
  (platform: string) =>
  ([query, ...more]: View): View => [`${query}&platform=${platform}`, ...more]

/** The window's own buttons take the most room on Linux; a Mac has other keys, and other names for them. */
const EVERYWHERE = [
  ...VIEWS.map(on('linux')),
  ...VIEWS.filter(([query]) => /settings|setup/.test(query)).map(on('darwin')),
]

/** Draws the page in a language and tells which of its texts can't be read as they are meant, by their places. */
const show = (page: Page, locale: UiLocale) =>
  page.evaluate(
    async ([wanted, tag]) => {
      const frame = () => new Promise(requestAnimationFrame)
      window.fake.push('uiLocale', wanted)
      while (document.documentElement.lang !== tag) await frame()
      await frame()
      await frame()

      const placeOf = (element: Element): string =>
        element.parentElement
          ? `${placeOf(element.parentElement)}/${[...element.parentElement.children].indexOf(element)}`
          : ''
      const scrolls = (style: CSSStyleDeclaration) => /auto|scroll/.test(style.overflowX)
      /** Cut off by a box that hides what is too long, or running out of its button, its column or the window. */
      const isCutOff = (element: Element, { left, right }: DOMRect) => {
        for (let around: Element | null = element; around; around = around.parentElement) {
          const style = getComputedStyle(around)
          if (scrolls(style)) return false
          const holds = style.overflowX !== 'visible' || around.matches('button, body, .page-column')
          const edge = around.getBoundingClientRect()
          const room = around.matches('.page-column') ? Number.parseFloat(style.paddingRight) : 0
          if (holds && (right > edge.right - room + 1 || left < edge.left + room - 1)) return true
        }
        return false
      }

      const texts: { place: string; text: string; fault: string | null }[] = []
      const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
      while (nodes.nextNode()) {
        const element = nodes.currentNode.parentElement!
        // Screen readers say it whole, and it goes once it is said.
        if (element.closest('.visually-hidden')) continue
        const range = document.createRange()
        range.selectNodeContents(nodes.currentNode)
        const box = range.getBoundingClientRect()
        const isSeen = element.checkVisibility({ opacityProperty: true, visibilityProperty: true })
        if (!isSeen || box.width < 2 || box.height < 2) continue
        const lines = new Set(Array.from(range.getClientRects(), ({ top }) => Math.round(top))).size
        const isLabel = element.closest('button') !== null && !element.closest('small')
        const wraps = lines > 1 && isLabel && !/[.。]$/.test(element.textContent!)
        // The bar below a note would cover its text.
        const isHigh = (element.closest<HTMLElement>('.finished-bar')?.offsetHeight ?? 0) > 50
        const fault = isCutOff(element, box) ? 'cut off' : wraps || isHigh ? 'wraps' : null
        texts.push({ place: placeOf(element), text: nodes.currentNode.textContent!.trim(), fault })
      }
      return texts
    },
    [locale, localeTag(locale)] as const,
  )

test.concurrent.each(EVERYWHERE)(
  '%s %o %s can be read whole in every language',
  async (query, size = SMALLEST, press) => {
    const page = await gallery.open(query, size)
    if (press) await page.click(`[data-test="${press}"]`)
    await page.waitForTimeout(300)
    const english = await show(page, 'en')
    const faults: string[] = []
    for (const locale of LOCALES.filter((it) => it !== 'en'))
      for (const { place, text, fault } of await show(page, locale)) {
        // What people wrote themselves may be too long, and so may what is too long in English.
        const isKnown = english.some((it) => it.text === text || (it.place === place && it.fault))
        if (fault && !isKnown) faults.push(`${locale}: ${fault}: ${text}`)
      }
    await page.close()
    expect(faults).toEqual([])
  },
)
