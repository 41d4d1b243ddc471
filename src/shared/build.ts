/** What a build may set: the bundlers put a value in the place of these names, or leave them undefined. */
declare const BUILD_SUPPORT_EMAIL: string | undefined
declare const BUILD_WEB_DOMAIN: string | undefined

export const SUPPORT_EMAIL =
  typeof BUILD_SUPPORT_EMAIL === 'string' ? BUILD_SUPPORT_EMAIL : 'support@ravvel.app'

export const WEB_DOMAIN = typeof BUILD_WEB_DOMAIN === 'string' ? BUILD_WEB_DOMAIN : 'ravvel.app'
