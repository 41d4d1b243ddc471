/*
 * Draws a likeness of the system's settings page for a permission, with Ravvel's own row among
 * other entries, for people to compare with the real one. `settingsOf` picks the words and rows by
 * platform, and the component lays them out in a `MockWindow`. Most texts are kept as message keys
 * and translated while rendering. Nothing in it can be operated, and the whole drawing is hidden
 * from screen readers.
 */
import './privacy-settings-pane.css'
import { type MessageKey, t } from '../../shared/i18n'
import { BrandMark } from './brand'
import { ravvel } from './bridge'
import { Icon } from './icons'
import { MockPointer, MockWindow } from './mock-window'

/** The page of the system's settings that a permission belongs to; only macOS has more than one. */
type PrivacyPane = 'accessibility' | 'inputMonitoring' | 'microphone' | 'screenAudio'

/**
 * Ravvel's switch is drawn on for `ok` alone. `ask` adds the pointer beside it; `confirm` adds the
 * password prompt on macOS and nothing on other platforms.
 */
interface Props {
  /** Still to be switched on, on but to be confirmed with a finger or a password, or done. */
  state: 'ask' | 'confirm' | 'ok'
  pane: PrivacyPane
}

/** Another entry of the list: an application, or a switch of the system's own. */
type Row = [name: string, isOn: boolean]

/**
 * The `MessageKey` fields are translated by the component, whereas the names in the rows are shown
 * as they are. A row's name that needs translating must therefore be translated before it gets in
 * here.
 */
interface Settings {
  search: MessageKey
  /** In groups; the one chosen is named apart. */
  sidebar: MessageKey[][]
  /**
   * Has to be one of the keys in `sidebar`, or no entry is marked as chosen.
   */
  chosen: MessageKey
  title: MessageKey
  about: MessageKey
  before: Row
  /**
   * The names serve as React keys, so they must differ from each other.
   */
  after: Row[]
}

/** The system's settings, drawn as they open, with the switch to press. */
export function PrivacySettingsPane({ state, pane }: Props) {
  // Looked up at each render, so that row names translated along the way follow the interface's
  // language.
  const { search, sidebar, chosen, title, about, before, after } = settingsOf(pane)
  return (
    <div aria-hidden="true">
      <MockWindow
        className="privacy-pane"
        title={t(title)}
        sidebarWidth={200}
        sidebar={
          <>
            <div className="privacy-search">{t(search)}</div>
            {sidebar.flatMap((group) =>
              group.map((key, place) => (
                <div
                  key={key}
                  className="privacy-side"
                  data-chosen={key === chosen || undefined}
                  data-first={place === 0 || undefined}
                >
                  {t(key)}
                </div>
              )),
            )}
          </>
        }
      >
        <p className="privacy-about">{t(about)}</p>
        <ul className="privacy-apps">
          <AppRow row={before} />
          <li data-own>
            <BrandMark size={20} />
            <span>Ravvel</span>
            <span className="privacy-switch" data-on={state === 'ok' || undefined} />
            {state === 'ask' && <MockPointer />}
          </li>
          {after.map((row) => (
            <AppRow key={row[0]} row={row} />
          ))}
        </ul>
        {state === 'confirm' && ravvel.platform === 'darwin' && <Confirmation />}
      </MockWindow>
    </div>
  )
}

/**
 * `undefined` leaves the attribute out, whereas a plain `false` would be written as
 * `data-on="false"` and still match a selector that only asks for its presence.
 */
const AppRow = ({ row: [name, isOn] }: { row: Row }) => (
  <li>
    <span>{name}</span>
    <span className="privacy-switch" data-on={isOn || undefined} />
  </li>
)

const Confirmation = () => (
  <div className="privacy-auth">
    <div>
      <Icon name="lock" size={28} />
      <strong>{t('setup.visuals.macSettings.sidebar.privacySecurity')}</strong>
      {t('setup.visuals.macAuth.body')}
      <small>{t('setup.visuals.macAuth.usePassword')}</small>
      <small>{t('setup.visuals.macAuth.cancel')}</small>
    </div>
  </div>
)

/**
 * The pane matters on macOS only: Windows and Linux show one and the same page whichever is asked
 * for.
 */
