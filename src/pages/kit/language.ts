import { type Catalog, DEFAULT_LOCALE, PSEUDO_LOCALE, type UiLocale } from '@ravvel/i18n'
import { setLocale } from '../../shared/i18n'

declare global {
  interface Window {
    /** What the script of a language leaves behind. */
    ravvelTexts?: Catalog
  }
}

let shown = Promise.resolve()
let wanted: UiLocale | undefined

/** Resolves when the page speaks the language. Changes wait for one another, so the last one stays. */
export function showLanguage(locale: UiLocale): Promise<void> {
  if (locale === wanted) return shown
  wanted = locale
  shown = shown.then(async () => setLocale(locale, await textsOf(locale)))
  return shown
}

/**
 * Runs a language's script. An `import()` would be shorter, but a page counts as loaded without waiting for it, and
 * what the main process sends to a loaded page would find nobody listening.
 */
function textsOf(locale: UiLocale): Promise<Catalog | undefined> | undefined {
  if (locale === DEFAULT_LOCALE || locale === PSEUDO_LOCALE) return undefined
  const english = document.querySelector<HTMLScriptElement>('#english')!
  const script = document.createElement('script')
  script.src = english.src.replace(/en\.js$/, `${locale}.js`)
  script.async = false
  return new Promise((resolve) => {
    script.onload = () => resolve(window.ravvelTexts)
    // A page in English is better than none.
    script.onerror = () => resolve(undefined)
    document.head.append(script)
  })
}
