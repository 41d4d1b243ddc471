import './placeholder.css'
import { type MessageKey, t, tParts } from '../../shared/i18n'
import type { AppPage } from '../../shared/ipc'
import { Button, KeyCap } from '../kit/controls'
import { Icon, type IconName } from '../kit/icons'
import { PAGES } from './pages'

const FORETOLD = ['notes', 'listen', 'dictionary'] as const
type Foretold = (typeof FORETOLD)[number]

const EXAMPLE_ICONS: Record<Foretold, [IconName, IconName, IconName]> = {
  notes: ['notes', 'notes', 'notes'],
  listen: ['notes', 'globe', 'mail'],
  dictionary: ['sparkle', 'people', 'code'],
}

interface Props {
  page: AppPage
  hotkey: string
  onHistory: () => void
}

/** Stands in for a page that has no screen yet: what it will hold, and what works already. */
export function PlaceholderPage({ page, hotkey, onHistory }: Props) {
  const foretold = FORETOLD.find((it) => it === page)
  if (!foretold) return null
  const text = (name: string) => t(`shell.placeholder.${foretold}.${name}` as MessageKey)

  return (
    <div className="placeholder">
      <section className="placeholder-lead" data-test="placeholder">
        <span className="placeholder-tile">
          <Icon name={PAGES[foretold].icon} size={20} />
        </span>
        <strong>{text('lead')}</strong>
        <p>{text('line')}</p>
        <p>{tParts('shell.placeholder.dictationHint', { hotkey: <KeyCap key="hotkey">{hotkey}</KeyCap> })}</p>
        <Button small icon="history" onClick={onHistory}>
          {t('shell.placeholder.openHistory')}
        </Button>
      </section>
      <section className="placeholder-examples" aria-hidden="true">
        <h2>{t('shell.placeholder.example')}</h2>
        {EXAMPLE_ICONS[foretold].map((icon, place) => (
          <div key={text(`example${place + 1}.text`)} className="placeholder-row">
            <Icon name={icon} />
            <span>{text(`example${place + 1}.text`)}</span>
            <small>
              {foretold === 'dictionary' ? t('shell.workspace.personal') : text(`example${place + 1}.at`)}
            </small>
          </div>
        ))}
      </section>
    </div>
  )
}