function settingsOf(pane: PrivacyPane): Settings {
  if (ravvel.platform === 'win32') return WINDOWS
  if (ravvel.platform === 'linux') {
    // The missing row is added at call time because its name is translated. The spread makes a new
    // object and leaves the shared constant as it was.
    return { ...LINUX, after: [[t('setup.visuals.linuxSettings.defaultMic'), true]] }
  }
  // The first application goes above Ravvel's row and the rest below it, so a list of three gives
  // one above and two below, all switched off.
  const [first, ...others] = MAC_APPS[pane]
  return {
    ...MAC,
    title: `setup.visuals.macSettings.pane.${pane}`,
    about: `setup.visuals.macSettings.desc.${pane}`,
    before: [first, false],
    after: others.map((name) => [name, false]),
  }
}

/**
 * The tuple type demands at least one name for each pane, so the first one taken in `settingsOf`
 * is there without a check.
 */
const MAC_APPS: Record<PrivacyPane, [string, ...string[]]> = {
  accessibility: ['Automator', 'Script Editor', 'Terminal'],
  inputMonitoring: ['Keyboard Maestro', 'Raycast', 'Terminal'],
  microphone: ['FaceTime', 'Voice Memos', 'Zoom'],
  screenAudio: ['Loom', 'OBS', 'QuickTime Player'],
}

/**
 * What the macOS panes have in common. Title, description and rows depend on the pane and are
 * added in `settingsOf`, where a new pane also needs a message for each of the first two.
 */
const MAC: Pick<Settings, 'search' | 'sidebar' | 'chosen'> = {
  search: 'setup.visuals.macSettings.search',
  sidebar: [
    [
      'setup.visuals.macSettings.sidebar.wifi',
      'setup.visuals.macSettings.sidebar.bluetooth',
      'setup.visuals.macSettings.sidebar.network',
    ],
    ['setup.visuals.macSettings.sidebar.notifications', 'setup.visuals.macSettings.sidebar.sound'],
    [
      'setup.visuals.macSettings.sidebar.general',
      'setup.visuals.macSettings.sidebar.appearance',
      'setup.visuals.macSettings.sidebar.controlCentre',
      'setup.visuals.macSettings.sidebar.privacySecurity',
    ],
    [
      'setup.visuals.macSettings.sidebar.desktopDock',
      'setup.visuals.macSettings.sidebar.displays',
      'setup.visuals.macSettings.sidebar.keyboard',
      'setup.visuals.macSettings.sidebar.trackpad',
    ],
  ],
  chosen: 'setup.visuals.macSettings.sidebar.privacySecurity',
}

const WINDOWS: Settings = {
  search: 'setup.visuals.winSettings.search',
  sidebar: [
    [
      'setup.visuals.winSettings.sidebar.system',
      'setup.visuals.winSettings.sidebar.bluetoothDevices',
      'setup.visuals.winSettings.sidebar.sound',
      'setup.visuals.winSettings.sidebar.privacySecurity',
    ],
  ],
  chosen: 'setup.visuals.winSettings.sidebar.privacySecurity',
  title: 'setup.visuals.winSettings.title',
  about: 'setup.visuals.winSettings.desc',
  // A getter, so that the name is translated whenever the settings are read. A plain property
  // would be translated once, as the module loads, and keep that language from then on.
  get before(): Row {
    return [t('setup.visuals.winSettings.micAccess'), true]
  },
  after: [['Microsoft Teams', true]],
}

/**
 * Leaving `after` out of the type makes the compiler insist that `settingsOf` supplies it.
 */
const LINUX: Omit<Settings, 'after'> = {
  search: 'setup.visuals.linuxSettings.search',
  sidebar: [
    [
      'setup.visuals.linuxSettings.sidebar.network',
      'setup.visuals.linuxSettings.sidebar.bluetooth',
      'setup.visuals.linuxSettings.sidebar.sound',
      'setup.visuals.linuxSettings.sidebar.keyboard',
    ],
  ],
  chosen: 'setup.visuals.linuxSettings.sidebar.sound',
  title: 'setup.visuals.linuxSettings.title',
  about: 'setup.visuals.linuxSettings.desc',
  before: ['PipeWire / PulseAudio', true],
}
