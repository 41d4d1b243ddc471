import * as z from 'zod'
import { record } from './values'

/** Which ways to sign in the service offers, and with which client identifiers. */
export const AuthConfig = record(() => ({
  email: z.object({
    enabled: z.literal(true),
    password: z.boolean().optional(),
  }),
  apple: z.object({
    /** The service can check an identity token of the native applications. */
    enabled: z.boolean(),
    /** It can exchange an authorization code too, which is how a computer signs in. */
    codeFlow: z.boolean(),
    servicesId: z.string().nullable(),
    bundleIds: z.array(z.string()),
    redirectUri: z.string(),
    /** Where the page at `redirectUri` sends the browser: the application's own link. */
    appReturn: z.string(),
  }),
  google: z.object({
    enabled: z.boolean(),
    desktopClientId: z.string().nullable(),
    webClientId: z.string().nullish(),
    clientIds: z.array(z.string()),
  }),
  calendar: z.object({ google: z.object({ enabled: z.boolean() }) }).optional(),
}))
export type AuthConfig = z.infer<typeof AuthConfig>
