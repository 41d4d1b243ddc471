/*
 * Shows the version, the state of updates, what is new and the way back to the tour. Where the app
 * store handles updates, the version and a plain text take the place of `UpdateRow`. Otherwise
 * `UpdateRow` joins the reported update state with its own two, a check under way and a refused
 * one, and `shownUpdate` turns the result into title, line and button.
 */
import './about-page.css'
import { type ReactNode, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { UpdateState } from '../../../shared/records/app'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { useLive } from '../../kit/live'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import { updateCheckedText, useUpdateState } from '../../kit/update'
import { useSettings } from '../../kit/use-settings'
import { DeveloperControls } from './developer-controls'

/** Which Ravvel this is, whether there is a newer one, and its tour. */
export function AboutPage() {
  const { value: settings, save } = useSettings()
  const status = useLive(ravvel.app.status).value
  const notes = useLive(ravvel.update.currentNotes).value
  // The developer controls need the settings, and the page waits for them as a whole. The version
  // and the notes may arrive later.
  if (!settings) return null
  // Holds the place of the version until the status has been read.
  const version = status?.version ?? '…'
  return (
    <>
      <SettingGroup>
        {ravvel.appStore ? (
          <>
            <SettingRow title={t('settings.about.versionTitle')} value={version} />
            <SettingRow title={t('settings.about.updatesTitle')} sub={t('settings.about.updatesAppStore')} />
          </>
        ) : (
          <UpdateRow version={version} />
        )}
        {!ravvel.appStore && notes && notes.notes.length > 0 && (
          <section className="about-notes" data-test="about-whats-new">
            <h3>{t('settings.about.whatsNew', { version: notes.version })}</h3>
            <ul>
              {notes.notes.slice(0, 3).map((note) => (
                <li key={note}>{note}</li>
              ))}
            </ul>
          </section>
        )}
      </SettingGroup>
      <SettingGroup>
        <SettingRow title={t('settings.about.replayTour')} sub={t('settings.about.replayTourBody')}>
          <Button small test="replay-tour" onClick={() => ravvel.setup.run()}>
            {t('settings.about.setup.action')}
          </Button>
        </SettingRow>
      </SettingGroup>
      {settings.devControls && <DeveloperControls settings={settings} save={save} status={status} />}
    </>
  )
}

function UpdateRow({ version }: { version: string }) {
  // The state that is reported to the window, which can change without a check from this row.
  const told = useUpdateState()
  const [isChecking, setChecking] = useState(false)
  /** Why there was no check at all, which changes nothing of the update itself. */
  const [refused, setRefused] = useState<UpdateState | null>(null)
  // A check started here shows at once, whatever is reported, except over 'downloaded': an update
  // that is ready keeps its install button during the check.
  const update = isChecking && told.state !== 'downloaded' ? ({ state: 'checking' } as const) : told
  // A refusal shows just while nothing else is going on. With `told` idle, a check after a refusal
  // goes from 'error' to 'checking', then back to 'error' or to idle; a reported 'available' hides
  // the refusal.
  const shown = update.state === 'idle' && refused ? refused : update

  async function check(): Promise<void> {
    setChecking(true)
    // A request that fails outright counts as no answer, so the lines below still run and the
    // button doesn't stay busy.
    const answer = await ravvel.update.check().catch(() => null)
    // Any answer but an error clears the last refusal. What the check found isn't taken from the
    // answer but from `told`.
    setRefused(answer?.state === 'error' ? answer : null)
    setChecking(false)
  }
  // Gets `shown` rather than `told`, so the words and the button agree with the state written to
  // `data-state`.
  const { title, line, action } = shownUpdate(shown, check)
  return (
    <div data-test="update-row" data-state={shown.state}>
      <SettingRow
        title={<span data-test="about-version">{t('settings.about.appVersion', { version })}</span>}
        sub={
          <>
            <span data-test="update-title">{title}</span>
            {line}
          </>
        }
      >
        {action}
      </SettingRow>
    </div>
  )
}

/**
 * A missing `action` means there is nothing to press, as during a download or an installation.
 */
interface ShownUpdate {
  title: string
  line?: ReactNode
  action?: ReactNode
}

/** What the row says of an update, and what the person can do about it. */
function shownUpdate(update: UpdateState, check: () => void): ShownUpdate {
  // Shared by the states in which a check makes sense. It stays in place while checking and turns
  // busy, instead of vanishing under the pointer.
  const checkNow = (
    <Button small busy={update.state === 'checking'} test="update-check" onClick={check}>
      {t('settings.about.update.checkNow')}
    </Button>
  )
  const restarts = <span className="update-line">{t('settings.about.update.restartsToFinish')}</span>
  switch (update.state) {
    case 'checking':
      return { title: t('settings.about.update.checking'), action: checkNow }
    case 'downloading':
      // The update itself is handed over as the values for the message.
      return {
        title: t('settings.about.update.downloading', update),
        line: <Progress percent={update.percent} />,
      }
    case 'available':
      // A manual update waits for the person to press the button. Any other is described as
      // downloading already, though without a bar, since this state brings no percentage to it.
      return update.manual
        ? {
            title: t('settings.about.update.available', update),
            action: (
              <Button small look="primary" test="update-download" onClick={() => ravvel.update.download()}>
                {t('settings.about.update.download')}
              </Button>
            ),
          }
        : { title: t('settings.about.update.downloading', update) }
    case 'downloaded':
      return {
        title: t(
          update.critical ? 'settings.about.update.securityReady' : 'settings.about.update.ready',
          update,
        ),
        line: restarts,
        action: (
          <Button small look="primary" test="update-install" onClick={() => ravvel.update.install()}>
            {t('settings.about.update.install')}
          </Button>
        ),
      }
    case 'installing':
      return { title: t('settings.about.update.installing', update), line: restarts }
    // Serves both an error reported for the update and a refusal kept by `UpdateRow`, so its
    // message is shown as it came and a new check is offered.
    case 'error':
      return {
        title: t('settings.about.update.errorStatus'),
        line: (
          <span className="update-line" role="status" data-test="update-error">
            {update.message}
          </span>
        ),
        action: checkNow,
      }
    // Takes 'upToDate' and 'idle'. Just the former has a time of the last check, and without text
    // for it the line is left out.
    default: {
      const checkedAt = update.state === 'upToDate' ? update.checkedAt : undefined
      const checked = updateCheckedText(checkedAt, Date.now())
      return {
        title: t('settings.about.update.upToDate'),
        line: checked && <span className="update-line">{checked}</span>,
        action: checkNow,
      }
    }
  }
}

/** Its beginning shows, too. */
const LEAST_PERCENT = 4

/**
 * The bar never falls below 4 or rises above 100: 0 shows as 4, 50 as 50 and 130 as 100.
 */
const Progress = ({ percent }: { percent: number }) => (
  <progress
    className="update-progress"
    max={100}
    value={Math.min(100, Math.max(LEAST_PERCENT, percent))}
    data-test="update-progress"
  />
)
