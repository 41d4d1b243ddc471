/** What signs the calls of a client. */
export interface Credentials {
  /** The headers of the next request; empty when there is nothing to sign it with. */
  headers(): Promise<Record<string, string>>
  /** Called after a 401 with the service's reason; true when the request deserves one more try. */
  recover(reason?: string): Promise<boolean>
}

/** What the clients that carry the person's words are given. */
export interface ServiceAuth extends Credentials {
  /** Whether the service is asked to keep nothing of what it is sent. */
  noLog(): boolean
  /** Called after a 410: the picked workspace no longer exists. */
  gone(): void
}

/** What `serviceAuth` needs of the account and the settings. `account` is null until it is opened. */
export interface ServiceAuthDeps {
  account(): {
    authHeaders(): Promise<Record<string, string>>
    recover(reason?: string): Promise<boolean>
    refreshMe(): Promise<unknown>
  } | null
  setupDone(): boolean
  setupOpen(): boolean
  optOutPending(): boolean
  forgetWorkspace(): void
}

export function serviceAuth(deps: ServiceAuthDeps): ServiceAuth {
  return {
    headers: async () => (await deps.account()?.authHeaders()) ?? {},
    noLog: () => !deps.setupDone() || deps.setupOpen() || deps.optOutPending(),
    recover: async (reason) => (await deps.account()?.recover(reason)) ?? false,
    gone: () => {
      deps.forgetWorkspace()
      deps
        .account()
        ?.refreshMe()
        .catch(() => {})
    },
  }
}

/** Signs as the person only: a device's own credentials count as none. */
export const personOnly = ({ headers, recover }: Credentials): Credentials => ({
  async headers() {
    const signed = await headers()
    return /^Bearer \S/.test(signed.Authorization ?? '') ? signed : {}
  },
  recover,
})

/**
 * Makes a call, and makes it once more when the service refused its credentials and they could be renewed.
 * The call fails with an error that carries the answer's `status` and the service's `reason`.
 */
export async function withRecovery<T>(
  auth: Pick<Credentials, 'recover'>,
  call: () => Promise<T>,
): Promise<T> {
  try {
    return await call()
  } catch (error) {
    const { status, reason } = error as { status?: number; reason?: string }
    if (status !== 401 || !(await auth.recover(reason))) throw error
    return call()
  }
}
