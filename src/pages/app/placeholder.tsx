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
  return (
    <div className="placeholder">
      <section className="placeholder-lead" data-test="placeholder">
        <span className="placeholder-tile">
          <Icon name={PAGES[page].icon} size={20} />
        </span>
        {foretold && (
          <>
            <strong>{t(`shell.placeholder.${foretold}.lead`)}</strong>
            <p>{t(`shell.placeholder.${foretold}.line`)}</p>
          </>
        )}
        <p>{tParts('shell.placeholder.dictationHint', { hotkey: <KeyCap key="hotkey">{hotkey}</KeyCap> })}</p>
        <Button small icon="history" onClick={onHistory}>
          {t('shell.placeholder.openHistory')}
        </Button>
      </section>
      {foretold && <Examples page={foretold} />}
    </div>
  )
}

function Examples({ page }: { page: Foretold }) {
  const rows = EXAMPLE_ICONS[page].map((icon, place) => {
    const example = `shell.placeholder.${page}.example${place + 1}`
    return {
      icon,
      text: t(`${example}.text` as MessageKey),
      at: page === 'dictionary' ? t('shell.workspace.personal') : t(`${example}.at` as MessageKey),
    }
  })
  return (
    <section className="placeholder-examples" aria-hidden="true">
      <h2>{t('shell.placeholder.example')}</h2>
      {rows.map(({ icon, text, at }) => (
        <div key={text} className="placeholder-row">
          <Icon name={icon} />
          <span>{text}</span>
          <small>{at}</small>
        </div>
      ))}
    </section>
  )
}
