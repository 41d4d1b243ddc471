import './loaded.css'
import type { ReactNode } from 'react'
import { t } from '../../shared/i18n'
import { Button } from './controls'
import type { Live } from './live'

interface Props<Value> {
  from: Live<Value>
  /** What to say when it can't be read. */
  failure: string
  children: (value: Value) => ReactNode
}

/** Draws a value once it has been read. An old one stays when a newer one fails to come. */
export function Loaded<Value>({ from: { value, error, again }, failure, children }: Props<Value>): ReactNode {
  if (value !== null) return children(value)
  return error ? <LoadFailure message={failure} onRetry={again} /> : <Skeleton />
}

interface FailureProps {
  message: string
  onRetry: () => void
  test?: string
}

export function LoadFailure({ message, onRetry, test = 'load-failure' }: FailureProps) {
  return (
    <div className="load-failure" role="alert" data-test={test}>
      <p>{message}</p>
      <Button small onClick={onRetry}>
        {t('common.retry')}
      </Button>
    </div>
  )
}

export function Skeleton({ test = 'loading' }: { test?: string }) {
  return (
    <div className="skeleton" data-test={test} aria-hidden="true">
      <span />
      <span />
      <span />
    </div>
  )
}
