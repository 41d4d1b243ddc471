import type { ReactNode } from 'react'

/** The help line of a dialog. What went wrong takes its place, so that nothing jumps. */
export function DialogNote({ error, children }: { error: string | null; children?: ReactNode }) {
  if (error) {
    return (
      <p className="dialog-error" role="alert" data-test="ws-error">
        {error}
      </p>
    )
  }
  return children ? <p className="dialog-help">{children}</p> : null
}
