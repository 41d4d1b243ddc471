import './placeholder.css'
import { type MessageKey, t, tParts } from '../../shared/i18n'
import type { AppPage } from '../../shared/ipc'
import { BarPill } from '../bar/pill'
import { Button, KeyCap } from '../kit/controls'
import { Icon, type IconName } from '../kit/icons'
import { historyExampleItems } from './history/rows'
import { PAGES } from './pages'

type Example = [icon: IconName, text: string, at: string]

interface Foretold {
  lead: MessageKey
  line?: MessageKey
  examples?: () => Example[]
}

const examplesOf = (page: 'notes' | 'listen', icons: [IconName, IconName, IconName]) => (): Example[] =>
  icons.map((icon, place) => {
    const example = `shell.placeholder.${page}.example${(place + 1) as 1 | 2 | 3}` as const
    return [icon, t(`${example}.text`), t(`${example}.at`)]
  })

/** What the pages will hold that have no screen yet. */
const FORETOLD: Partial<Record<AppPage, Foretold>> = {
  notes: {
    lead: 'shell.placeholder.notes.lead',
    line: 'shell.placeholder.notes.line',
    examples: examplesOf('notes', ['notes', 'notes', 'notes']),
  },
  listen: {
    lead: 'shell.placeholder.listen.lead',
    line: 'shell.placeholder.listen.line',
    examples: examplesOf('listen', ['notes', 'globe', 'mail']),
  },
  dictionary: {
    lead: 'shell.placeholder.dictionary.lead',
    line: 'shell.placeholder.dictionary.line',
    examples: () => [
      ['sparkle', t('shell.placeholder.dictionary.example1.text'), t('shell.workspace.personal')],
      ['people', t('shell.placeholder.dictionary.example2.text'), t('shell.workspace.personal')],
      ['code', t('shell.placeholder.dictionary.example3.text'), t('shell.workspace.personal')],
    ],
  },
  snippets: {
    lead: 'library.snippets.personalBanner.title',
    line: 'library.snippets.personalBanner.body',
  },
  style: {
    lead: 'library.style.how',
    examples: () => [
      ['mail', t('library.style.kind.email'), t('library.style.apps.email')],
      ['speech', t('library.style.kind.messaging'), t('library.style.apps.messaging')],
      ['code', t('library.style.kind.code'), t('library.style.apps.code')],
    ],
  },
}

interface Props {
  page: AppPage
  hotkey: string
  onHistory: () => void
}

/** Stands in for a page that has no screen yet: what it will hold, and what works already. */
export function PlaceholderPage({ page, hotkey, onHistory }: Props) {
  const { lead, line, examples } = FORETOLD[page] ?? {}
  return (
    <div className="placeholder" data-test="placeholder">
      <section className="placeholder-lead">
        <span className="placeholder-tile">
          <Icon name={PAGES[page].icon} size={20} />
        </span>
        {lead && <strong>{t(lead)}</strong>}
        {line && <p>{t(line)}</p>}
        <p>{tParts('shell.placeholder.dictationHint', { hotkey: <KeyCap key="hotkey">{hotkey}</KeyCap> })}</p>
        <Button small icon="history" onClick={onHistory}>
          {t('shell.placeholder.openHistory')}
        </Button>
      </section>
      {examples && <Examples examples={examples()} />}
    </div>
  )
}

/** Home until it has its figures: how to dictate, and what comes of it. */
export function HomePlaceholder({ hotkey, onHistory }: Omit<Props, 'page'>) {
  const dictated = historyExampleItems().map(
    ({ formatted, appName }, place): Example => [HOME_ICONS[place]!, formatted, appName!],
  )
  return (
    <div className="placeholder" data-test="placeholder">
      <section className="home-lead">
        <div className="home-pill" inert>
          <BarPill state="listen" secs={7} levels={SPOKEN} quiet={false} hotkey={hotkey} />
        </div>
        <h1>{tParts('home.next.first.title', { hotkey: <KeyCap key="hotkey">{hotkey}</KeyCap> })}</h1>
        <p>{t('setup.test.body.nothing')}</p>
        <Button small icon="history" onClick={onHistory}>
          {t('shell.placeholder.openHistory')}
        </Button>
      </section>
      <Examples examples={dictated} />
    </div>
  )
}

const HOME_ICONS: IconName[] = ['mail', 'speech', 'terminal']
const SPOKEN = [0.3, 0.5, 0.9, 0.7, 0.4, 0.8, 0.6, 0.95, 0.7]

function Examples({ examples }: { examples: Example[] }) {
  return (
    <section className="placeholder-examples" aria-hidden="true">
      <h2>{t('shell.placeholder.example')}</h2>
      {examples.map(([icon, text, at]) => (
        <div key={text} className="placeholder-row">
          <Icon name={icon} />
          <span>{text}</span>
          <small>{at}</small>
        </div>
      ))}
    </section>
  )
}
