import { protocol } from 'electron'

/** Brings the sound of Listen to the pages; the platform has to know it before it is ready. */
const LISTEN_SCHEME = 'ravvel-listen'

export function announceListenScheme(): void {
  const privileges = { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true, stream: true }
  protocol.registerSchemesAsPrivileged([{ scheme: LISTEN_SCHEME, privileges }])
}
