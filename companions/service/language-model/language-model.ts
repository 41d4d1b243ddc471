import * as z from 'zod'
import { learnLanguages } from './languages'
import { ModelTurns, type Urgency } from './turns'

/** What a model is told to do, the same words each time, and the record that it answers. */
export interface Job<Answer> {
  name: string
  urgency: Urgency
  prompt: string
  answer: z.ZodType<Answer>
}

export interface Patience {
  /** How long the answer may take, together with the wait for its turn. */
  withinMs: number
  signal?: AbortSignal
}

/** Some servers keep 4,096 tokens of a request with its answer, and cut the rest off without a word. */
const MOST_TOKENS = 3000

/** Languages with marks of their own take more bytes, and about as many more tokens. */
const BYTES_PER_TOKEN = 3

export const tokensIn = (text: string): number => Math.ceil(Buffer.byteLength(text) / BYTES_PER_TOKEN)

const Models = z.object({ data: z.array(z.object({ id: z.string() })) })
const Completion = z.object({
  choices: z.array(z.object({ message: z.object({ content: z.string().nullish() }) })).min(1),
})

/** Servers forget a model a few minutes after its last answer, and take a while to load it again. */
const FORGOTTEN_MS = 4 * 60_000

const HELLO: Job<{ ready: boolean }> = {
  name: 'ready',
  urgency: 'dictation',
  prompt: 'Answer {"ready": true}',
  answer: z.object({ ready: z.boolean() }),
}

/** A language model that speaks the protocol of most of them, at an address that somebody has named. */
export class LanguageModel {
  private readonly address: string
  private readonly turns = new ModelTurns()
  private takesEffort = true
  private lastFault = ''
  private awakeAt = Number.NEGATIVE_INFINITY

  constructor(
    address: string,
    private readonly named = '',
    private readonly key = '',
  ) {
    const whole = /^https?:/i.test(address) ? address : `http://${address}`
    if (!URL.canParse(whole)) throw new Error(`“${address}” is no address of a language model`)
    const url = new URL(whole)
    this.address = url.pathname === '/' ? `${url.origin}/v1` : url.href.replace(/\/+$/, '')
  }

  /** Nobody is asked for anything unless an address stands there. */
  static fromEnvironment(): LanguageModel | undefined {
    const { RAVVEL_LANGUAGE_MODEL, RAVVEL_LANGUAGE_MODEL_NAME, RAVVEL_LANGUAGE_MODEL_KEY } = process.env
    if (!RAVVEL_LANGUAGE_MODEL) return undefined
    return new LanguageModel(RAVVEL_LANGUAGE_MODEL, RAVVEL_LANGUAGE_MODEL_NAME, RAVVEL_LANGUAGE_MODEL_KEY)
  }

  /** Which model answers, for whoever starts the service. */
  async introduced(): Promise<string> {
    try {
      return `${await this.model(AbortSignal.timeout(5000))} at ${this.address}`
    } catch (error) {
      return `none answers at ${this.address}: ${reasonOf(error)}`
    }
  }

  /** Lets a model load that somebody will soon wait for. */
  warm(): void {
    if (performance.now() < this.awakeAt + FORGOTTEN_MS) return
    this.awakeAt = performance.now()
    void this.ask(HELLO, '', { withinMs: 60_000 })
  }

  /** Null when the model fails, is late, or answers something else than its job wants. */
  async ask<Answer>(job: Job<Answer>, text: string, { withinMs, signal }: Patience): Promise<Answer | null> {
    const room = MOST_TOKENS - tokensIn(job.prompt + text)
    if (room <= 0 || withinMs <= 0) return null
    // Inside `AbortSignal.any`, a signal of `AbortSignal.timeout` may be collected before its time has come.
    const late = new AbortController()
    const timer = setTimeout(() => late.abort(new DOMException('late', 'TimeoutError')), withinMs)
    const over = AbortSignal.any([late.signal, ...(signal ? [signal] : [])])
    try {
      const answer = await this.turns.take(job.urgency, over, (turn) => this.answer(job, text, room, turn))
      // Whoever asks checks the answer by its language.
      await learnLanguages()
      this.lastFault = ''
      this.awakeAt = performance.now()
      return answer
    } catch (error) {
      if (!signal?.aborted) this.complain(reasonOf(error))
      return null
    } finally {
      clearTimeout(timer)
    }
  }

