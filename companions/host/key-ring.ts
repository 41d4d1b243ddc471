type Store = ReturnType<Electron.SafeStorage['getSelectedStorageBackend']>

/** By the switch `password-store`. */
const STORES: Partial<Record<string, Store>> = {
  'gnome-libsecret': 'gnome_libsecret',
  kwallet: 'kwallet',
  kwallet5: 'kwallet5',
  kwallet6: 'kwallet6',
  basic: 'basic_text',
}

/** Where Chromium looks for a key ring unasked; on any other desktop it takes none, though one may be running. */
const WITH_KEY_RING = ['GNOME', 'Unity', 'X-Cinnamon', 'Deepin', 'Pantheon', 'XFCE', 'UKUI']

/** What Chromium takes, whether it runs or not. `named`: the switch `password-store`. */
export function selectedStore(named: string): Store {
  const desktops = (process.env.XDG_CURRENT_DESKTOP ?? '').split(':')
  const chosen = STORES[named]
  if (chosen) return chosen
  if (desktops.includes('KDE')) return process.env.KDE_SESSION_VERSION === '6' ? 'kwallet6' : 'kwallet5'
  return desktops.some((it) => WITH_KEY_RING.includes(it)) ? 'gnome_libsecret' : 'basic_text'
}

/** Under which name each is found on the session's bus. */
const SERVICES: Partial<Record<Store, string>> = {
  gnome_libsecret: 'org.freedesktop.secrets',
  kwallet: 'org.kde.kwalletd',
  kwallet5: 'org.kde.kwalletd5',
  kwallet6: 'org.kde.kwalletd6',
}

export const keyRing = { answers: false }

/** Looks once, as Chromium does: a key ring that comes later is for the next start. */
export async function findKeyRing(named: string): Promise<void> {
  const service = SERVICES[selectedStore(named)]
  const isTaken = process.env.RAVVEL_HOST_KEY_RING === '1'
  keyRing.answers = service !== undefined && (isTaken || (await answersAs(service)))
}

async function answersAs(service: string): Promise<boolean> {
  const busAddress = process.env.DBUS_SESSION_BUS_ADDRESS
  if (!busAddress) return false
  const dbus = (await import('dbus-native')).default
  const bus = dbus.createClient({ busAddress, timeout: 5000 })
  const unreachable = new Promise<false>((resolve) => {
    bus.connection.on('error', () => resolve(false))
  })
  // Where none runs, the bus starts the one that is installed.
  const ping = { destination: service, path: '/', interface: 'org.freedesktop.DBus.Peer', member: 'Ping' }
  const answered = bus.invoke(ping).then(
    () => true,
    () => false,
  )
  const answer = await Promise.race([answered, unreachable])
  bus.connection.end()
  return answer
}
