import * as z from 'zod'
import { changesSomething, email, id, record, text, time, trimmed, url } from './values'

/** Names the workspace that a signed-in call belongs to; without it, the person's own. */
export const WORKSPACE_HEADER = 'X-Workspace-Id'

export const Platform = z.enum(['macos', 'windows', 'linux', 'ios', 'ipados', 'android', 'other'])
export type Platform = z.infer<typeof Platform>

export function isMobilePlatform(platform: Platform): boolean {
  return platform === 'ios' || platform === 'ipados' || platform === 'android'
}

export function hasMobileDevice(devices: readonly { platform: Platform }[]): boolean {
  return devices.some((device) => isMobilePlatform(device.platform))
}

export const UiLanguage = z.enum([
  'en',
  'de',
  'fr',
  'es',
  'pt-BR',
  'it',
  'nl',
  'pl',
  'ja',
  'ko',
  'zh-Hans',
  'zh-Hant',
])
export type UiLanguage = z.infer<typeof UiLanguage>

export const DeviceInfo = record(() => ({ platform: Platform, name: text(1, 100).optional() }))
export type DeviceInfo = z.infer<typeof DeviceInfo>

const secret = z.string().min(20)

/** The credential is given out once; later device calls carry it as `Authorization: Device <credential>`. */
export const DeviceRegistration = record(() => ({ deviceId: id, credential: secret }))
export type DeviceRegistration = z.infer<typeof DeviceRegistration>

export const Device = record(() => ({
  id,
  platform: Platform,
  name: z.string().nullable(),
  createdAt: time,
  lastSeenAt: time.nullable(),
  /** The device that asked. */
  current: z.boolean(),
}))
export type Device = z.infer<typeof Device>

/** A stored photo: each of its files is at `base`, a slash, the size, a dot and the format. */
export const Photo = record(() => ({ base: url, source: z.enum(['upload', 'google']), updatedAt: time }))
export type Photo = z.infer<typeof Photo>

/** `photoUrl` is the 256-pixel JPEG; null means to draw initials. */
export const photoFields = { photoUrl: url.nullish(), photo: Photo.nullish() }

export const PhotoChanged = record(() => photoFields)
export type PhotoChanged = z.infer<typeof PhotoChanged>

export const Person = record(() => ({
  id,
  email,
  name: z.string().nullable(),
  /** Null or absent: follow the device. */
  uiLanguage: UiLanguage.nullish(),
  ...photoFields,
}))
export type Person = z.infer<typeof Person>

/** The ids that the local database gave while offline; a new person keeps them when they are free. */
export const LocalIds = record(() => ({ personId: id.optional(), workspaceId: id.optional() }))
export type LocalIds = z.infer<typeof LocalIds>

export const UpdateMe = record(() => ({
  name: trimmed(1, 100).optional(),
  uiLanguage: UiLanguage.nullish(),
})).refine(changesSomething, 'Nothing to change')
export type UpdateMe = z.infer<typeof UpdateMe>

/** `device` registers this computer in the same call. */
const signInExtras = { device: DeviceInfo.optional(), local: LocalIds.optional() }

const sixDigits = z.string().regex(/^[0-9]{6}$/)
const password = text(8, 128)

export const EmailStart = record(() => ({ email }))
export type EmailStart = z.infer<typeof EmailStart>

/** `devCode` is the mailed code itself: only a service for local development and tests gives it. */
export const EmailStarted = record(() => ({ expiresAt: time, devCode: z.string().optional() }))
export type EmailStarted = z.infer<typeof EmailStarted>

export const EmailVerify = record(() => ({ email, code: sixDigits, ...signInExtras }))
export type EmailVerify = z.infer<typeof EmailVerify>

/** Signs in, or registers a new person. */
export const PasswordSignIn = record(() => ({ email, password, ...signInExtras }))
export type PasswordSignIn = z.infer<typeof PasswordSignIn>

export const PasswordResetStart = record(() => ({ email }))
export type PasswordResetStart = z.infer<typeof PasswordResetStart>

export const PasswordResetComplete = record(() => ({ email, code: sixDigits, password, ...signInExtras }))
export type PasswordResetComplete = z.infer<typeof PasswordResetComplete>

const identityProof = {
  idToken: z.string().min(10).optional(),
  code: z.string().min(1).optional(),
  nonce: text(0, 200).optional(),
}

export const AppleSignIn = record(() => ({
  ...identityProof,
  /** Apple tells the name only at the first sign-in, and never inside the token. */
  name: text(1, 100).optional(),
  ...signInExtras,
})).refine((body) => Boolean(body.idToken) !== Boolean(body.code), 'Send idToken or code')
export type AppleSignIn = z.infer<typeof AppleSignIn>

export const GoogleSignIn = record(() => ({
  ...identityProof,
  codeVerifier: text(43, 128).optional(),
  redirectUri: url.optional(),
  ...signInExtras,
})).refine(
  (body) => (body.idToken ? !body.code : body.code && body.codeVerifier && body.redirectUri),
  'Send idToken, or code with codeVerifier and redirectUri',
)
export type GoogleSignIn = z.infer<typeof GoogleSignIn>

export const RefreshRequest = record(() => ({ refreshToken: secret }))
export type RefreshRequest = z.infer<typeof RefreshRequest>

/** The answer to every sign-in and every refresh. */
export const Session = record(() => ({
  accessToken: secret,
  accessExpiresAt: time,
  refreshToken: secret,
  refreshExpiresAt: time,
  person: Person,
  deviceId: id,
  /** The person's own workspace. */
  workspaceId: id,
  /** This sign-in created the person. */
  created: z.boolean(),
}))
export type Session = z.infer<typeof Session>

export const DownloadLinkTarget = z.enum(['desktop', 'mobile'])
export type DownloadLinkTarget = z.infer<typeof DownloadLinkTarget>

export const SendDownloadLinkRequest = record(() => ({ target: DownloadLinkTarget }))
export type SendDownloadLinkRequest = z.infer<typeof SendDownloadLinkRequest>

export const SendDownloadLinkResponse = record(() => ({
  ok: z.literal(true),
  emailedTo: email,
  target: DownloadLinkTarget,
  url,
}))
export type SendDownloadLinkResponse = z.infer<typeof SendDownloadLinkResponse>

export const Ok = record(() => ({ ok: z.literal(true) }))
export type Ok = z.infer<typeof Ok>
