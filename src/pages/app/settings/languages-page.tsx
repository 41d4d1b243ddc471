/*
 * Lets the person pick the language of dictation and the one that translations are typed in. Both
 * lists get the same settings and the same way to change them, and they mark a row by comparing
 * its code with the stored one. The languages of dictation are a fixed table, while those of
 * translation are asked for when their list is shown. That list can therefore fail by itself, and
 * the other one stays usable.
 */
import { t } from '../../../shared/i18n'
import type { PublicSettings, SettingsPatch } from '../../../shared/records/settings'
import { ravvel } from '../../kit/bridge'
import { useLive } from '../../kit/live'
import { LoadFailure } from '../../kit/loaded'
import { useSettings } from '../../kit/use-settings'
import { DICTATION_LANGUAGES } from './page-values'
import { PickRow, PickRows } from './pick-rows'

interface Props {
  settings: PublicSettings
  change: (patch: SettingsPatch) => void
}

/** The language that is spoken, and the one that Translate types. */
export function LanguagesPage() {
  const { value: settings, save } = useSettings()
  // Until the settings are there, no row could be marked rightly, so nothing is drawn.
  if (!settings) return null
  // The rows show what is stored.
  const change = (patch: SettingsPatch) => void save(patch).catch(() => {})
  return (
    <>
      <Spoken settings={settings} change={change} />
      <Translated settings={settings} change={change} />
    </>
  )
}

/**
 * No stored language means that it is detected, so picking the first row stores null instead of a
 * code.
 */
function Spoken({ settings: { language }, change }: Props) {
  return (
    <PickRows heading={t('settings.group.dictation')}>
      <PickRow
        title={t('settings.languages.detect')}
        sub={t('settings.languages.detectSub')}
        on={!language}
        onPick={() => change({ language: null })}
        test="language-detect"
      />
      {Object.entries(DICTATION_LANGUAGES).map(([code, name]) => (
        <PickRow
          key={code}
          title={name}
          lang={code}
          sub={t('settings.languages.alwaysThis')}
          on={language === code}
          onPick={() => change({ language: code })}
          test={`language-${code}`}
        />
      ))}
    </PickRows>
  )
}

/**
 * An error is looked at first and offers another try. While there is neither an error nor a list,
 * nothing is drawn. Where a language has the same name in both forms, as English may, the line
 * below tells what the choice does instead of repeating the name.
 */
function Translated({ settings: { translateInto }, change }: Props) {
  const { value: languages, error, again } = useLive(translateLanguages)
  if (error)
    return (
      <section className="setting-group">
        <h2>{t('settings.languages.translateInto')}</h2>
        <LoadFailure message={t('settings.languages.loadFailed')} onRetry={again} test="translate-offline" />
      </section>
    )
  return (
    languages && (
      <PickRows heading={t('settings.languages.translateInto')}>
        {languages.map(({ code, name, nativeName }) => (
          <PickRow
            key={code}
            title={nativeName}
            lang={code}
            sub={name === nativeName ? t('settings.languages.translateTypesInIt') : name}
            on={translateInto === code}
            onPick={() => change({ translateInto: code })}
            test={`translate-${code}`}
          />
        ))}
      </PickRows>
    )
  )
}

/**
 * An answer without a list becomes an error here. Passed on as it is, it would look like a list
 * that is still loading, and the person would get no button to try again.
 */
async function translateLanguages() {
  const languages = await ravvel.settings.languages()
  if (!languages) throw new Error('The service didn’t answer')
  return languages
}
