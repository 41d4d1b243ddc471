import { createHash } from 'node:crypto'
import { AuthConfig } from '@ravvel/contract/auth-config'
import { email, text } from '@ravvel/contract/values'
import * as z from 'zod'
import { escaped, plainPage } from '../plain-page'
import { refuse } from '../refusal'
import { Reply } from '../router'
import type { Area } from '../service'

const CLIENT = 'ravvel-local'
/** Every packaged build of the application opens links of this scheme. */
const APP_RETURN = 'ravvel-dev://auth/apple'

/**
 * Google and Apple as this service plays them. A code is nothing but the JSON of an `Identity`, so that a test can
 * write one; what the authorization request promised is checked when the code carries it.
 */
const Identity = z.object({
  email,
  name: text(1, 100).optional(),
  codeChallenge: z.string().optional(),
  redirectUri: z.string().optional(),
  /** The SHA-256 of the nonce that the application keeps to itself. */
  nonceHash: z.string().optional(),
})
type Identity = z.infer<typeof Identity>

export const codeFor = (identity: Identity): string =>
  Buffer.from(JSON.stringify(identity)).toString('base64url')

interface Proof {
  code?: string
  idToken?: string
  codeVerifier?: string
  redirectUri?: string
  nonce?: string
}

const sha256 = (value: string, encoding: 'hex' | 'base64url') =>
  createHash('sha256').update(value).digest(encoding)

/** Whom the provider vouches for. */
export function identityIn({ code, idToken, codeVerifier, redirectUri, nonce }: Proof): Identity {
  const failed = (what: string) => refuse('unauthorized', what, { reason: 'identity_provider' })
  const { data: identity } = Identity.safeParse(decoded(code ?? idToken ?? ''))
  if (!identity) return failed('The provider does not know this code')
  const { codeChallenge, nonceHash } = identity
  if (codeChallenge && codeChallenge !== sha256(codeVerifier ?? '', 'base64url'))
    failed('Wrong code verifier')
  if (identity.redirectUri && redirectUri && identity.redirectUri !== redirectUri)
    failed('Wrong redirect address')
  if (nonceHash && nonceHash !== sha256(nonce ?? '', 'hex')) failed('Wrong nonce')
  return identity
}

function decoded(code: string): unknown {
  try {
    return JSON.parse(Buffer.from(code, 'base64url').toString())
  } catch {
    return undefined
  }
}

export const providers: Area = ({ route, address }) => {
  route('GET /v1/auth/config', { auth: 'anyone', answer: AuthConfig }, () => ({
    email: { enabled: true as const, password: true },
    apple: {
      enabled: true,
      codeFlow: true,
      servicesId: CLIENT,
      bundleIds: [],
      redirectUri: `${address()}/auth/apple`,
      appReturn: APP_RETURN,
    },
    google: { enabled: true, desktopClientId: CLIENT, webClientId: null, clientIds: [CLIENT] },
    calendar: { google: { enabled: true } },
  }))

  // The providers' own addresses, for an application that is told to look for them here.
  route('GET /o/oauth2/v2/auth', { auth: 'anyone' }, ({ query }) => {
    const target = query.get('redirect_uri') ?? ''
    if (!/^http:\/\/127\.0\.0\.1:\d+\//.test(target))
      refuse('bad_request', 'The browser returns to this computer only')
    return authorized('Google', query, target)
  })
  route('GET /auth/authorize', { auth: 'anyone' }, ({ query }) => authorized('Apple', query, APP_RETURN))
}

/** Asks who signs in; the answer comes to the same address, and the browser goes back to the application. */
function authorized(provider: string, query: URLSearchParams, target: string): Reply {
  const address = query.get('email')
  if (address) {
    const name = query.get('name') || undefined
    const code = codeFor({
      email: address,
      name,
      codeChallenge: query.get('code_challenge') ?? undefined,
      redirectUri: query.get('redirect_uri') ?? undefined,
      nonceHash: query.get('nonce') ?? undefined,
    })
    const answer = new URLSearchParams({ code, state: query.get('state') ?? '', ...(name && { name }) })
    return new Reply('', { Location: `${target}?${answer}` }, 302)
  }
  const asked = [...query].map(
    ([name, value]) => `<input type="hidden" name="${escaped(name)}" value="${escaped(value)}">`,
  )
  return plainPage(
    `Sign in with ${provider}`,
    `<p>This service plays ${provider}: choose who you are.</p>
<form>
  ${asked.join('\n  ')}
  <label>Email <input type="email" name="email" required autofocus></label>
  <label>Name <input name="name"></label>
  <button>Continue</button>
</form>`,
  )
}
