/** What a build may set: the bundlers put a value in the place of these names, or leave them undefined. */
declare const BUILD_SUPPORT_EMAIL: string | undefined
declare const BUILD_WEB_DOMAIN: string | undefined

export const SUPPORT_EMAIL =
  typeof BUILD_SUPPORT_EMAIL === 'string' ? BUILD_SUPPORT_EMAIL : 'support@ravvel.app'

export const WEB_DOMAIN = typeof BUILD_WEB_DOMAIN === 'string' ? BUILD_WEB_DOMAIN : 'ravvel.app'

/** What macOS and Windows know the application by, as its packages say. */
export const APP_ID = 'inc.ostrel.voice.mac'

/** Where the released application speaks, and where every other build finds the service on its own computer. */
export const RELEASE_SERVICE_URL = `https://api.${WEB_DOMAIN}`
export const DEVELOPMENT_SERVICE_URL = 'http://127.0.0.1:8790'

const DOWNLOADS = `https://downloads.${WEB_DOMAIN}`

/** The update feed of the released application. */
export function releaseFeedUrlForPlatform(platform: string): string {
  if (platform === 'win32') return `${DOWNLOADS}/win`
  return platform === 'linux' ? `${DOWNLOADS}/linux` : DOWNLOADS
}
