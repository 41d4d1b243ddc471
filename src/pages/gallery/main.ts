import './world'

/** `?show=app`, `bar`, `nub` and `prompt` draw those pages over the made-up application, and nothing else all the pieces. */
const PAGES: Record<string, () => Promise<unknown>> = {
  app: () => import('../app/main'),
  bar: () => import('../bar/main'),
  nub: () => import('../nub/main'),
  prompt: () => import('../prompt/main').then(() => window.ravvel.prompt.preview()),
  pieces: () => import('./pieces'),
}

PAGES[new URLSearchParams(location.search).get('show') ?? 'pieces']?.()
