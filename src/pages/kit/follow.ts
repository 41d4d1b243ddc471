import { ravvel } from './bridge'
import { LiveValue } from './live'
import { readStored, writeStored } from './storage'
import { designTokens } from './tokens'

const ACCENT_KEY = 'ravvel.accent'

/** Keeps the page in the theme that the application resolved; until it answers, in the system's. */
export function followTheme(): () => void {
  const prefersLight = window.matchMedia('(prefers-color-scheme: light)')
  const apply = (theme: unknown) => {
    if (theme !== 'light' && theme !== 'dark') return
    document.documentElement.dataset.theme = theme
    document.documentElement.style.colorScheme = theme
  }
  const onSystemTheme = (again: () => void) => {
    prefersLight.addEventListener('change', again)
    return () => prefersLight.removeEventListener('change', again)
  }

  apply(prefersLight.matches ? 'light' : 'dark')
  const theme = new LiveValue(ravvel.app.getTheme, { pushes: ravvel.app.onTheme, changes: [onSystemTheme] })
  theme.subscribe(() => apply(theme.state.value))
  return theme.start()
}

/** Colours the page; the accent is stored so that the next page's first frame has it already. */
export function applyAccent(accent: string | null): void {
  const known = accent && Object.hasOwn(designTokens.accents, accent) ? accent : designTokens.defaultAccent
  document.documentElement.dataset.accent = known
  writeStored(ACCENT_KEY, known)
}

/** Keeps the page in the chosen accent. */
export function followAccent(): () => void {
  applyAccent(readStored(ACCENT_KEY))
  const settings = new LiveValue(ravvel.settings.get, { pushes: ravvel.settings.onChanged })
  settings.subscribe(() => settings.state.value && applyAccent(settings.state.value.accent))
  return settings.start()
}
