import { thisDeviceName } from '../../../shared/hotkey-texts'
import { localeTag, t } from '../../../shared/i18n'
import { desktopDevicePlatform } from '../../../shared/platform'
import type { AccountView, DeviceRow } from '../../../shared/records/account'
import { ravvel } from '../../kit/bridge'
import { Icon, type IconName } from '../../kit/icons'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import { osOf } from '../../kit/shortcut-rules'
import type { SettingsPageProps } from './pages'
import { TwoStepButton } from './two-step-button'
import { OutcomeLine, useActions } from './use-actions'

type Platform = DeviceRow['platform']

/**
 * Platforms without an entry get the monitor icon.
 */
const ICONS: Partial<Record<Platform, IconName>> = { ios: 'phone', android: 'phone', ipados: 'tablet' }

/** The computers and phones that are signed in as this person. */
export function DevicesPage({ app: { account } }: SettingsPageProps) {
  const actions = useActions()
  const devices = shownDevices(account)
  // The device's id is the key of the action, which keeps the sign-outs of different devices
  // apart.
  const signOut = (id: string) =>
    actions.run(id, () => ravvel.ws.removeDevice(id), t('workspace.error.genericPleaseRetry'))

  return (
    <div>
      <SettingGroup test="devices">
        {devices.map((device) => (
          <SettingRow
            key={device.id}
            icon={<Icon name={ICONS[device.platform] ?? 'monitor'} />}
            title={<span dir="auto">{titleOf(device)}</span>}
            sub={lineOf(device)}
            test={`device-${device.id}`}
          >
            {!device.current && (
              <TwoStepButton
                label={t('settings.devices.remove')}
                sure={t('settings.devices.signItOut')}
                about={titleOf(device)}
                onSure={() => signOut(device.id)}
                test={`device-remove-${device.id}`}
                sureTest="device-remove-go"
              />
            )}
          </SettingRow>
        ))}
        {!devices.some(({ platform }) => platform === 'ios' || platform === 'android') && (
          <SettingRow
            icon={<Icon name="phone" />}
            title="iPhone"
            sub={t(
              account.status === 'signedIn'
                ? 'settings.devices.iphone.signedIn'
                : `settings.devices.iphone.signedOut.${osOf(ravvel.platform)}`,
            )}
            test="device-iphone"
          />
        )}
      </SettingGroup>
      <OutcomeLine of={actions} test="devices-problem" />
    </div>
  )
}

/** This computer first; it alone while nobody is signed in. */
function shownDevices({ status, deviceList }: AccountView): DeviceRow[] {
  // Sorts a copy, since sort() changes its array and this one belongs to the account. For a pair
  // where only the second is current the result is 1 - 0 = 1, which moves it forward; the others
  // compare as 0 and keep their order.
  if (status === 'signedIn' && deviceList.length)
    return [...deviceList].sort((one, other) => Number(other.current) - Number(one.current))
  // Also reached when someone is signed in but the list is empty. The row is marked as current, so
  // it gets no sign-out button, and its null name makes the platform's name the title.
  const platform = desktopDevicePlatform(ravvel.platform)
  return [{ id: 'this', name: null, platform, current: true, lastSeenAt: null }]
}

const NAMES: Partial<Record<Platform, string>> = {
  macos: 'Mac',
  ios: 'iPhone',
  ipados: 'iPad',
  android: 'Android',
}

/**
 * Product names are the same in every language and come from NAMES; Windows, Linux and the
 * fallback go through the translations.
 */
function platformName(platform: Platform): string {
  if (platform === 'windows' || platform === 'linux') return t(`settings.devices.platform.${platform}`)
  return NAMES[platform] ?? t('settings.devices.platform.other')
}

const titleOf = ({ name, platform }: DeviceRow): string => name ?? platformName(platform)

/**
 * The order of the checks matters: the current device is told as in use whatever its last date
 * says, and a null date must be caught before it is formatted. The date has month and day but no
 * year.
 */
function lineOf({ current, platform, lastSeenAt }: DeviceRow): string {
  if (current) return t('settings.devices.dictatingNow', { device: thisDeviceName(ravvel.platform) })
  if (lastSeenAt === null) return platformName(platform)
  const date = new Intl.DateTimeFormat(localeTag(), { month: 'short', day: 'numeric' }).format(lastSeenAt)
  return t('settings.devices.lastUsed', { platform: platformName(platform), date })
}
