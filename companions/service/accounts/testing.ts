/*
 * Runs a real service on a temporary data file and talks to it over HTTP, so that tests see the
 * statuses and bodies a client would. TestService owns the service and its clock, and its signIn
 * walks through the mailed code to return a Someone. Someone keeps the session and sends its
 * access token with each call through the same TestService. Begin with TestService.start, since
 * the address and the calls need a running service.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { EmailStarted, Session } from '@ravvel/contract/account'
import { type AccountFailure, refusalOf } from '@ravvel/contract/errors'
import { Me } from '@ravvel/contract/workspaces'
import type * as z from 'zod'
import type { Fault } from '../faults'
import { type RunningService, type ServiceOptions, startService } from '../server'

type Headers = Record<string, string>

/** A service of the test's own, whose clock the test sets forward. */
export class TestService {
  private time = Date.now()
  /**
   * A fresh directory for each instance keeps tests apart, while restart finds the same data
   * again.
   */
  readonly dataFile = join(mkdtempSync(join(tmpdir(), 'ravvel-service-')), 'service.sqlite')
  private running!: RunningService

  constructor(private readonly options: Partial<ServiceOptions> = {}) {}

  static async start(options?: Partial<ServiceOptions>): Promise<TestService> {
    const service = new TestService(options)
    await service.restart()
    return service
  }

  /**
   * Closes the service if one is running and starts another on the same file and clock. The first
   * start comes through here too, when there is nothing to close yet.
   */
  async restart(): Promise<void> {
    await this.running?.close()
    // Port 0 lets the system choose a free port, so the address can differ after a restart. The
    // test's own options come last and win over these.
    const options = { dataFile: this.dataFile, port: 0, testing: true, now: this.now, ...this.options }
    this.running = await startService(options)
  }

  get address(): string {
    return this.running.address
  }

  /**
   * An arrow function, because it is handed to the service by itself and would lose its `this` as
   * a plain method.
   */
  now = (): number => this.time

  /**
   * The running service sees the new time at once, as it asks `now` for it: pass(1000) puts its
   * clock one second ahead without any waiting.
   */
  pass(milliseconds: number): void {
    this.time += milliseconds
  }

  /** Lets the next call of a route go wrong. */
  fail(fault: z.input<typeof Fault>): Promise<unknown> {
    return this.call('POST /test/faults', fault)
  }

  close(): Promise<void> {
    return this.running.close()
  }

  /** Answers the body, or throws the refusal as the application's clients do. */
  async call<T = unknown>(signature: string, body?: unknown, headers: Headers = {}): Promise<T> {
    // The signature has the form of the route's own, such as "GET /v1/me": the method, one space,
    // the path.
    const [method = '', path] = signature.split(' ')
    // Bytes are sent as they are and without a content type; anything else goes out as JSON. An
    // undefined body stays undefined and sends none.
    const raw = body instanceof Uint8Array
    const response = await fetch(this.address + path, {
      method,
      headers: { ...(body !== undefined && !raw && { 'Content-Type': 'application/json' }), ...headers },
      body: raw ? new Uint8Array(body) : JSON.stringify(body),
    })
    if (!response.ok) throw await refusalOf(response)
    return response.json() as Promise<T>
  }

  /** What a call is refused with: its status, and its reason or else its code. */
  async refusal(signature: string, body?: unknown, headers?: Headers): Promise<string> {
    const failure = await this.call(signature, body, headers).then(
      () => undefined,
      (error: AccountFailure) => error,
    )
    // A call that succeeds gives 'accepted', so a test that expects a refusal fails with a
    // readable difference.
    return failure ? `${failure.status} ${failure.reason ?? failure.code}` : 'accepted'
  }

  async code(path: string, email: string): Promise<string> {
    // The service answers the code itself in devCode, so the test needn't read it from a mail.
    // Without one, this gives undefined.
    return EmailStarted.parse(await this.call(`POST ${path}`, { email })).devCode!
  }

  async signIn(email: string, extras: object = {}, headers?: Headers): Promise<Someone> {
    const code = await this.code('/v1/auth/email/start', email)
    // The extras come last and can add fields such as a device, or replace the address and the
    // code.
    const session = await this.call('POST /v1/auth/email/verify', { email, code, ...extras }, headers)
    return new Someone(this, Session.parse(session))
  }
}

/** A person who is signed in on one device. */
export class Someone {
  constructor(
    private readonly service: TestService,
    readonly session: Session,
  ) {}

  get id(): string {
    return this.session.person.id
  }

  get headers(): Headers {
    return { Authorization: `Bearer ${this.session.accessToken}` }
  }

  call<T = unknown>(signature: string, body?: unknown, headers?: Headers): Promise<T> {
    // Headers of the call win over the person's own, so a test can replace the Authorization
    // header too.
    return this.service.call<T>(signature, body, { ...this.headers, ...headers })
  }

  refusal(signature: string, body?: unknown, headers?: Headers): Promise<string> {
    return this.service.refusal(signature, body, { ...this.headers, ...headers })
  }

  me = async (): Promise<Me> => Me.parse(await this.call('GET /v1/me'))
}
