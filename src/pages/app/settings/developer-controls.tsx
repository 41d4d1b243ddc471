/*
 * Offers the settings used during development: a switch for the fake service, the service address,
 * a shared device key and a line about the running build. The fields keep a local draft and write
 * through the save function they are given. The address field returns to the stored value when an
 * entry is refused, while the key field keeps its draft after a failed save and is emptied after a
 * successful one.
 */
import { useEffect, useState } from 'react'
import type { AppStatus } from '../../../shared/records/app'
import type { PublicSettings } from '../../../shared/records/settings'
import { Button, Toggle } from '../../kit/controls'
import { useSavedField } from '../../kit/saved-field'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import type { LiveSettings } from '../../kit/use-settings'

/**
 * A null status leaves out the build row; the other controls work without it.
 */
interface Props extends Pick<LiveSettings, 'save'> {
  settings: PublicSettings
  status: AppStatus | null
}

/** For whoever works on Ravvel: no released copy shows them, so that they are in English only. */
export function DeveloperControls({ settings, save, status }: Props) {
  const { fakeService } = settings
  return (
    <SettingGroup heading="Developer" test="dev-controls">
      <SettingRow title="Fake service" sub="Answers fixed text after a short wait, with no network.">
        <Toggle
          label="Fake service"
          on={fakeService}
          onChange={(on) => void save({ fakeService: on }).catch(() => {})}
          test="fake-service-toggle"
        />
      </SettingRow>
      <ServiceAddress settings={settings} save={save} />
      <DeviceKey settings={settings} save={save} />
      {status && <SettingRow title="This build" sub={buildLine(status)} />}
    </SettingGroup>
  )
}

/**
 * Joins the parts with a middle dot, as in "Helper … · key … · History in the native core database
 * · … service". Any store other than 'core' is told as history.jsonl.
 */
function buildLine({ helper, hotkey, store, service }: AppStatus): string {
  const history = store === 'core' ? 'the native core database' : 'history.jsonl'
  return [`Helper ${helper}`, `key ${hotkey}`, `History in ${history}`, `${service} service`].join(' · ')
}

function ServiceAddress({ settings: { serviceUrl }, save }: Omit<Props, 'status'>) {
  const [typed, setTyped] = useState(serviceUrl)
  const [problem, setProblem] = useState<string | null>(null)
  // When the stored address changes, it replaces the draft, including one that is half typed.
  useEffect(() => setTyped(serviceUrl), [serviceUrl])

  // Runs when the field loses focus; Enter only takes the focus away, so both ways end here. The
  // draft is trimmed, compared, checked and then saved, and each path sets the field to an address
  // that is stored or was just returned by the save.
  async function keep(): Promise<void> {
    const wanted = typed.trim()
    setProblem(null)
    // Covers a draft that differs by surrounding spaces alone: the field is tidied and nothing is
    // saved.
    if (wanted === serviceUrl) return setTyped(serviceUrl)
    if (!isServiceAddress(wanted)) {
      setTyped(serviceUrl)
      return setProblem('Enter a valid http:// or https:// address.')
    }
    // A rejected save becomes null, which puts the old address back in the field. Comparing the
    // returned address with the wanted one then reports both a rejection and a save that came back
    // with another value.
    const saved = await save({ serviceUrl: wanted }).catch(() => null)
    setTyped(saved?.serviceUrl ?? serviceUrl)
    if (saved?.serviceUrl !== wanted) setProblem('That service address could not be saved.')
  }
  // The raw draft is compared, so a single added space already counts as a change; keep() settles
  // it.
  useSavedField(typed !== serviceUrl, keep)
  return (
    <SettingRow
      title="Service address"
      sub={problem && <Problem test="service-url-error">{problem}</Problem>}
    >
      <input
        className="input developer-field"
        type="url"
        dir="ltr"
        spellCheck={false}
        aria-label="Service address"
        value={typed}
        data-test="service-url-input"
        onChange={(event) => {
          setTyped(event.target.value)
          setProblem(null)
        }}
        onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
        onBlur={keep}
      />
    </SettingRow>
  )
}

/**
 * canParse comes first because new URL throws on text it can't parse. The protocol includes its
 * colon and the pattern is anchored at both ends, so "ftp:" is refused.
 */
function isServiceAddress(text: string): boolean {
  const address = URL.canParse(text) ? new URL(text) : null
  return address !== null && /^https?:$/.test(address.protocol) && address.host !== ''
}

/**
 * Learns only whether a key is stored, not the key itself, so the field starts empty and the dots
 * are a mere placeholder.
 */
function DeviceKey({ settings: { hasDeviceKey }, save }: Omit<Props, 'status'>) {
  const [key, setKey] = useState('')
  const [isSaving, setSaving] = useState(false)
  const [failed, setFailed] = useState(false)

  async function keep(): Promise<void> {
    setSaving(true)
    setFailed(false)
    // Both outcomes are handled here, so the line that ends the busy state is reached after a
    // rejection too. The key stays in the field then, ready for another try.
    await save({ deviceKey: key }).then(
      () => setKey(''),
      () => setFailed(true),
    )
    setSaving(false)
  }
  const line = hasDeviceKey
    ? 'Saved in the system credential store. Used only if this computer cannot register.'
    : 'Not needed: this computer registers itself.'
  return (
    <SettingRow
      title="Shared device key"
      sub={failed ? <Problem test="device-key-error">Could not save the device key.</Problem> : line}
    >
      <input
        className="input developer-field"
        type="password"
        aria-label="Shared device key"
        placeholder={hasDeviceKey ? '••••••••••••' : 'Paste a key'}
        value={key}
        data-test="device-key-input"
        onChange={(event) => setKey(event.target.value)}
      />
      <Button small disabled={!key} busy={isSaving} test="device-key-save" onClick={keep}>
        {isSaving ? 'Saving…' : 'Save'}
      </Button>
    </SettingRow>
  )
}

/**
 * The alert role lets screen readers announce the text when it appears.
 */
const Problem = ({ test, children }: { test: string; children: string }) => (
  <span role="alert" className="settings-problem" data-test={test}>
    {children}
  </span>
)
