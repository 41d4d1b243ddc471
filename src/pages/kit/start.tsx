import type { UiLocale } from '@ravvel/i18n'
import { type ComponentType, StrictMode, useSyncExternalStore } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { getLocale, localeTag, onLocaleChange } from '../../shared/i18n'
import { ravvel } from './bridge'
import { showLanguage } from './language'
import { LiveValue } from './live'

/** Shows the page in the interface language, and draws all of it again, in place, when the language changes. */
export async function startPage(Page: ComponentType): Promise<void> {
  document.documentElement.dataset.platform = ravvel.platform
  // Asked for only by the first words that need it, it would come after them. Nobody waits for it.
  document.fonts.load('1em "Geist Variable"').catch(() => {})
  // The language may have changed since the page began to load.
  const locale = new LiveValue(ravvel.app.getLocale, { pushes: ravvel.app.onLocale })
  locale.subscribe(() => locale.state.value && showLanguage(locale.state.value as UiLocale))
  locale.start()
  await showLanguage(ravvel.locale as UiLocale)
  const root = createRoot(document.getElementById('root')!)
  // The main process pushes as soon as the page has loaded: whoever listens has to be there by then.
  flushSync(() =>
    root.render(
      <StrictMode>
        <InLanguage page={Page} />
      </StrictMode>,
    ),
  )
}

function InLanguage({ page: Page }: { page: ComponentType }) {
  const locale = useSyncExternalStore(onLocaleChange, getLocale)
  document.documentElement.lang = localeTag(locale)
  return <Page />
}
