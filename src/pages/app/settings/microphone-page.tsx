/*
 * Lets the person choose the microphone, test it, and switch the sounds of dictation on or off. A
 * choice is saved first, and the answer is compared with what was asked for, so that a refusal can
 * be told below the list. Choosing and testing lock each other out: the rows are disabled during a
 * test, and the test is disabled while a choice is being saved. The marked row follows the stored
 * settings and not the click.
 */
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import type { Microphone } from '../../../shared/records/settings'
import { ravvel } from '../../kit/bridge'
import { Toggle } from '../../kit/controls'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import { type LiveSettings, useSettings } from '../../kit/use-settings'
import { osName } from './list-controls'
import { MicTestCard } from './mic-test-card'
import { PickRow, PickRows } from './pick-rows'
import { useMicTest } from './use-mic-test'
import { useKnownMicrophones } from './use-microphones'

/** Which microphone hears the person, whether it does, and the sounds of dictation. */
export function MicrophonePage() {
  // The hooks for the microphones and the test sit in the inner component, so they start once the
  // settings are there.
  const settings = useSettings()
  return settings.value && <Content settings={settings} chosen={settings.value.microphone} />
}

function Content({ settings: { value, save }, chosen }: { settings: LiveSettings; chosen: string | null }) {
  const known = useKnownMicrophones()
  const microphones = known ?? []
  const test = useMicTest()
  const [saving, setSaving] = useState(false)
  const [refused, setRefused] = useState(false)

  // A failed save becomes null, and its microphone is then undefined. That differs from a uid and,
  // by the strict comparison, from the null of the system default too, so both cases count as
  // refused. A later choice that is accepted takes the message away again.
  async function choose(microphone: string | null): Promise<void> {
    setSaving(true)
    const saved = await save({ microphone }).catch(() => null)
    // The helper may have refused it.
    setRefused(saved?.microphone !== microphone)
    // The failure was caught above, so this line is reached either way and the rows don't stay
    // locked.
    setSaving(false)
  }

  // A uid of null stands for the default of the system, both in the settings and in the row that
  // is compared with them.
  const row = (uid: string | null, title: string, sub: string) => (
    <PickRow
      key={uid}
      title={title}
      sub={sub}
      on={uid === chosen}
      disabled={saving || test.active}
      onPick={() => choose(uid)}
      test={`microphone-${uid ?? 'system'}`}
    />
  )
  const soundEffects = t('settings.microphone.soundEffects.title')
  return (
    <>
      <MicTestCard test={test} device={testedDevice(chosen, microphones)} disabled={saving} />
      <div>
        <PickRows heading={t('settings.microphone.inputDevice')}>
          {row(
            null,
            t('settings.microphone.systemDefault'),
            t('settings.microphone.systemDefaultSub', { os: osName(ravvel.platform) }),
          )}
          {microphones.map((it) =>
            row(
              it.uid,
              it.name,
              t(it.default ? 'settings.microphone.currentInput' : 'settings.microphone.input'),
            ),
          )}
        </PickRows>
        <p role="status" className="settings-problem" data-test="microphone-refused">
          {refused && t('settings.microphone.selectFailed')}
        </p>
      </div>
      {/* Below a list that is still growing, it would jump. */}
      {known && (
        <SettingGroup heading={t('settings.microphone.soundHeading')}>
          <SettingRow title={soundEffects} sub={t('settings.microphone.soundEffects.sub')}>
            <Toggle
              label={soundEffects}
              on={value?.soundEffects !== false}
              onChange={(on) => void save({ soundEffects: on }).catch(() => {})}
              test="set-sound-effects"
            />
          </SettingRow>
        </SettingGroup>
      )}
    </>
  )
}

/**
 * With a chosen uid the device is looked up by it, and without one the device marked as default is
 * taken. A chosen microphone that isn't in the list is told as unavailable instead of being passed
 * off as the default. Without a choice, the name of the default is put into the text if there is
 * one.
 */
function testedDevice(chosen: string | null, microphones: Microphone[]): string {
  const device = microphones.find((it) => (chosen ? it.uid === chosen : it.default))?.name
  if (chosen) return device ?? t('settings.microphone.selectedUnavailable')
  return device
    ? t('settings.microphone.systemDefaultWith', { device })
    : t('settings.microphone.systemDefault')
}
