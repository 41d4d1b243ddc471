import './write-up.css'
import type { Writeup } from '@ravvel/contract/notes'
import { t } from '../../../../shared/i18n'
import type { OpenNote } from '../open-note'
import { ActionItemsList } from './action-items'
import { ChatLink } from './chat-link'

/** A write-up that came without its lines, as older ones did. */
export const StructuredWriteUp = ({ open, writeup }: { open: OpenNote; writeup: Writeup }) => (
  <div className="write-up" data-test="note-writeup">
    {writeup.sections.map(({ heading, bullets }, place) => (
      <section key={place} className="selectable">
        <h2 dir="auto">{heading}</h2>
        <ul className="write-up-list">
          {bullets.map(({ text, from }, index) => (
            <li key={index} dir="auto" data-from={from}>
              {text}
            </li>
          ))}
        </ul>
      </section>
    ))}
    {writeup.decisions.length > 0 && (
      <section className="selectable">
        <h2>{t('notes.section.decisions')}</h2>
        <ul className="write-up-list">
          {writeup.decisions.map((text, index) => (
            <li key={index} dir="auto">
              {text}
            </li>
          ))}
        </ul>
      </section>
    )}
    <ActionItemsList open={open} />
    <ChatLink open={open} />
  </div>
)