  private async answer<Answer>(
    { name, prompt, answer }: Job<Answer>,
    text: string,
    room: number,
    signal: AbortSignal,
  ): Promise<Answer> {
    const request = {
      model: await this.model(signal),
      messages: [
        { role: 'system', content: prompt },
        { role: 'user', content: text },
      ],
      response_format: {
        type: 'json_schema',
        json_schema: { name, strict: true, schema: z.toJSONSchema(answer) },
      },
      temperature: 0,
      max_tokens: room,
    }
    const { choices } = Completion.parse(await this.complete(request, signal))
    const said = choices[0]!.message.content ?? ''
    if (!said.trim()) throw new Error('it answered with nothing')
    return answer.parse(JSON.parse(said))
  }

  /** Thinking models take minutes unless they are told not to, and some servers don't know how to tell them. */
  private async complete(request: object, signal: AbortSignal): Promise<unknown> {
    if (this.takesEffort) {
      const response = await this.post({ ...request, reasoning_effort: 'none' }, signal)
      if (response.ok || !(await refusesEffort(response))) return bodyOf(response)
    }
    const body = await bodyOf(await this.post(request, signal))
    this.takesEffort = false
    return body
  }

  private post = (request: object, signal: AbortSignal): Promise<Response> =>
    this.fetch('/chat/completions', {
      method: 'POST',
      body: JSON.stringify(request),
      headers: { 'Content-Type': 'application/json' },
      signal,
    })

  /** The text goes to the address that was named, and to no other. */
  private fetch(path: string, { headers, ...request }: RequestInit): Promise<Response> {
    const key = this.key && { Authorization: `Bearer ${this.key}` }
    return fetch(this.address + path, { ...request, headers: { ...headers, ...key }, redirect: 'error' })
  }

  /** The one that was named, or the first that is there. */
  private async model(signal: AbortSignal): Promise<string> {
    if (this.isElsewhere(this.named)) throw new Error(`${this.named} runs on somebody else’s computer`)
    if (this.named) return this.named
    const response = await this.fetch('/models', { signal })
    const listed = Models.safeParse(response.ok ? await response.json().catch(() => null) : null)
    // Who has just one may list none.
    if (!listed.success) return 'default'
    const model = listed.data.data.find(({ id }) => !/embed/i.test(id) && !this.isElsewhere(id))
    if (!model) throw new Error('it has no model')
    return model.id
  }

  /**
   * A server on the person's own computer may pass texts on to its maker's, for models with such a name. Who means those
   * names their address, which is encrypted.
   */
  private isElsewhere(model: string): boolean {
    return /cloud$/i.test(model) && /^http:|^https:..(?:localhost|127\.|\[::1)/.test(this.address)
  }

  private complain(fault: string): void {
    if (fault !== this.lastFault) console.error(`The language model at ${this.address}: ${fault}`)
    this.lastFault = fault
  }
}

async function refusesEffort(response: Response): Promise<boolean> {
  const isUnclear = response.status === 400 || response.status === 422
  return /reasoning/i.test(await response.clone().text()) || isUnclear
}

/** Never with what it says: that may repeat the text. */
async function bodyOf(response: Response): Promise<unknown> {
  if (response.ok) return response.json()
  throw new Error(`it refused with the status ${response.status}`)
}

function reasonOf(error: unknown): string {
  if (error instanceof z.ZodError || error instanceof SyntaxError) return 'it answered something else'
  const { name, message, cause } = error as Error & { cause?: NodeJS.ErrnoException }
  if (name === 'TimeoutError') return 'it answered too late'
  // Where a name has several addresses, only the code says what went wrong.
  return cause?.message || cause?.code || message
}
