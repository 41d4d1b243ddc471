/*
 * Composes the pictures for the practice, chat and final setup steps from imitation windows and
 * the dock. `PracticeStep` passes its live bar, result text and key caps to the mail and notes
 * scenes, which split them: the window takes the text, and `PracticeDock` turns the rest into the
 * look of the key. The chat and desktop scenes use fixed bar states and sample texts and need only
 * the caps. No scene has state or effects.
 */
import './scenes.css'
import type { ReactNode } from 'react'
import { t } from '../../../../shared/i18n'
import { practiceChecklist } from '../../../../shared/setup-practice'
import { ravvel } from '../../../kit/bridge'
import { DictatedMailBody } from '../../../kit/dictated-text'
import { Icon } from '../../../kit/icons'
import { MockWindow } from '../../../kit/mock-window'
import { type DrawnBar, IDLE_BAR } from '../use-bar'
import { Caret, MockDock } from './dock'

interface MailProps {
  isDone: boolean
  text?: string
  isPractice?: boolean
  hasCaret?: boolean
}

/**
 * The caret stands for text still to come: it shows until `isDone`, and `hasCaret` keeps it after
 * the finished body as well. An empty `text` counts as none because of `||`, so a finished letter
 * without words shows the sample body instead of a blank one.
 */
function MockMailWindow({ isDone, text, isPractice = false, hasCaret = false }: MailProps) {
  return (
    <MockWindow
      className="mock-mail"
      title={t(isPractice ? 'setup.visuals.mail.practiceTitle' : 'setup.visuals.mail.newMessageTitle')}
      toolbar={
        !isPractice && (
          <>
            <Icon name="link" size={14} />
            <Icon name="share" size={14} />
          </>
        )
      }
    >
      <MailField name={t('setup.visuals.mail.to')}>{t('setup.visuals.sample.recipient')}</MailField>
      <MailField name={t('setup.visuals.mail.subject')}>{t('setup.visuals.mail.sampleSubject')}</MailField>
      <div className="mock-letter">
        {isDone && <DictatedMailBody text={text || t('setup.visuals.mail.sampleBody')} />}
        {(!isDone || hasCaret) && <Caret />}
      </div>
    </MockWindow>
  )
}

const MailField = ({ name, children }: { name: string; children: string }) => (
  <p className="mock-field">
    <span>{name}</span> {children}
  </p>
)

interface PracticeSceneProps {
  isDone: boolean
  bar: DrawnBar
  text: string
  caps: string[]
}

/**
 * `prep` counts as held too, so the drawn key goes down before the bar has begun to listen.
 */
const isHeld = ({ state }: DrawnBar) => state === 'listen' || state === 'prep'

/**
 * The key follows the bar until the practice is done. With `idle` it is shown and cued, with
 * `prep` or `listen` it is shown as held, and with `think` it goes away, since there is nothing to
 * press. Once `isDone` is true only the bar is left, whatever its state.
 */
const PracticeDock = ({ isDone, bar, caps }: Omit<PracticeSceneProps, 'text'>) => (
  <MockDock
    bar={bar}
    caps={caps}
    isHeld={isHeld(bar)}
    isCued={!isDone && bar.state === 'idle'}
    hasKey={!isDone && bar.state !== 'think'}
  />
)

/**
 * `text` is taken out first because the dock has no use for it; what remains is exactly what
 * `PracticeDock` accepts.
 */
export const MailPracticeScene = ({ text, ...rest }: PracticeSceneProps) => (
  <>
    <MockMailWindow isPractice isDone={rest.isDone} text={text} />
    <PracticeDock {...rest} />
  </>
)

export function NotesPracticeScene({ text, ...rest }: PracticeSceneProps) {
  // This runs on every render, also before there is a result, when `PracticeStep` passes an empty
  // string. Its title and items are shown only once `isDone` is true.
  const { title, items } = practiceChecklist(text)
  // The same name stands in the sidebar and over the list, so the two can't differ. An empty title
  // from the checklist falls back to the default one.
  const name = rest.isDone ? title || t('setup.visuals.notes.defaultTitle') : t('setup.visuals.notes.newNote')
  return (
    <>
      <MockWindow
        className="mock-notes"
        sidebarWidth={140}
        sidebar={
          <>
            <p className="mock-note">
              <strong>{name}</strong>
              <small>9:41</small>
            </p>
            {[82, 60, 74, 48].map((width) => (
              <i key={width} className="mock-line" style={{ width: `${width}%` }} />
            ))}
          </>
        }
      >
        {rest.isDone ? (
          <>
            <h2>{name}</h2>
            <ul>
              {items.map((item, place) => (
                <li key={place} dir="auto">
                  {item}
                </li>
              ))}
            </ul>
          </>
        ) : (
          <Caret />
        )}
      </MockWindow>
      <PracticeDock {...rest} />
    </>
  )
}

/** What was said on one side, and what was sent on the other. */
export function ChatDemoScene({ caps }: { caps: string[] }) {
  // A frozen moment of listening, four seconds in with three levels, so that the first dock shows
  // speech going in while the second, in `think`, shows it being written.
  const listening: DrawnBar = { state: 'listen', secs: 4, levels: [0.4, 0.6, 0.8] }
  return (
    <div className="mock-chat" role="img" aria-label={t('setup.visuals.chat.ariaLabel')}>
      <MockWindow title={t('setup.visuals.sample.recipient')}>
        <p className="mock-bubble">{t('setup.visuals.chat.incoming')}</p>
        <p className="mock-bubble" data-own>
          {t('setup.visuals.chat.reply')}
        </p>
        <p className="mock-entry">
          <Caret />
          {t(
            ravvel.platform === 'darwin'
              ? 'setup.visuals.chat.placeholder.imessage'
              : 'setup.visuals.chat.placeholder.generic',
          )}
        </p>
      </MockWindow>
      <div className="mock-stages">
        <MockDock bar={listening} caps={caps} isHeld />
        <Icon name="chevronRight" size={16} />
        <MockDock bar={{ ...IDLE_BAR, state: 'think' }} caps={caps} hasKey={false} />
      </div>
    </div>
  )
}

/**
 * No `text` is passed, so the letter shows the sample body, and `hasCaret` puts the caret behind
 * it. The dock gets no bar either and rests in `IDLE_BAR`, with its key neither held nor cued. The
 * menu bar is drawn on darwin only.
 */
export const DesktopScene = ({ caps }: { caps: string[] }) => (
  <div className="mock-desktop">
    {ravvel.platform === 'darwin' && <MenuBar />}
    <MockMailWindow isDone hasCaret />
    <MockDock caps={caps} />
  </div>
)

const MenuBar = () => (
  <p className="mock-menubar">
    <strong>{t('setup.visuals.menubar.mail')}</strong>
    <MenuBarText>{t('setup.visuals.menubar.file')}</MenuBarText>
    <MenuBarText>{t('setup.visuals.menubar.edit')}</MenuBarText>
    <MenuBarText>{t('setup.visuals.menubar.view')}</MenuBarText>
    <MenuBarText>{t('setup.visuals.menubar.window')}</MenuBarText>
    <MenuBarText>{t('setup.visuals.menubar.help')}</MenuBarText>
    <Icon name="search" size={12} />
    <MenuBarText>{t('setup.visuals.menubar.clock')}</MenuBarText>
  </p>
)

const MenuBarText = ({ children }: { children: ReactNode }) => <span>{children}</span>
