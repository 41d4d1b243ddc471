/*
 * Draws the settings for the look of the application and for its general behaviour. The controls
 * hold no state: they show what the settings say, and a pick goes to the change function as a
 * patch with just the field that was touched. Values that aren't stored yet, or that aren't known
 * here, are given a default while drawing, and nothing is written back for that. Some rows and
 * texts depend on the platform that the bridge reports.
 */
import { LANGUAGE_PREFERENCES, localeNativeName, localeTag, negotiateLocale } from '@ravvel/i18n'
import { t } from '../../../shared/i18n'
import {
  BRAND_ACCENTS,
  DEFAULT_BRAND_ACCENT,
  type Appearance as Mode,
  type PublicSettings,
  type SettingsPatch,
} from '../../../shared/records/settings'
import { ravvel } from '../../kit/bridge'
import { RadioGroup, Segmented, Select } from '../../kit/choice'
import { Toggle } from '../../kit/controls'
import { Icon, type IconName } from '../../kit/icons'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'

/**
 * The owner of the settings does the saving. A control shows a new value once it comes back
 * through the settings.
 */
interface Props {
  settings: PublicSettings
  change: (patch: SettingsPatch) => void
}

/**
 * The order of the keys is the order of the choices on the screen. The Record type makes the
 * compiler ask for an icon as soon as Mode gets another member.
 */
const MODES: Record<Mode, IconName> = { system: 'monitor', light: 'sun', dark: 'moon' }

/**
 * Linux counts as a PC too. As a function, it reads the platform when it is asked and not when the
 * module loads.
 */
const isPc = () => ravvel.platform !== 'darwin'

/**
 * Whatever is neither win32 nor linux is called macOS, darwin included.
 */
export const osName = (platform: string): string =>
  platform === 'win32' ? 'Windows' : platform === 'linux' ? 'Linux' : 'macOS'

export function Appearance({ settings: { appearance, accent }, change }: Props) {
  // A stored accent that isn't among the offered ones would leave all swatches without a check
  // mark. The default is marked in its place, and the stored value stays as it is until the person
  // picks one.
  const current = BRAND_ACCENTS.includes(accent) ? accent : DEFAULT_BRAND_ACCENT
  return (
    <SettingGroup heading={t('settings.appearance.title')}>
      <SettingRow
        title={t('settings.appearance.title')}
        sub={t('settings.appearance.sub', { os: osName(ravvel.platform) })}
        test="set-appearance"
      >
        <Segmented
          label={t('settings.appearance.title')}
          value={appearance}
          choices={(Object.keys(MODES) as Mode[]).map((value) => ({
            value,
            icon: MODES[value],
            label: t(`settings.appearance.mode.${value}`),
            test: `appearance-${value}`,
          }))}
          onPick={(picked) => change({ appearance: picked })}
        />
      </SettingRow>
      <SettingRow
        title={t('settings.appearance.accent.title')}
        sub={t('settings.appearance.accent.sub')}
        test="set-accent"
      >
        <RadioGroup label={t('settings.appearance.accent.title')} className="accent-swatches">
          {BRAND_ACCENTS.map((it) => (
            // biome-ignore lint/a11y/useSemanticElements: an input can't hold the check mark.
            <button
              key={it}
              type="button"
              role="radio"
              className="accent-swatch"
              aria-checked={it === current}
              aria-label={t(`settings.appearance.accent.${it}`)}
              title={t(`settings.appearance.accent.${it}`)}
              data-accent-swatch={it}
              data-test={`settings-accent-${it}`}
              onClick={() => change({ accent: it })}
            >
              {it === current && <Icon name="check" size={14} />}
            </button>
          ))}
        </RadioGroup>
      </SettingRow>
    </SettingGroup>
  )
}

/**
 * A setting that was never stored still needs a position for its toggle. Opening at login then
 * shows as on, except in the build for the app store, where it shows as off. Minimizing to the
 * tray shows as on unless false is stored, and its row is left out on macOS.
 */
export function General({ settings, change }: Props) {
  return (
    <SettingGroup heading={t('settings.general.title')} test="set-general-section">
      <SettingRow
        title={t('settings.language.title')}
        sub={t('settings.language.sub')}
        test="set-ui-language"
      >
        <UiLanguageSelect value={settings.uiLanguage} onPick={(uiLanguage) => change({ uiLanguage })} />
      </SettingRow>
      <SettingRow
        title={t('settings.general.openAtLogin.title')}
        sub={openAtLoginLine(settings.openAtLoginStatus)}
        subTest="set-open-at-login-sub"
        test="set-open-at-login"
      >
        <Toggle
          label={t('settings.general.openAtLogin.title')}
          on={settings.openAtLogin ?? !ravvel.appStore}
          onChange={(openAtLogin) => change({ openAtLogin })}
          test="toggle-open-at-login"
        />
      </SettingRow>
      {isPc() && (
        <SettingRow
          title={t('settings.general.minimizeToTray.title')}
          sub={t('settings.general.minimizeToTray.sub')}
          test="set-minimize-to-tray"
        >
          <Toggle
            label={t('settings.general.minimizeToTray.title')}
            on={settings.minimizeToTray !== false}
            onChange={(minimizeToTray) => change({ minimizeToTray })}
            test="toggle-minimize-to-tray"
          />
        </SettingRow>
      )}
    </SettingGroup>
  )
}

/**
 * An approval that is still needed goes before the usual line, because the person has to act on
 * it. Otherwise the line names the tray on a PC and the menu bar on macOS.
 */
function openAtLoginLine(status: PublicSettings['openAtLoginStatus']): string {
  if (status === 'requires-approval') return t('settings.general.openAtLogin.requiresApproval')
  return t(isPc() ? 'settings.general.openAtLogin.subTray' : 'settings.general.openAtLogin.subMenuBar')
}

/**
 * The value is a plain string here, so it is cast to the type of the choices where the select gets
 * it.
 */
interface UiLanguageProps {
  value: string
  onPick: (value: string) => void
}

/** The interface's languages, each called as its speakers call it. */
function UiLanguageSelect({ value, onPick }: UiLanguageProps) {
  // The codes come from the shared list of preferences, and the entry for the system is one of
  // them, so the order of that list is the order on the screen.
  const choices = LANGUAGE_PREFERENCES.map((code) => {
    const test = `ui-language-${code}`
    // The name stands in its own language, so the choice carries a language tag with which the
    // browser can choose glyphs and a screen reader its voice.
    if (code !== 'system') return { value: code, label: localeNativeName(code), lang: localeTag(code), test }
    // The choice for the system also tells which language that comes to at the moment. With a
    // browser list that starts with a supported French, the label would hold the French name for
    // French. It gets no tag, since its sentence is in the language of the interface.
    const language = localeNativeName(negotiateLocale(navigator.languages))
    return { value: code, label: t('settings.language.systemWith', { language }), test }
  })
  return (
    <Select
      label={t('settings.language.title')}
      value={value as (typeof choices)[number]['value']}
      choices={choices}
      onPick={onPick}
      test="ui-language"
    />
  )
}
