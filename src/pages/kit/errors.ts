import { ravvel } from './bridge'

const TOKEN = /^[A-Za-z0-9_.:-]{1,48}$/

/** The error's class name, or the type of a value that is no error; "unknown" when that isn't fit for a report. */
export function errorCode(error: unknown): string {
  const name = error instanceof Error ? error.name : typeof error
  return TOKEN.test(name) ? name : 'unknown'
}

export function reportRendererError(area: string, code: string, error: unknown): void {
  try {
    ravvel.analytics.report({
      area,
      code: TOKEN.test(code) ? code : 'unknown',
      ...(error instanceof Error && {
        name: error.name,
        message: error.message.slice(0, 1000),
        stack: error.stack?.slice(0, 40_000),
      }),
    })
  } catch {
    // An error report that fails must not cause the next one.
  }
}

/** Calls back with every error that nothing else in the page caught. */
export function onPageError(report: (error: unknown) => void): void {
  window.addEventListener('error', (event) => report(event.error ?? event.message))
  window.addEventListener('unhandledrejection', (event) => report(event.reason))
}

export function watchPageErrors(page: string): void {
  onPageError((error) => {
    reportRendererError('renderer', `${page}_${errorCode(error)}`.slice(0, 48), error)
  })
}
