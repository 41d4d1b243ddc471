/*
 * Fills the recording's menu with pausing, questions, docking and the choice of microphone.
 * Actions are wrapped in the choose that the menu hands in. A chosen microphone is written to the
 * settings, and the check marks are read back from there.
 */
import { t } from '../../../../shared/i18n'
import { ravvel } from '../../../kit/bridge'
import { useLive } from '../../../kit/live'
import { type Choose, MenuItem, MenuRule } from '../../../kit/menu'
import { useSettings } from '../../../kit/use-settings'
import type { OpenNote } from '../open-note'

interface Props {
  open: OpenNote
  isPaused: boolean
  choose: Choose
}

export function RecordingMenu({ open, isPaused, choose }: Props) {
  const { ask, attempt, app } = open
  // This mark stands on the page's root element, which React doesn't watch: the entry shows what
  // held when the menu was last drawn.
  const isDocked = document.documentElement.dataset.panel === 'meeting'
  return (
    <>
      {!isPaused && (
        <MenuItem
          icon="pause"
          test="note-pause"
          onClick={choose(() => attempt(ravvel.notes.pause(), t('notes.error.pauseRecording')))}
        >
          {t('notes.live.pause')}
        </MenuItem>
      )}
      <MenuItem icon="speech" test="live-ask-toggle" onClick={choose(() => ask.show('window'))}>
        {t('notes.ask.drawer.title')}
      </MenuItem>
      <MenuItem
        icon="sidebar"
        test="note-dock-toggle"
        onClick={choose(() => ravvel.notes.dockMeetingPanel(!isDocked))}
      >
        {t(isDocked ? 'notes.live.undock' : 'notes.live.dock')}
      </MenuItem>
      <MenuRule />
      <p className="menu-heading">{t('notes.live.microphone')}</p>
      <Microphones choose={choose} onCheck={() => app.go('settings', 'microphone')} />
      <MenuRule />
      <p className="menu-note" data-test="consent-notice">
        {t('notes.live.consentNotice')}
      </p>
    </>
  )
}

/** Read each time the menu opens: people plug in what they want to use. */
function Microphones({ choose, onCheck }: { choose: Choose; onCheck: () => void }) {
  const settings = useSettings()
  const { value } = useLive(ravvel.settings.devices)
  // A list that hasn't arrived counts as empty, so the entry for checking the microphone stands
  // there until devices are known, and stays if there are none.
  const devices = value ?? []
  // Null means the automatic choice. It also holds while the settings load, so that entry is
  // checked meanwhile.
  const chosen = settings.value?.microphone ?? null
  // Names the device behind the automatic choice; if none is marked as default, the entry does
  // without a name.
  const standard = devices.find((it) => it.default)
  // Makes the handler for an entry. The check mark moves only when the settings' value does, so a
  // save that fails leaves it where it was.
  const pick = (microphone: string | null) => choose(() => settings.save({ microphone }).catch(() => {}))
  return (
    <>
      <MenuItem checked={chosen === null} test="note-mic-auto" onClick={pick(null)}>
        {standard ? t('notes.live.micAutoNamed', { device: standard.name }) : t('notes.live.micAuto')}
      </MenuItem>
      {devices.map(({ uid, name }) => (
        <MenuItem key={uid} checked={uid === chosen} test={`note-mic-${name}`} onClick={pick(uid)}>
          {name}
        </MenuItem>
      ))}
      {devices.length === 0 && (
        <MenuItem icon="mic" test="note-mic" onClick={choose(onCheck)}>
          {t('notes.live.micCheck')}
        </MenuItem>
      )}
    </>
  )
}
