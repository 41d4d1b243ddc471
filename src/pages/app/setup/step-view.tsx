import type { ReactNode } from 'react'
import type { Permissions } from '../../../shared/records/permissions'
import { Icon } from '../../kit/icons'
import type { Live } from '../../kit/live'
import type { DictationKey } from './use-dictation-key'
import type { OtherApps } from './use-other-apps'
import type { Practices } from './use-practices'

/** What the steps share. */
export interface StepProps {
  go: (step: number) => void
  permissions: Live<Permissions>
  dictationKey: DictationKey
  practices: Practices
  otherApps: OtherApps
  /** While a step wants every key for itself, the left arrow isn't Back. */
  setBusy: (busy: boolean) => void
}

interface Props {
  /** Names what the step says now; another one comes in anew. */
  view: string
  isDone?: boolean
  /** Stands over the title. */
  mark?: ReactNode
  title: ReactNode
  titleTest?: string
  children?: ReactNode
  /** The buttons under the text. */
  actions?: ReactNode
  picture: ReactNode
  /** The picture has controls of its own. */
  isLive?: boolean
}

/** One step: what to do on the left, and on the right a picture of it. */
export function StepView(props: Props) {
  const { view, isDone, mark, title, titleTest, children, actions, picture, isLive = false } = props
  return (
    <>
      <section className="setup-text" aria-live="polite">
        <div key={view} className="setup-words">
          {mark}
          {isDone && (
            <span className="setup-check">
              <Icon name="check" size={20} />
            </span>
          )}
          <h1 data-test={titleTest}>{title}</h1>
          {children}
          {actions && <footer>{actions}</footer>}
        </div>
      </section>
      <div className="setup-picture" inert={!isLive} aria-hidden={!isLive || undefined}>
        {picture}
      </div>
    </>
  )
}
