/*
 * Renders a page that has no screen of its own, from a table of message keys, and exports the list
 * of examples as a component too. `PlaceholderScreen` looks the page up in `FORETOLD` and shows
 * what the entry holds. The hint about dictation and the button to History don't depend on the
 * entry.
 */
import './placeholder.css'
import { type MessageKey, t, tParts } from '../../shared/i18n'
import type { AppPage } from '../../shared/ipc'
import { Button, KeyCap } from '../kit/controls'
import { Icon, type IconName } from '../kit/icons'
import type { App } from './app'
import { Frame } from './frame'
import { PAGES } from './pages'

/**
 * `at` is the small text at the end of the row, already translated like `text`.
 */
export type Example = [icon: IconName, text: string, at: string]

interface Foretold {
  lead: MessageKey
  line?: MessageKey
  /**
   * A function, so the texts are translated when the page renders and not once when the module
   * loads.
   */
  examples?: () => Example[]
}

/**
 * Returns a function rather than the list, as `examples` wants it. The number of icons sets the
 * number of rows.
 */
const examplesOf = (page: 'notes' | 'listen', icons: [IconName, IconName, IconName]) => (): Example[] =>
  icons.map((icon, place) => {
    // Places count from 0 and the keys from 1, so the first icon gets `example1`. The cast keeps
    // the key a literal type that `t` can check, and holds just because the tuple has three icons.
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
    // These rows share one text for where they belong, so they are written out instead of coming
    // from `examplesOf`.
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
    // Borrows the names and apps of the style page's own messages, so both say the same.
    examples: () => [
      ['mail', t('library.style.kind.email'), t('library.style.apps.email')],
      ['speech', t('library.style.kind.messaging'), t('library.style.apps.messaging')],
      ['code', t('library.style.kind.code'), t('library.style.apps.code')],
    ],
  },
}

/** Stands in for a page that has no screen yet: what it will hold, and what works already. */
export function PlaceholderScreen({ app: { frame, hotkey, go }, page }: { app: App; page: AppPage }) {
  // A page without an entry, such as home, gets an empty object: lead, line and examples are then
  // left out and the rest still shows.
  const { lead, line, examples } = FORETOLD[page] ?? {}
  return (
    <Frame {...frame} active={page} heading={t(PAGES[page].label)}>
      <div className="placeholder" data-test="placeholder">
        <section className="placeholder-lead">
          <span className="placeholder-tile">
            <Icon name={PAGES[page].icon} size={20} />
          </span>
          {lead && <strong>{t(lead)}</strong>}
          {line && <p>{t(line)}</p>}
          <p>
            {tParts('shell.placeholder.dictationHint', { hotkey: <KeyCap key="hotkey">{hotkey}</KeyCap> })}
          </p>
          <Button small icon="history" onClick={() => go('history')}>
            {t('shell.placeholder.openHistory')}
          </Button>
        </section>
        {examples && <Examples examples={examples()} />}
      </div>
    </Frame>
  )
}

/**
 * Hidden from screen readers, heading included, because the rows are samples and not the person's
 * data. The text is the key of its row, so it must differ within a list.
 */
export function Examples({ examples }: { examples: Example[] }) {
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
