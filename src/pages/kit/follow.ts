import type { Accent } from '../../shared/records/settings'
import { ravvel } from './bridge'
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
  const ask = () => ravvel.app.getTheme().then(apply, () => {})

  apply(prefersLight.matches ? 'light' : 'dark')
  ask()
  prefersLight.addEventListener('change', ask)
  const unsubscribe = ravvel.app.onTheme(apply)
  return () => {
    prefersLight.removeEventListener('change', ask)
    unsubscribe()
  }
}

/** Keeps the page in the chosen accent; the last one is stored so that the first frame has it already. */
export function followAccent(): () => void {
  const apply = (accent: string | null) => {
    const known = accent && Object.hasOwn(designTokens.accents, accent) ? accent : designTokens.defaultAccent
    document.documentElement.dataset.accent = known
    writeStored(ACCENT_KEY, known)
  }
  const take = (settings: { accent: Accent }) => apply(settings.accent)

  apply(readStored(ACCENT_KEY))
  ravvel.settings.get().then(take, () => {})
  return ravvel.settings.onChanged(take)
}
