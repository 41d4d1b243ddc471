import type { MessageKey } from '../../shared/i18n'
import type { AppPage } from '../../shared/ipc'
import type { IconName } from '../kit/icons'

/** How each page of the window is called and marked, in the sidebar and as its heading. */
export const PAGES: Record<AppPage, { icon: IconName; label: MessageKey }> = {
  home: { icon: 'home', label: 'shell.nav.home' },
  notes: { icon: 'notes', label: 'shell.nav.notes' },
  listen: { icon: 'headphones', label: 'shell.nav.listen' },
  history: { icon: 'history', label: 'shell.nav.history' },
  dictionary: { icon: 'book', label: 'shell.nav.dictionary' },
  snippets: { icon: 'snippet', label: 'shell.nav.snippets' },
  style: { icon: 'style', label: 'shell.nav.style' },
  settings: { icon: 'settings', label: 'shell.nav.settings' },
}
