import './empty-page.css'
import type { ReactNode } from 'react'
import { Icon, type IconName } from './icons'

interface Props {
  icon: IconName
  title: string
  line: string
  /** Buttons that make the first one. */
  actions: ReactNode
  examplesHeading: string
  examples: Array<{ icon: IconName; title: string; sub: string }>
  test: string
}

/** What stands where a list has nothing yet: how to begin, and what it can hold. */
export const EmptyPage = ({ icon, title, line, actions, examplesHeading, examples, test }: Props) => (
  <div data-test={test}>
    <section className="empty-page-hero">
      <Icon name={icon} size={20} />
      <h2>{title}</h2>
      <p>{line}</p>
      <div>{actions}</div>
    </section>
    <section className="empty-page-examples">
      <h2>{examplesHeading}</h2>
      <ul>
        {examples.map((example) => (
          <li key={example.title}>
            <Icon name={example.icon} />
            <strong>{example.title}</strong>
            <p>{example.sub}</p>
          </li>
        ))}
      </ul>
    </section>
  </div>
)
