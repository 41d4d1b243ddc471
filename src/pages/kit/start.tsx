import type { UiLocale } from '@ravvel/i18n'
import { type ComponentType, StrictMode, useSyncExternalStore } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { getLocale, localeTag, onLocaleChange } from '../../shared/i18n'
import { ravvel } from './bridge'
import { showLanguage } from './language'

/** Shows the page in the interface language, and draws all of it again, in place, when the language changes. */
export async function startPage(Page: ComponentType): Promise<void> {
  document.documentElement.dataset.platform = ravvel.platform
  // Asked for only by the first words that need it, it would come after them. Nobody waits for it.
  document.fonts.load('1em "Geist Variable"').catch(() => {})
  const follow = (locale: string) => showLanguage(locale as UiLocale)
  ravvel.app.onLocale(follow)
  await follow(ravvel.locale)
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
