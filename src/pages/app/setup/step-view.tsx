import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react'
import type { Permissions } from '../../../shared/records/permissions'
import { Announcement } from '../../kit/announcement'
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
  const words = useRef<HTMLDivElement>(null)
  return (
    <>
      <section className="setup-text">
        <Announcement text={useNews(words)} />
        <div key={view} ref={words} className="setup-words">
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

/** What the step says and didn't say before. Screen readers would take its parts one by one, and its title last. */
function useNews(words: RefObject<HTMLElement | null>): string {
  const [news, setNews] = useState('')
  const said = useRef<string[]>([])
  useEffect(() => {
    const parts = words.current!.querySelectorAll<HTMLElement>(':scope > :not(footer, [role="alert"])')
    // biome-ignore lint/performance/useDomNodeTextContent: it runs a key cap into the word before it.
    const texts = Array.from(parts, ({ innerText }) => innerText.replace(/\s+/g, ' ').trim())
    const unsaid = texts.filter((text) => text && !said.current.includes(text))
    said.current = texts
    if (unsaid.length > 0) setNews(unsaid.join('\n'))
  })
  return news
}
